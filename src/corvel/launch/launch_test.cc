#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/dictation/voice_settings.h"
#include "corvel/launch/launch_client.h"
#include "corvel/main_window/main_window.h"
#include "platform/os/child.h"
#include "platform/os/program.h"
#include "testing/temp_folder.h"
#include "vantor/platform/fake/fake_platform.h"

namespace corvel {
namespace {

struct Client {
  explicit Client(const std::string& config_dir) {
    ::setenv("ONDREL_CORVEL_CONFIG", config_dir.c_str(), 1);
  }
  ~Client() { ::unsetenv("ONDREL_CORVEL_CONFIG"); }

  /// Runs until nothing is left to do, and gives what was printed.
  std::string launch() {
    ::testing::internal::CaptureStderr();
    app->update([](vantor::App& app) { launch_client(app, read_start_state()); });
    platform->fake_dispatcher->run();
    return ::testing::internal::GetCapturedStderr();
  }
  std::string window_place() const {
    const vantor::Bounds& bounds = platform->windows.at(0)->window_bounds.bounds;
    return fmt::format("{},{} {}x{}", bounds.left(), bounds.top(), bounds.size.width,
                       bounds.size.height);
  }

  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
};

TEST(Launch, AFreshClientOpensItsWindowInTheMiddleAndEndsWithIt) {
  testing::TempFolder folder;
  Client client(folder / "corvel");
  EXPECT_EQ(client.launch(), "");
  EXPECT_EQ(client.window_place(), "490,240 940x600");
  EXPECT_FALSE(client.platform->quit_requested);
  EXPECT_TRUE(client.platform->windows[0]->close());
  client.platform->fake_dispatcher->run();
  EXPECT_TRUE(client.platform->quit_requested);
}

TEST(Launch, AFileThatStaysOpenDoesNotKeepTheNextClientFromTheTerminal) {
  testing::TempFolder folder;
  Client client(folder.path());
  client.launch();
  client.app->update([](vantor::App& app) {
    (void)vantor::open_window(
        app, {}, [](vantor::Window&, vantor::App& app) { return app.create_entity<MainWindow>(); });
  });
  EXPECT_FALSE(take_start_locks(folder.path())->auto_entry);
  EXPECT_TRUE(client.platform->windows[0]->close());
  client.platform->fake_dispatcher->run();
  EXPECT_FALSE(client.platform->quit_requested);
  EXPECT_TRUE(take_start_locks(folder.path())->auto_entry);
}

TEST(Launch, TheWindowIsNotLargerThanTheScreen) {
  testing::TempFolder folder;
  Client client(folder.path());
  client.platform->display_list[0].bounds = {{0, 0}, {1024, 500}};
  client.launch();
  EXPECT_EQ(client.window_place(), "42,0 940x500");
}

TEST(Launch, WithoutAUsableFolderTheWindowOpensAllTheSame) {
  Client client("relative");
  EXPECT_EQ(client.launch(), "");
  EXPECT_EQ(client.platform->windows.size(), 1);
}

TEST(Launch, DamagedStateIsToldAndLeftAlone) {
  testing::TempFolder folder;
  testing::write_file(folder / "window-geometry-v1.json", R"({"version":2})");
  Client client(folder.path());
  EXPECT_EQ(client.launch(), "Corvel: Неверный формат или версия записи Corvel\n");
  EXPECT_EQ(testing::read_file(folder / "window-geometry-v1.json"), R"({"version":2})");
}

TEST(Launch, WhatAnotherClientChoosesHoldsHere) {
  testing::TempFolder folder;
  Client client(folder.path());
  client.launch();
  testing::write_file(
      folder / "voice.json",
      R"({"enabled":true,"shifted":false,"source":"own","language":"auto","microphone":null})");
  testing::write_file(folder / "caret.json", R"({"motion":"instant"})");
  auto holds = [&] {
    client.platform->fake_dispatcher->run();
    return read_voice_prefs(*client.app)->enabled && caret_motion(*client.app) == Motion::Instant;
  };
  for (int tries = 0; tries < 10'000 && !holds(); ++tries)
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  EXPECT_TRUE(holds());
}

TEST(Launch, WithoutAWindowTheClientEnds) {
  testing::TempFolder folder;
  Client client(folder.path());
  client.platform->open_window_error = "no display";
  EXPECT_EQ(client.launch(), "Corvel window: no display\n");
  EXPECT_TRUE(client.platform->quit_requested);
}

// ---- The program itself, where it opens no window ----

TEST(Program, AnswersProgramsAndSaysWhichOneItIs) {
  using enum platform::Stream;
  testing::TempFolder home;
  struct Case {
    std::vector<std::string> arguments;
    std::string output;
    int code = 0;
  };
  const Case cases[] = {
      {{"--version", "--private-local-corvel"}, "ondrel-corvel 0.5.57\n"},
      {{"--private-local-corvel", "--version"}, "", 1},
      {{"--private-local-corvel"}, "{\"t\":\"error\",\"stage\":\"request\"}\n", 1},
  };
  std::string own = platform::program_path().value();
  for (const Case& c : cases) {
    auto program =
        platform::start_child(
            {.program = own.replace(own.rfind('/') + 1, own.npos, "ondrel-corvel"),
             .arguments = c.arguments,
             .environment = {{"HOME", home.path()}, {"ONDREL_CORVEL_CONFIG", home.path()}},
             .output = Pipe})
            .value();
    std::string output(100, '\0');
    output.resize(program.output->read(output).value());
    EXPECT_EQ(output, c.output);
    EXPECT_EQ(program.wait(), c.code);
  }
}

}  // namespace
}  // namespace corvel
