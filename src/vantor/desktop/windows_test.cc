// What needs no display.
#include <gmock/gmock.h>

#include <thread>

#include "platform/desktop/jump_list.h"
#include "platform/desktop/window.h"
#include "platform/os/program.h"
#include "platform/os/testing/stand_in.h"
#include "vantor/desktop/clipboard.h"
#include "vantor/desktop/jump_list.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_settings.h"
#include "vantor/desktop/window_inner.h"
#include "vantor/desktop/windows_dispatcher.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;
using namespace platform;
using testing::ElementsAre;

TEST(WindowsDispatcher, RunsWorkOfManyThreadsInOrderWithFewMessages) {
  static WindowsDispatcher* dispatcher = nullptr;
  static int messages;
  messages = 0;
  WNDCLASSW description{
      .lpfnWndProc = [](HWND hwnd, UINT message, WPARAM wparam, LPARAM lparam) -> LRESULT {
        if (message != run_work_message) return DefWindowProcW(hwnd, message, wparam, lparam);
        EXPECT_EQ(wparam, 7u);
        ++messages;
        dispatcher->run_waiting_work();
        return 0;
      },
      .lpszClassName = "DispatcherTest"};
  RegisterClassW(&description);
  HWND window = CreateWindowExW(0, "DispatcherTest", nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE, nullptr,
                                nullptr, nullptr);
  // Shared, because a pool thread may still be leaving it when its work was done already.
  auto shared = std::make_shared<WindowsDispatcher>(window, 7);
  WindowsDispatcher& own = *shared;
  dispatcher = &own;

  std::array<std::vector<int>, 4> seen;
  {
    std::vector<std::jthread> senders;
    for (std::vector<int>& mine : seen) {
      senders.emplace_back([&] {
        for (int i = 0; i < 1000; ++i)
          own.dispatch_on_main_thread([&mine, i] { mine.push_back(i); });
      });
    }
  }
  own.dispatch_on_main_thread([&] {
    // Sent while work runs: a message of its own.
    own.dispatch_on_main_thread([] { PostQuitMessage(0); });
  });
  MSG message;
  while (GetMessageW(&message, nullptr, 0, 0)) DispatchMessageW(&message);
  for (const std::vector<int>& mine : seen) {
    EXPECT_EQ(mine.size(), 1000u);
    EXPECT_TRUE(std::ranges::is_sorted(mine));
  }
  EXPECT_EQ(messages, 2);

  // While the program ends there are no messages any more.
  bool done = false;
  own.dispatch([shared, &done] { shared->dispatch_on_main_thread([&done] { done = true; }); });
  own.run_main_thread_until(own.now() + 10s, [&] { return done; });
  EXPECT_TRUE(done);
  DestroyWindow(window);
}

TEST(TaskbarEdge, IsWhereTheBarLies) {
  struct Case {
    const char* name;
    DeviceBounds bar;
    std::optional<TaskbarPosition> edge;
  };
  constexpr DeviceBounds display{{1000, 0}, {1920, 1080}};
  const Case cases[] = {
      {"bottom", {{1000, 1040}, {1920, 40}}, TaskbarPosition::Bottom},
      {"right", {{2880, 0}, {40, 1080}}, TaskbarPosition::Right},
      {"top", {{1000, 0}, {1920, 40}}, TaskbarPosition::Top},
      {"left", {{1000, 0}, {40, 1080}}, TaskbarPosition::Left},
      {"on another display", {{0, 1040}, {1000, 40}}, {}},
      {"in the middle", {{1100, 500}, {200, 40}}, {}},
      {"everywhere", display, {}},
  };
  for (const Case& c : cases) EXPECT_EQ(taskbar_edge(c.bar, display), c.edge) << c.name;
}

TEST(ClickSeries, GoesOnWhileButtonPlaceAndTimeAgree) {
  ClickSeries clicks{.limits = {500ms, 4, 4}};
  Instant start{1h};
  EXPECT_EQ(clicks.press(MouseButton::Left, {10, 10}, start), 1u);
  EXPECT_EQ(clicks.press(MouseButton::Left, {14, 6}, start + 400ms), 2u);
  EXPECT_EQ(clicks.press(MouseButton::Left, {14, 6}, start + 800ms), 3u);
  EXPECT_EQ(clicks.press(MouseButton::Right, {14, 6}, start + 900ms), 1u);
  EXPECT_EQ(clicks.press(MouseButton::Left, {14, 6}, start + 950ms), 1u);
  EXPECT_EQ(clicks.press(MouseButton::Left, {19, 6}, start + 960ms), 1u);
  EXPECT_EQ(clicks.press(MouseButton::Left, {19, 6}, start + 1460ms), 1u);
}

TEST(SeaHash, GivesItsPublishedValue) {
  EXPECT_EQ(sea_hash("to be or not to be"), 1988685042348123509u);
}

struct NewWindow {
  static constexpr std::string_view action_name = "test::NewWindow";
};

TEST(JumpList, HasCommandsAndFoldersButNothingThatWasRemoved) {
  struct Taskbar : platform::JumpList {
    std::vector<ShellLink> taken_out;
    base::Result<std::vector<ShellLink>> removed() override { return taken_out; }
  } taskbar;
  StandIn<platform::JumpList> in_force(taskbar);
  taskbar.taken_out = {{.arguments = "\"/old one\""}};

  std::vector<DockMenuItem> menu;
  for (const char* name : {"Open", "New Window"})
    menu.push_back(dock_menu_item({MenuItem::Action{std::string(name), NewWindow{}}}).value());
  EXPECT_FALSE(dock_menu_item({MenuItem::Separator{}}));

  EXPECT_THAT(update_jump_list(menu, {{"/old one"}, {"/a/one", "/b/two"}}).value(),
              ElementsAre(ElementsAre("/old one")));
  std::string program = program_path().value();
  ASSERT_EQ(taskbar.categories().size(), 1u);
  EXPECT_THAT(taskbar.categories()[0].links,
              ElementsAre(ShellLink{program, "\"/a/one\" \"/b/two\"", "/a/one\n/b/two", "one, two",
                                    "explorer.exe"}));
  EXPECT_THAT(
      taskbar.tasks(),
      ElementsAre(ShellLink{program, "--dock-action 0", "Open", "Open", ""},
                  ShellLink{program, "--dock-action 1", "Opens a new window", "New Window", ""}));
}

}  // namespace
}  // namespace vantor
