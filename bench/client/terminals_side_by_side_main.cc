// xvfb-run -a -s "-screen 0 1280x800x24 -noreset" terminals_side_by_side [corvel] [xterm] [kitty]
//
// What somebody waits for at the screen, measured there: the time until pixels have their colour.
// Without names it compares all three; what isn't installed is left out.
#include <fmt/format.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/client/fast_keys.h"
#include "bench/client/inside.h"
#include "bench/client/own_home.h"
#include "bench/measuring.h"
#include "bench/terminal_streams.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/os/child.h"
#include "platform/os/process_setup.h"
#include "platform/os/pseudo_terminal.h"

namespace {

using namespace std::chrono_literals;
using platform::robot::ScreenPoint;
using platform::robot::ScreenWatch;
using Clock = std::chrono::steady_clock;
using bench::median;
using bench::must;
using bench::time_since;

constexpr size_t stream_size = 32 << 20;
constexpr auto patience = 60s;

/// A running terminal. What else it needs ends after it.
struct Running {
  std::vector<platform::Child> helpers;
  platform::Child terminal;

  ~Running() { terminal.kill(); }
};

/// The ways to a window in which `shell`, a path, runs.
class Starter {
 public:
  explicit Starter(std::string name) : name_(std::move(name)) {}

  /// False where the terminal isn't there.
  bool exists() const { return name_ == "corvel" || access(program().c_str(), X_OK) == 0; }
  const std::string& name() const { return name_; }

  /// Whatever can be there before somebody opens a window.
  std::vector<platform::Child> prepare(const std::string& shell) const {
    std::vector<platform::Child> helpers;
    if (name_ == "corvel") helpers.push_back(bench::OwnHome::start_brain(shell));
    return helpers;
  }
  platform::Child open(const std::string& shell) const {
    if (name_ == "corvel") return bench::OwnHome::start("ondrel-corvel");
    platform::Command command{.program = program(), .environment = {{"SHELL", shell}}};
    if (name_ == "xterm") command.arguments = {"-e", shell};
    if (name_ == "kitty") command.arguments = {"--config", "NONE", shell};
    return must(platform::start_child(command));
  }

 private:
  std::string program() const { return "/usr/bin/" + name_; }

  const std::string name_;
};

/// A person at the screen.
struct User {
  ScreenWatch screen;
  bench::FastKeys keys;
};

// ---- What is measured ----

/// From starting the program to a shell prompt on the screen.
double measure_start(const Starter& starter, const std::string& shell, User& user) {
  std::vector<platform::Child> helpers = starter.prepare(shell);
  std::vector<double> times;
  for (int i = 0; i < 9; ++i) {
    auto begin = Clock::now();
    platform::Child terminal = starter.open(shell);
    if (!user.screen.wait_for(bench::ready_color, 20s))
      base::fatal("{} shows no prompt", starter.name());
    times.push_back(time_since(begin));
    terminal.kill();
    (void)terminal.wait();
    while (user.screen.wait_for(bench::ready_color, 1ms)) {
    }
  }
  return median(times);
}

/// From pressing a key to the answer on the screen.
double measure_keys(ScreenPoint corner, User& user) {
  std::vector<double> times;
  uint32_t shown = user.screen.color_at(corner);
  for (int i = 0; i < 300; ++i) {
    std::this_thread::sleep_for(std::chrono::microseconds(20'000 + i * 7919 % 17'000));
    auto begin = Clock::now();
    user.keys.press('x');
    uint32_t now = shown;
    while ((now = user.screen.color_at(corner)) == shown) {
      if (Clock::now() - begin > 5s) base::fatal("a key was not answered");
    }
    shown = now;
    times.push_back(time_since(begin));
  }
  return median(times);
}

/// Megabytes a second, from the start to the end of `work`.
template <class Work>
double speed_of(Work work) {
  auto begin = Clock::now();
  work();
  return stream_size / 1e3 / time_since(begin);
}

/// A reader that throws the bytes away.
double read_file(const std::string& path) {
  return speed_of([&] {
    auto terminal =
        must(platform::PseudoTerminal::start({.program = "/bin/cat", .arguments = {path}}, {}));
    std::vector<char> buffer(64 << 10);
    while (must(terminal.read(buffer)) > 0) {
    }
  });
}

/// From a key that prints a file to what follows the file on the screen.
double show_file(char file, ScreenPoint corner, User& user) {
  ScreenPoint beside{corner.x + 60, corner.y};  // in the second block of six cells
  user.keys.press('x');
  std::this_thread::sleep_for(300ms);
  return speed_of([&] {
    auto deadline = Clock::now() + patience;
    user.keys.press(file);
    while (user.screen.color_at(corner) != bench::done_color ||
           user.screen.color_at(beside) != bench::answer_color) {
      if (Clock::now() > deadline) base::fatal("the output doesn't end");
      std::this_thread::sleep_for(1ms);
    }
  });
}

/// Both in turns, because the machine has other things to do as well.
std::string measure_output(char file, const std::string& folder, ScreenPoint corner, User& user) {
  std::vector<double> shown, share;
  for (int i = 0; i < 5; ++i) {
    double read = read_file(folder + '/' + file);
    shown.push_back(show_file(file, corner, user));
    share.push_back(shown.back() / read * 100);
  }
  return fmt::format("{:6.0f} ({:3.0f} %)", median(shown), median(share));
}

struct Usage {
  double cpu_seconds = 0;
  double megabytes = 0;
};
Usage usage_of(pid_t process) {
  std::ifstream stat(fmt::format("/proc/{}/stat", process));
  std::string text((std::istreambuf_iterator<char>(stat)), {});
  text.erase(0, text.rfind(')') + 2);
  std::vector<std::string> fields;
  for (size_t at = 0; at != std::string::npos && fields.size() < 30;) {
    size_t end = text.find(' ', at);
    fields.push_back(text.substr(at, end - at));
    at = end == std::string::npos ? end : end + 1;
  }
  double ticks = std::stod(fields.at(11)) + std::stod(fields.at(12));
  return {ticks / static_cast<double>(sysconf(_SC_CLK_TCK)),
          std::stod(fields.at(21)) * static_cast<double>(sysconf(_SC_PAGESIZE)) / 1e6};
}

void measure(const Starter& starter, const std::string& folder, User& user) {
  double start = measure_start(starter, folder + "/prompt", user);

  Running running{starter.prepare(folder + "/inside"), starter.open(folder + "/inside")};
  auto corner = user.screen.wait_for(bench::ready_color, 20s);
  if (!corner) base::fatal("{} shows nothing", starter.name());
  user.keys.click(corner->x + 200, corner->y + 200);
  std::this_thread::sleep_for(500ms);
  corner->x += 4;
  corner->y += 4;

  double keys = measure_keys(*corner, user);
  std::string output;
  for (char file : std::string_view("pcu")) output += measure_output(file, folder, *corner, user);
  std::this_thread::sleep_for(1s);
  Usage before = usage_of(running.terminal.id());
  std::this_thread::sleep_for(5s);
  Usage after = usage_of(running.terminal.id());
  fmt::print("{:8}{:9.0f} ms{:9.1f} ms{}{:10.2f} %{:8.0f} MB\n", starter.name(), start, keys,
             output, (after.cpu_seconds - before.cpu_seconds) / 5 * 100, after.megabytes);
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
  platform::set_up_process();
  std::vector<std::string> names(arguments + 1, arguments + count);
  if (names.size() == 2 && names[0] == "--inside") return bench::run_inside(names[1]);
  if (names.empty()) names = {"corvel", "xterm", "kitty"};

  const bench::OwnHome home("tsbs");
  const std::string& path = home.path();
  using enum bench::TerminalStream;
  for (auto [name, kind] : {std::pair{"/p", Plain}, {"/c", Colour}, {"/u", Unicode}})
    std::ofstream(path + name) << bench::make_terminal_stream(kind, stream_size);
  std::ofstream(path + "/rc") << fmt::format("PS1='{}$ '\n",
                                             bench::color_block(bench::ready_color));
  home.write_script("prompt", fmt::format("exec bash --rcfile '{}/rc' -i", path));
  home.write_inside();

  fmt::print("Output in MB/s, and as a part of what a reader gets that throws it away.\n");
  fmt::print("{:8}{:>12}{:>12}{:>14}{:>14}{:>14}{:>12}{:>11}\n", "", "start", "key", "plain",
             "colour", "unicode", "idle", "memory");
  User user;
  for (const std::string& name : names) {
    const Starter starter(name);
    if (starter.exists()) measure(starter, path, user);
  }
  return 0;
}
