// brain [--instance NAME] [--background]
// brain --version
//
// Serves the terminals of one instance until it is told to stop (SIGTERM, SIGINT). SIGUSR1
// sends all clients away as an upgrade would, and they come back to the same shells.
//
// With --background the command is done, with exit code 0, as soon as the instance has a
// brain: a new one, which lives on and logs into "brain.log" beside its socket, or the one
// that was there.
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "headless/mux/local_mux.h"
#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "peers/server/version.h"
#include "platform/os/descriptor.h"
#include "platform/os/path.h"
#include "platform/os/process_setup.h"

namespace {

using Environment = std::vector<std::string>;

struct Arguments {
  std::string instance;
  bool in_background = false;
};

std::optional<Arguments> read_arguments(std::span<char*> given) {
  Arguments arguments;
  for (size_t i = 0; i < given.size(); ++i) {
    std::string_view name = given[i];
    if (name == "--background") {
      arguments.in_background = true;
    } else if (name == "--instance" && i + 1 < given.size()) {
      arguments.instance = given[++i];
    } else {
      return {};
    }
  }
  return arguments;
}

brain::Brain* serving = nullptr;

void handle_signal(int number) {
  number == SIGUSR1 ? serving->upgrade() : serving->stop();
}

/// `listens` is called before the first client is served. Returns only if that never comes.
base::Error serve(const std::string& instance, Environment environment,
                  const std::function<void(const std::string& socket)>& listens) {
  auto brain = brain::Brain::start(instance, brain::start_shells(std::move(environment)));
  if (!brain) return brain.error();
  serving = brain->get();
  for (int number : {SIGTERM, SIGINT, SIGHUP, SIGUSR1}) std::signal(number, handle_signal);
  listens((*brain)->socket());
  (*brain)->run();
  std::_Exit(0);  // a disk that doesn't answer can't keep us
}

std::string greeting(const std::string& instance, const std::string& socket) {
  return fmt::format("the brain '{}' listens at {}", instance, socket);
}

// ---- In the background ----

void leave_terminal(const std::string& log) {
  platform::Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
  platform::Descriptor errors(open(log.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  dup2(nothing.number(), STDIN_FILENO);
  dup2(nothing.number(), STDOUT_FILENO);
  dup2(errors ? errors.number() : nothing.number(), STDERR_FILENO);
  (void)!chdir("/");
}

/// The new process reports "+" or "-" and a line for the person.
int start_in_background(const std::string& instance, Environment environment) {
  std::array<int, 2> report{};
  if (pipe2(report.data(), O_CLOEXEC) != 0) return 1;
  if (fork() == 0) {
    setsid();
    // Whatever else the launcher has open, a lock perhaps, must not live on with us.
    int to_launcher = dup2(report[1], 3);
    close_range(4, ~0U, 0);
    auto tell = [&](char result, const std::string& text) {
      (void)!write(to_launcher, (result + text).data(), text.size() + 1);
      close(to_launcher);
    };
    base::Error error = serve(instance, std::move(environment), [&](const std::string& socket) {
      tell('+', greeting(instance, socket));
      leave_terminal(std::string(*platform::parent_path(socket)) + "/brain.log");
    });
    tell(error.kind == base::ErrorKind::Exists ? '+' : '-', error.text);
    std::_Exit(1);
  }
  close(report[1]);
  std::array<char, 1024> text{};
  ssize_t length = read(report[0], text.data(), text.size());
  if (length > 0 && text[0] == '+') {
    fmt::print("{}\n", std::string_view(text.data() + 1, length - 1));
    return 0;
  }
  fmt::print(stderr, "brain: {}\n",
             length > 0 ? std::string_view(text.data() + 1, length - 1) : "it did not start");
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  Environment environment;  // the shells don't get what is added below
  for (char** entry = environ; *entry; ++entry) environment.emplace_back(*entry);
  platform::set_up_process();

  if (argc == 2 && std::string_view(argv[1]) == "--version") {
    fmt::print("ondrel-mux {}\n", server::version());  // the name that it is installed as
    return 0;
  }
  auto arguments = read_arguments({argv + 1, argv + argc});
  if (!arguments) {
    fmt::print(stderr, "usage: brain [--instance NAME] [--background]\n       brain --version\n");
    return 2;
  }
  auto pipe = headless::local_mux_pipe_name(arguments->instance);
  if (!pipe) {
    fmt::print(stderr, "brain: {}\n", pipe.error().text);
    return 2;
  }
  if (arguments->in_background) return start_in_background(pipe->instance, std::move(environment));
  base::Error error = serve(pipe->instance, std::move(environment), [&](const std::string& socket) {
    fmt::print("{}\n", greeting(pipe->instance, socket));
    std::fflush(stdout);
  });
  fmt::print(stderr, "brain: {}\n", error.text);
  return 1;
}
