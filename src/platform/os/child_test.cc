#include "platform/os/child.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <thread>

#include "platform/os/disk.h"
#include "platform/os/network.h"
#include "platform/os/process_setup.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using base::ErrorKind;
using testing::TempFolder;
using testing::write_file;

Command shell(std::string script, std::vector<std::string> arguments = {}) {
  Command command{
      .program = "/bin/sh", .arguments = {"-c", std::move(script), "sh"}, .output = Stream::Pipe};
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  return command;
}

std::string read_all(const Pipe& pipe) {
  std::string all, buffer(1000, '\0');
  while (size_t count = pipe.read(buffer).value()) all += buffer.substr(0, count);
  return all;
}

std::string output_of(const Command& command) {
  Child child = start_child(command).value();
  std::string output = read_all(*child.output);
  EXPECT_EQ(child.wait().value(), 0);
  return output;
}

TEST(Child, TalksOverItsPipesAndTellsItsCode) {
  Command command = shell("cat; echo failed >&2; exit 3");
  command.input = command.error = Stream::Pipe;
  Child child = start_child(command).value();
  EXPECT_EQ(child.exit_code().value(), std::nullopt);
  // More than a pipe holds, so that both sides must wait for each other.
  std::string request(300'000, 'x');
  auto writing = std::async(std::launch::async, [&] {
    bool written = child.input->write_all(request).has_value();
    child.input.reset();
    return written;
  });
  EXPECT_EQ(read_all(*child.output), request);
  EXPECT_TRUE(writing.get());
  EXPECT_EQ(read_all(*child.error), "failed\n");
  EXPECT_EQ(child.wait().value(), 3);
  EXPECT_EQ(child.exit_code().value(), 3);
}

TEST(Child, TalksOverAConnection) {
  Listener listener = network().listen({.ip = {127, 0, 0, 1}}).value();
  Socket ours = network().connect(listener.address().value(), base::Instant::max()).value();
  std::optional<Socket> theirs = listener.accept().value();
  Command command = shell("cat; exit 3");
  command.joined = &theirs->descriptor();
  Child child = start_child(command).value();
  theirs.reset();
  EXPECT_FALSE(child.output);
  ASSERT_TRUE(ours.write_all("hello"));
  ours.shut_down(Socket::Ways::Sending);
  std::string heard(5, '\0');
  EXPECT_EQ(ours.read(heard).value(), 5u);
  EXPECT_EQ(heard, "hello");
  EXPECT_EQ(ours.read(heard).value(), 0u) << "it ends with the program";
  Descriptor ended = child.end_signal().value();
  EXPECT_EQ(wait_for(ended, Want::Read).value(), Waited::Ready);
  EXPECT_EQ(child.exit_code().value(), 3);
}

TEST(Child, GetsExactlyTheEnvironmentTheFolderAndTheArgumentsGiven) {
  TempFolder folder;
  Command command{.program = "/usr/bin/env", .output = Stream::Pipe};
  command.environment = {{"SSH_ASKPASS_REQUIRE", "never"}};
  command.inherits_environment = false;
  EXPECT_EQ(output_of(command), "SSH_ASKPASS_REQUIRE=never\n");

  setenv("CORVEL_TEST", "old", 1);
  command = shell(R"(pwd; echo "$CORVEL_TEST" "$1" "$HOME")", {"$(id) 'x'"});
  command.environment = {{"CORVEL_TEST", "new"}};
  command.folder = folder.path();
  EXPECT_EQ(output_of(command), folder.path() + "\nnew $(id) 'x' " + getenv("HOME") + "\n");
}

TEST(Child, InheritsNeitherDescriptorsNorSignalsNorLargeLimits) {
  int leaky = open("/dev/null", O_RDONLY);  // as a library might open it
  EXPECT_EQ(
      output_of(shell("for n in 3 4 5 6 7 8 9; do [ -e /proc/self/fd/$n ] && echo $n; done; true")),
      "");
  close(leaky);

  rlimit stack{};
  getrlimit(RLIMIT_STACK, &stack);
  stack.rlim_cur = 8 << 20;
  setrlimit(RLIMIT_STACK, &stack);
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = 500;
  setrlimit(RLIMIT_NOFILE, &files);
  set_up_process();
  getrlimit(RLIMIT_STACK, &stack);
  EXPECT_EQ(stack.rlim_cur, 256u << 20);
  getrlimit(RLIMIT_NOFILE, &files);
  EXPECT_GT(files.rlim_cur, 500u);
  EXPECT_EQ(output_of(shell("ulimit -s; ulimit -n")), "8192\n500\n");
  Child ended = start_child(shell("kill -PIPE $$; echo ignored")).value();
  EXPECT_EQ(ended.wait().value(), 128 + SIGPIPE);
}

TEST(Child, AProgramThatCannotStartIsAnErrorAtOnce) {
  EXPECT_EQ(start_child({.program = "/no/such/program"}).error().kind, ErrorKind::NotFound);
  EXPECT_EQ(start_child({.program = "/etc/passwd"}).error().kind, ErrorKind::AccessDenied);
  EXPECT_FALSE(start_child({.program = "sh"})) << "PATH isn't searched";
}

TEST(Child, IsKilledAndReapedWhenItsOwnerGoes) {
  pid_t id;
  {
    Child child = start_child(shell("exec sleep 1000")).value();
    id = child.id();
    EXPECT_EQ(kill(id, 0), 0);
  }
  EXPECT_EQ(kill(id, 0), -1);

  Child child = start_child(shell("exec sleep 1000")).value();
  child.kill();
  EXPECT_EQ(child.wait().value(), 128 + SIGKILL);
  child.kill();
}

TEST(Pipe, AReadOrWriteThatWaitsCanBeCancelled) {
  Command command = shell("exec sleep 1000");
  command.input = Stream::Pipe;
  Child child = start_child(command).value();
  Canceller read_canceller = child.output->canceller(), write_canceller = child.input->canceller();
  auto reading = std::async(std::launch::async, [&] {
    char buffer[10];
    return child.output->read(buffer).error().kind;
  });
  auto writing = std::async(std::launch::async,
                            [&] { return child.input->write_all(std::string(1 << 20, 'x')); });
  EXPECT_EQ(reading.wait_for(20ms), std::future_status::timeout);
  EXPECT_EQ(writing.wait_for(0ms), std::future_status::timeout);
  read_canceller.cancel();
  write_canceller.cancel();
  EXPECT_EQ(reading.get(), ErrorKind::ConnectionAborted);
  EXPECT_EQ(writing.get().error().kind, ErrorKind::ConnectionAborted);
}

TEST(Pipe, WritingToAnEndedProgramIsABrokenPipe) {
  Command command = shell("exit 0");
  command.input = Stream::Pipe;
  Child child = start_child(command).value();
  ASSERT_TRUE(child.wait());
  EXPECT_EQ(child.input->write_all("x").error().kind, ErrorKind::BrokenPipe);
}

TEST(Restart, StartsTheProgramOnceThisProcessHasEnded) {
  TempFolder folder;
  // A name that a shell would take apart.
  std::string program = folder / "new $(version).sh";
  write_file(program, fmt::format("#!/bin/sh\ncp {0}/state {0}/seen\n", folder.path()));
  ASSERT_EQ(chmod(program.c_str(), 0700), 0);
  auto restart = [&] {
    bool started = start_after_exit(program).has_value();
    std::this_thread::sleep_for(30ms);
    write_file(folder / "state", "ended");
    _exit(started ? 0 : 1);
  };
  EXPECT_EXIT(restart(), testing::ExitedWithCode(0), "");
  while (disk().info(folder / "seen").value_or(FileInfo()).size == 0)
    std::this_thread::sleep_for(1ms);
  EXPECT_EQ(testing::read_file(folder / "seen"), "ended");
}

}  // namespace
}  // namespace platform
