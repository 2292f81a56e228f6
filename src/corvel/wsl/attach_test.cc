// With a program in place of `wsl.exe` that runs everything on this machine.
#include "corvel/wsl/attach.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/thread.h"
#include "corvel/backend/open_session.h"
#include "corvel/backend/testing/scripted_session.h"
#include "corvel/wsl/host.h"
#include "corvel/wsl/output.h"
#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

/// What a distribution has for those who bring no `socat`.
constexpr const char* multiplexer = R"(#!/usr/bin/python3
import os, socket, sys, threading
brain = socket.socket(socket.AF_UNIX)
brain.connect(f"{os.environ['HOME']}/.local/state/ondrel/mux/{sys.argv[3]}/brain.sock")
def to_brain():
    while data := os.read(0, 65536): brain.sendall(data)
    brain.shutdown(socket.SHUT_WR)
threading.Thread(target=to_brain, daemon=True).start()
while data := brain.recv(65536):
    while data: data = data[os.write(1, data):]
)";

class Wsl : public testing::Test {
 protected:
  Wsl() {
    setenv("HOME", folder_.path().c_str(), 1);
    setenv("SystemRoot", folder_.path().c_str(), 1);
    std::filesystem::create_directories(folder_ / "System32");
  }
  ~Wsl() override {
    wait_for_workers();
    unsetenv("SystemRoot");
    setenv("HOME", home_.c_str(), 1);
  }

  static void write_program(const std::string& path, std::string_view text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    testing::write_file(path, text);
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  }
  /// `listing` and `relay` are shell scripts.
  void install(const std::string& listing, const std::string& relay = R"(shift 3; exec "$@")") {
    write_program(folder_ / "System32/wsl.exe", "#!/bin/sh\nif [ \"$1\" = -l ]; then\n" + listing +
                                                    "\nelse\n" + relay + "\nfi\n");
  }

  std::string list_error() {
    auto running = list_running_distributions();
    return running ? "" : running.error().text;
  }
  /// The texts that the window gets until the worker ends or has a session.
  std::vector<std::string> attach(const char* distro, const char* instance = "") {
    WorkerHandle worker = spawn_wsl_attach(distro, instance, "");
    std::vector<std::string> texts;
    while (auto event = worker.events.recv()) {
      if (const auto* status = std::get_if<WorkerEvent::Status>(&event->what))
        texts.push_back(status->text);
      if (const auto* failed = std::get_if<WorkerEvent::Failed>(&event->what))
        texts.push_back(failed->text);
      if (const auto* attached = std::get_if<WorkerEvent::Attached>(&event->what)) {
        texts.push_back(attached->label);
        texts.push_back(attached->name);
        break;
      }
    }
    return texts;
  }

  testing::TempFolder folder_;
  const std::string home_ = std::getenv("HOME");
};

/// Runs what a distribution without Python would.
constexpr const char* without_python = R"(shift 3; exec "$1" "$2" "$3" "$4" "$5" "$6" "")";

constexpr const char* debian_runs = R"(printf '\377\376D\0e\0b\0i\0a\0n\0\r\0\n\0')";

TEST_F(Wsl, ReachesTheBrainInARunningDistribution) {
  install(debian_runs, without_python);
  write_program(folder_ / ".local/share/ondrel/mux/current/ondrel-mux", multiplexer);
  auto brain = brain::Brain::start("work", brain::start_shells({})).value();
  auto serving = base::Thread::start("brain", [&] { brain->run(); });
  EXPECT_THAT(attach("debian", "work"),
              ElementsAre("Проверка WSL debian…", "WSL debian", "wss:wsl:Debian:work"));
  EXPECT_THAT(attach("Debian"), ElementsAre("Проверка WSL Debian…", "Не запущен"))
      << "there is no brain \"main\"";
  brain->stop();
}

TEST_F(Wsl, TakesPicturesWhereThereIsPython) {
  if (getuid() != 0) GTEST_SKIP() << "only root can put another folder in place of a home";
  // The carrier trusts only the account's own home folder.
  const std::string carry = "shift 3; exec unshare --mount /bin/sh -c 'mount --bind \"$HOME\" " +
                            std::string(getpwuid(getuid())->pw_dir) +
                            " && HOME=" + getpwuid(getuid())->pw_dir +
                            " WSL_DISTRO_NAME=Debian exec \"$@\"' _ \"$@\"";
  install(debian_runs, carry);
  auto brain = brain::Brain::start("work", brain::start_shells({})).value();
  auto serving = base::Thread::start("brain", [&] { brain->run(); });
  {
    auto stream = open_wsl_stream("Debian", "work").value();
    auto greeted = greet_brain(stream, "work");
    EXPECT_TRUE(greeted) << stream->explain(greeted.error().text);
    EXPECT_TRUE(stream->side_handle());
    stream->close();
  }
  brain->stop();
}

TEST_F(Wsl, TellsWhyThereIsNoBrain) {
  install(debian_runs);
  EXPECT_THAT(attach("Ubuntu"), ElementsAre("Проверка WSL Ubuntu…", brain_not_running));
  EXPECT_THAT(attach("Debian", "a/b"), ElementsAre("Некорректное имя инстанса WSL: a/b"));
  EXPECT_TRUE(attach("-d").front().starts_with("Недопустимое имя WSL"));
  const std::pair<const char*, const char*> cases[] = {
      {"exit 42", brain_not_running},
      {"echo 'connect: Connection refused' >&2; exit 1", brain_not_running},
      {"echo 'the disk is full' >&2; exit 3", "the disk is full"},
      {"exit 7", "WSL attach exit 7"},
  };
  for (const auto& [relay, text] : cases) {
    install(debian_runs, relay);
    EXPECT_EQ(attach("Debian").back(), text) << relay;
  }
  install(debian_runs, "printf ODOLD001; sleep 100");
  EXPECT_TRUE(attach("Debian").back().contains("greets in an unknown way"));
}

TEST_F(Wsl, AListMayBeEmptyInManyWords) {
  EXPECT_EQ(list_error(), brain_not_running) << "there is no wsl.exe";
  for (const char* script : {"true", "exit 1", "echo 'There are no running distributions.'; exit 1",
                             "echo 'нет установленных дистрибутивов' >&2; exit 1"}) {
    install(script);
    EXPECT_THAT(list_running_distributions().value(), IsEmpty()) << script;
  }
  install("echo ignored; echo 'Access denied' >&2; exit 1");
  EXPECT_EQ(list_error(), "Access denied");
  install("yes Debian | head -c 1000000; exit 0");
  EXPECT_EQ(list_running_distributions()->size(), 9363u) << "the program never waits for us";
  unsetenv("SystemRoot");
  EXPECT_EQ(list_error(), "Cannot locate Windows system directory");
}

}  // namespace
}  // namespace corvel
