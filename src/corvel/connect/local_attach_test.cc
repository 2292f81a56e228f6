// Workers that find their brain by themselves, behind a real socket.
#include "corvel/connect/local_attach.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "base/thread.h"
#include "corvel/backend/testing/scripted_session.h"
#include "corvel/connect/open_worker.h"
#include "corvel/connect/restore_worker.h"
#include "corvel/servers/pool_file.h"
#include "platform/os/local_brain.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using headless::LocalMux;

/// A home of the test's own, where no brain runs, and an instance that serves one connection.
struct Machine {
  Machine() {
    if (const char* home = std::getenv("HOME")) old_home = home;
    setenv("HOME", home.path().c_str(), 1);
  }
  ~Machine() {
    if (socket) socket->shut_down();
    brain.hang_up();
    for (base::Thread& thread : pumps) thread.join();
    setenv("HOME", old_home.c_str(), 1);
  }

  void listen(const std::string& instance) {
    platform::BrainPlace place = platform::brain_place(instance);
    for (const std::string& folder : place.private_folders) {
      std::filesystem::create_directories(folder);
      std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
    }
    listener.emplace(platform::network().listen(place.socket).value());
  }

  /// Connects the next client with the scripted brain.
  void accept() {
    while (true) {
      auto accepted = listener->accept();
      if (accepted) {
        socket.emplace(*std::move(accepted));
        break;
      }
      std::this_thread::sleep_for(1ms);
    }
    auto pipe = brain.transport();
    pumps[0] = base::Thread::start("to client", [this, pipe] {
                 std::vector<char> buffer(1 << 16);
                 for (auto size = pipe->read(buffer); size && *size > 0; size = pipe->read(buffer))
                   if (!socket->write_all({buffer.data(), *size})) return;
                 socket->shut_down();
               }).value();
    pumps[1] =
        base::Thread::start("from client", [this, pipe] {
          std::vector<char> buffer(1 << 16);
          for (auto size = socket->read(buffer); size && *size > 0; size = socket->read(buffer))
            if (!pipe->write_all({buffer.data(), *size})) return;
          pipe->close();
        }).value();
  }

  void answer_subscription() { answer(brain, "session.subscribe", session_state(1, "w[t:p,]")); }

  testing::TempFolder home;
  std::string old_home;
  std::optional<platform::Listener> listener;
  headless::ScriptedBrain brain;
  std::optional<platform::Socket> socket;
  std::array<base::Thread, 2> pumps;
};

/// "status: TEXT", "failed: TEXT", "attached: KEY, LABEL, NAME" or "silence".
std::string next(const WorkerHandle& worker, std::chrono::milliseconds patience = 10s) {
  auto event = worker.events.recv_until(std::chrono::steady_clock::now() + patience);
  if (!event) return event.error() == base::ChannelStatus::Closed ? "the end" : "silence";
  if (auto* status = std::get_if<WorkerEvent::Status>(&event->what))
    return "status: " + status->text;
  if (auto* failed = std::get_if<WorkerEvent::Failed>(&event->what))
    return "failed: " + failed->text;
  const auto& attached = std::get<WorkerEvent::Attached>(event->what);
  return "attached: " + attached.key + ", " + attached.label + ", " + attached.name;
}

TEST(LocalAttach, SaysWhyThereIsNoConnection) {
  Machine machine;
  struct Case {
    headless::SourceKind source;
    std::string text;
  };
  const Case cases[] = {
      {LocalMux{}, "Не запущен"},
      {LocalMux{"../etc"}, "Invalid Corvel server pool record."},
      {headless::WslMux{"Debian", ""},
       "Нет безопасного подключения к WSL без запуска дистрибутива. Подключитесь вручную."},
      {headless::FarSsh{"route"}, "Ожидался локальный mux или WSL"},
  };
  for (const Case& c : cases) {
    WorkerHandle worker = spawn_existing_attach(c.source, "");
    EXPECT_EQ(next(worker), "failed: " + c.text);
    EXPECT_EQ(next(worker), "the end");
  }
  WorkerHandle worker = spawn_local_attach("work", "");
  EXPECT_EQ(next(worker), "status: Подключение к Локально (work)…");
  EXPECT_EQ(next(worker), "failed: Не запущен");
}

TEST(LocalAttach, AnotherBrainIsNotTaken) {
  Machine machine;
  machine.listen("work");
  machine.brain.say_hello();  // as "main"
  WorkerHandle worker = spawn_existing_attach(LocalMux{"work"}, "");
  machine.accept();
  EXPECT_EQ(next(worker), "failed: Подключён другой экземпляр mux");
}

TEST(LocalAttach, WhateverIsNoBrainThatWorksIsNotRunning) {
  for (bool existing : {false, true}) {
    for (bool answers : {false, true}) {
      Machine machine;
      machine.listen("main");
      if (answers) {
        auto hello = headless::ScriptedBrain::usual_hello();
        hello.proto = {.major = 99};
        machine.brain.say_hello(hello);
      } else {
        machine.brain.hang_up();
      }
      WorkerHandle worker =
          existing ? spawn_existing_attach(LocalMux{}, "") : spawn_local_attach("", "");
      machine.accept();
      if (!existing) EXPECT_EQ(next(worker), "status: Подключение к Локально…");
      const std::string reason = next(worker);
      if (answers) {
        EXPECT_THAT(reason, ::testing::HasSubstr("the older of the two has to be updated"));
      } else {
        EXPECT_EQ(reason, "failed: Не запущен");
      }
    }
  }
}

TEST(LocalAttach, ASilentBrainKeepsNobodyWaiting) {
  for (bool existing : {false, true}) {
    Machine machine;
    machine.listen("main");
    WorkerHandle worker =
        existing ? spawn_existing_attach(LocalMux{}, "") : spawn_local_attach("", "");
    machine.accept();
    if (!existing) EXPECT_EQ(next(worker), "status: Подключение к Локально…");
    EXPECT_EQ(next(worker, 50ms), "silence");
    worker.stop();
    auto stopped = std::chrono::steady_clock::now();
    EXPECT_EQ(next(worker), "the end");
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, 2s) << "a hello is waited for longer";
  }
}

TEST(LocalAttach, ABrainThatAnswersIsAttached) {
  Machine machine;
  machine.listen("main");
  machine.brain.say_hello();
  WorkerHandle worker = spawn_local_attach("", "");
  machine.accept();
  machine.answer_subscription();
  EXPECT_EQ(next(worker), "status: Подключение к Локально…");
  EXPECT_EQ(next(worker), "attached: local, Локально, wss:local:main");
}

TEST(OpenWorker, LeadsToABrainOrSaysWhyNot) {
  Machine machine;
  auto failure = [](const headless::SourceKind& source) {
    base::Result<WorkerHandle> worker = open_worker(source, "");
    return worker ? next(*worker) : worker.error().text;
  };
  EXPECT_EQ(failure(LocalMux{"work"}), "status: Подключение к Локально (work)…");
  EXPECT_EQ(failure(LocalMux{"../etc"}), "Invalid Corvel server pool record.");
  EXPECT_EQ(failure(headless::WslMux{"Debian", ""}), "status: Проверка WSL Debian…");
  EXPECT_EQ(failure(headless::FarSsh{"route"}), "No user configuration directory");
}

constexpr char not_restored[] =
    "failed: Не удалось восстановить прежний терминал. Выберите сервер.";

TEST(RestoreWorker, OpensOnlyWhatThePoolKeepsAndTheBrainStillHas) {
  Machine machine;
  std::string config = machine.home / "config";
  ResumeBinding binding{.source = LocalMux{},
                        .pinned = true,
                        .instance = "main",
                        .uuid = "0123456789abcdef",
                        .boot = "boot",
                        .pane = "p"};
  EXPECT_EQ(next(spawn_restore_worker(config, binding)), not_restored) << "not in the pool";
  ASSERT_TRUE(add_to_pool(config, {LocalMux{}, "Локально"}));
  EXPECT_EQ(next(spawn_restore_worker(config, binding)), not_restored) << "no brain";
  ResumeBinding bad = binding;
  bad.pane = "p\x7f";
  EXPECT_EQ(next(spawn_restore_worker(config, bad)), not_restored);

  machine.brain.say_hello();
  auto typed_before = std::make_shared<headless::ResendStore>();
  typed_before->record("p", 1, "make\r", std::chrono::steady_clock::now());
  typed_before->mark_upgrade("p", std::chrono::steady_clock::now());
  WorkerHandle worker = spawn_restore_worker(config, binding, typed_before);
  EXPECT_EQ(next(worker, 100ms), "silence") << "the newer brain doesn't listen yet";
  machine.listen("main");
  machine.accept();
  machine.answer_subscription();
  auto event = worker.events.recv_until(std::chrono::steady_clock::now() + 10s);
  ASSERT_TRUE(event);
  auto attached = std::get<WorkerEvent::Attached>(std::move(event->what));
  EXPECT_TRUE(connection_has_access(*attached.brain->connection));
  uint32_t stream = 0;
  machine.brain.await<mux_proto::Open>(&stream);
  EXPECT_EQ(machine.brain.await<mux_proto::Input>().bytes, "make\r");
  machine.brain.send(stream, mux_proto::Snapshot{.cols = 80, .rows = 24, .bytes = "$ "});
  auto shown = attached.events.recv_until(std::chrono::steady_clock::now() + 10s);
  ASSERT_TRUE(shown && std::holds_alternative<SessionEvent::TerminalOpened>(shown->what));

  auto remembered = resolve_resume_binding(worker, LocalMux{}, true, *attached.brain, "p");
  EXPECT_EQ(remembered, binding);
  EXPECT_TRUE(matches_entry(binding, *remembered, read_pool_file(config)->entries));
  EXPECT_FALSE(matches_entry(binding, *remembered, {}));

  machine.brain.hang_up();
  EXPECT_EQ(next(worker), "failed: Связь с локальным mux потеряна") << "it was restored by then";
  EXPECT_FALSE(resolve_resume_binding(worker, LocalMux{}, true, *attached.brain, "p"));
}

}  // namespace
}  // namespace corvel
