/*
 * Drives real windows on an X display of 1280 by 800 and compares what the layer says of them with
 * what other programs see. xwininfo, xdotool, xrdb and xrandr play those programs. State in the
 * layer often changes inside a call, while the messages and the display follow later; so some
 * checks come at once and others only after wait() or settle(). Scale and monitors belong to the
 * whole display, so tests that change them put them back at the end.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "platform/desktop/monitors.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/test_window.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using robot::settle;
using robot::wait;
using testing::ElementsAre;
using testing::HasSubstr;

// The place that the layer remembers for the window when it is neither maximized nor minimized.
RECT normal_place(HWND window) {
  WINDOWPLACEMENT placement;
  GetWindowPlacement(window, &placement);
  return placement.rcNormalPosition;
}

/// What another program sees.
RECT seen_place(HWND window) {
  std::string text = robot::run("xwininfo", {"-id", std::to_string(native_window(window))});
  auto value = [&](std::string_view name) {
    size_t at = text.find(name);
    // stoi skips the blanks after the name and stops behind the number. A line that isn't there
    // gives -1.
    return at == text.npos ? -1 : std::stoi(text.substr(at + name.size()));
  };
  int x = value("Absolute upper-left X:"), y = value("Absolute upper-left Y:");
  // xwininfo tells a size, RECT wants edges: 10, 20, 300 and 200 make {10, 20, 310, 220}.
  return {x, y, x + value("Width:"), y + value("Height:")};
}

TEST(Window, IsToldItsFirstPlaceInsideTheCallAndThenByMessages) {
  TestWindow window;
  EXPECT_TRUE(window.got(WM_NCCREATE) && window.got(WM_CREATE));
  // Without waiting: both have to come while the window is being made.
  ASSERT_TRUE(window.got(WM_SIZE) && window.got(WM_MOVE));
  const MSG& size = *std::ranges::find(window.seen, WM_SIZE, &MSG::message);
  EXPECT_EQ(size.lParam, MAKELPARAM(400, 300));
  EXPECT_TRUE(wait([&] { return window.got(WM_PAINT); }));

  window.seen.clear();
  SetWindowPos(window.handle, nullptr, 10, 20, 300, 200, 0);
  // The new place is known at once, but WM_SIZE and WM_MOVE may not come inside the call. Checked
  // before the first wait, which lets messages through.
  EXPECT_EQ(normal_place(window.handle), (RECT{10, 20, 310, 220}));
  EXPECT_FALSE(window.got(WM_SIZE) || window.got(WM_MOVE));
  EXPECT_TRUE(wait([&] { return window.got(WM_SIZE); }));
  EXPECT_EQ(seen_place(window.handle), (RECT{10, 20, 310, 220}));

  window.seen.clear();
  DestroyWindow(window.handle);
  // Exactly these two in this order; a late WM_SIZE or WM_PAINT would fail the test.
  EXPECT_THAT(window.seen, ElementsAre(testing::Field(&MSG::message, WM_DESTROY),
                                       testing::Field(&MSG::message, WM_NCDESTROY)));
  EXPECT_FALSE(PostMessageW(window.handle, WM_USER, 0, 0));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_WINDOW_HANDLE);
}

// The same with a window manager, which decides, and without, where the layer does.
class PlacedWindow : public testing::TestWithParam<bool> {
 protected:
  std::optional<robot::WindowManager> manager;
  void SetUp() override {
    // Runs before the test's body, so the manager is there before the window and outlives it.
    if (GetParam()) manager.emplace();
  }
};
INSTANTIATE_TEST_SUITE_P(, PlacedWindow, testing::Bool(), [](const auto& info) {
  return info.param ? "WithWindowManager" : "Alone";
});

TEST_P(PlacedWindow, KeepsItsPlaceThroughEveryState) {
  TestWindow window;
  // Where a TestWindow is put when nothing else is asked for: 400 by 300 at 100, 80.
  constexpr RECT place{100, 80, 500, 380};
  ASSERT_TRUE(window.wait_for_keyboard());
  settle();
  EXPECT_EQ(seen_place(window.handle), place);

  ShowWindowAsync(window.handle, SW_SHOWMAXIMIZED);
  // The state changes with the call, the rectangle only once the display has answered. Hence the
  // wait for a width that just a maximized window reaches.
  EXPECT_TRUE(IsZoomed(window.handle));
  RECT rect{};
  ASSERT_TRUE(wait([&] {
    GetWindowRect(window.handle, &rect);
    return width_of(rect) > 1200;
  }));
  settle();
  EXPECT_TRUE(IsZoomed(window.handle));
  EXPECT_EQ(normal_place(window.handle), place);

  ShowWindowAsync(window.handle, SW_MINIMIZE);
  EXPECT_TRUE(IsIconic(window.handle));
  settle();
  WINDOWPLACEMENT placement;
  GetWindowPlacement(window.handle, &placement);
  // Minimized from maximized, so the way back has to lead there and not to the normal place.
  EXPECT_EQ(placement.flags, WPF_RESTORETOMAXIMIZED);
  window.seen.clear();
  // Nothing of a minimized window can be seen, so even an explicit request may not make it paint.
  InvalidateRect(window.handle, nullptr, false);
  settle();
  EXPECT_FALSE(window.got(WM_PAINT));

  // The first step back only undoes the minimizing; SW_SHOWNORMAL then undoes the maximizing.
  ShowWindowAsync(window.handle, SW_RESTORE);
  EXPECT_TRUE(IsZoomed(window.handle));
  settle();
  ShowWindowAsync(window.handle, SW_SHOWNORMAL);
  settle();
  EXPECT_FALSE(IsZoomed(window.handle) || IsIconic(window.handle));
  EXPECT_EQ(normal_place(window.handle), place);
  EXPECT_EQ(seen_place(window.handle), place);
}

TEST_P(PlacedWindow, ComesBackFromMaximizedInTheNewScale) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  ShowWindowAsync(window.handle, SW_SHOWMAXIMIZED);
  settle();
  EXPECT_EQ(GetDpiForWindow(window.handle), 96u);
  robot::run("xrdb", {"-merge"}, "Xft.dpi: 144\n");
  EXPECT_TRUE(wait([&] { return window.got(WM_DPICHANGED); }));
  ShowWindowAsync(window.handle, SW_SHOWNORMAL);
  settle();
  // 144 / 96 = 1.5 makes 400 by 300 into 600 by 450. The corner stays at 100, 80, so the edges are
  // 700 and 530.
  EXPECT_EQ(seen_place(window.handle), (RECT{100, 80, 700, 530}));
  EXPECT_EQ(normal_place(window.handle), (RECT{100, 80, 700, 530}));
  robot::run("xrdb", {"-merge"}, "Xft.dpi: 96\n");
  settle();
}

TEST(Window, MayGetAsSmallAsItSaysWhenItIsResized) {
  TestWindow window;
  LONG smallest = 300;
  window.answers[WM_GETMINMAXINFO] = [&](const MSG& message) {
    reinterpret_cast<MINMAXINFO*>(message.lParam)->ptMinTrackSize = {smallest, smallest};
    return 0;
  };
  // First 300, then 150: the limit told to the window manager has to go down again and not stay at
  // the first answer.
  for (LONG size : {300, 150}) {
    smallest = size;
    SetWindowPos(window.handle, nullptr, 0, 0, smallest, smallest, SWP_NOMOVE);
    settle();
    const std::string id = std::to_string(native_window(window.handle));
    EXPECT_THAT(robot::run("xwininfo", {"-size", "-id", id}),
                HasSubstr("minimum size: " + std::to_string(smallest)));
  }
}

TEST_P(PlacedWindow, IsNeverLargerThanTheScreenInANewScale) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  settle();
  std::optional<RECT> suggested;
  window.answers[WM_DPICHANGED] = [&](const MSG& message) {
    // Copied, because the pointer is good only while the message is handled.
    suggested = *reinterpret_cast<RECT*>(message.lParam);
    return 0;
  };
  auto scale_to = [&](const char* dpi) {
    // Forgets the last suggestion, or the wait would end at once with the old one.
    suggested.reset();
    robot::run("xrdb", {"-merge"}, "Xft.dpi: " + std::string(dpi) + "\n");
    EXPECT_TRUE(wait([&] { return suggested.has_value(); }));
    return suggested.value_or(RECT{});
  };
  RECT moved = scale_to("240");
  // 240 / 96 = 2.5: a width of 400 becomes 1000 and still fits from 100 on. The height would be
  // 750 and end at 830, below the screen's 800, so it is limited already.
  EXPECT_EQ(width_of(moved), 1000);
  EXPECT_EQ(moved.left, 100);
  // Eight times the size would be 3200 by 2400, too large both ways.
  RECT cut = scale_to("768");
  // Room for the window manager's frame stays.
  LONG frame = GetParam() ? 1 : 0;
  EXPECT_EQ(cut.left, frame);
  EXPECT_EQ(cut.right, 1280 - frame);
  EXPECT_GE(cut.top, 15 * frame);
  EXPECT_LE(cut.bottom, 800);
  // Both were cut at the bottom, so they end on the same line.
  EXPECT_EQ(moved.bottom, cut.bottom);
  scale_to("96");
}

TEST_P(PlacedWindow, FillsTheMonitorAndComesBack) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  settle();
  // Without a style there is no frame, so the drawing area can cover the whole screen. The style
  // takes effect only with SWP_FRAMECHANGED in the next call.
  SetWindowLongPtrW(window.handle, GWL_STYLE, 0);
  SetWindowPos(window.handle, nullptr, 0, 0, 1280, 800, SWP_FRAMECHANGED);
  settle();
  EXPECT_EQ(seen_place(window.handle), (RECT{0, 0, 1280, 800}));

  SetWindowLongPtrW(window.handle, GWL_STYLE, WS_OVERLAPPEDWINDOW);
  SetWindowPos(window.handle, nullptr, 100, 80, 400, 300, SWP_FRAMECHANGED);
  settle();
  EXPECT_EQ(seen_place(window.handle), (RECT{100, 80, 500, 380}));
  // The full screen must not stay behind as the normal place.
  EXPECT_EQ(normal_place(window.handle), (RECT{100, 80, 500, 380}));
}

TEST(Window, GetsItsTitleBarOnTheScreen) {
  robot::WindowManager manager;
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  SetWindowLongPtrW(window.handle, GWL_STYLE, WS_THICKFRAME);
  SetWindowPos(window.handle, nullptr, 0, 0, 400, 300, SWP_FRAMECHANGED);
  settle();
  // A style without a caption may have its drawing area in the very corner.
  EXPECT_EQ(seen_place(window.handle), (RECT{0, 0, 400, 300}));
  SetWindowLongPtrW(window.handle, GWL_STYLE, WS_OVERLAPPEDWINDOW);
  SetWindowPos(window.handle, nullptr, 0, 0, 400, 300, SWP_FRAMECHANGED);
  // With a caption the title bar lies above the drawing area. For it to be on the screen, the area
  // has to move down although 0, 0 was asked for.
  EXPECT_TRUE(wait([&] { return seen_place(window.handle).top >= 15; }));
}

TEST(Window, IsClosedAndResizedFromOutside) {
  robot::WindowManager manager;
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  std::string id = std::to_string(native_window(window.handle));
  robot::run("xdotool", {"windowsize", id, "320", "240"});
  EXPECT_TRUE(wait([&] { return width_of(normal_place(window.handle)) == 320; }));

  window.seen.clear();
  robot::close_window(native_window(window.handle));
  // The test gives no answer to WM_CLOSE, so what a window does by default has to destroy it.
  EXPECT_TRUE(wait([&] { return window.got(WM_CLOSE) && !IsWindow(window.handle); }));
}

TEST(Window, ComesBackFromMaximizedToWhereItWasMovedLast) {
  robot::WindowManager manager;
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  // Two moves, so that a place remembered from the first one would show.
  for (const char* x : {"300", "50"}) {
    robot::run("xdotool", {"windowmove", std::to_string(native_window(window.handle)), x, "60"});
    settle();
  }
  RECT place = seen_place(window.handle);
  // From outside, not by ShowWindowAsync: the layer hears of it only afterwards and must not take
  // the large rectangle for the normal place.
  robot::maximize_window(native_window(window.handle));
  ASSERT_TRUE(wait([&] { return IsZoomed(window.handle); }));
  settle();
  EXPECT_GT(width_of(seen_place(window.handle)), 1200);
  EXPECT_EQ(normal_place(window.handle), place);
}

TEST(Messages, FromOtherThreadsKeepTheirOrderAndSendsWaitForTheAnswer) {
  TestWindow window({.shown = false});
  constexpr UINT posted = WM_USER + 1, sent = WM_USER + 2;
  // Needs no lock: the answers run on this thread, within wait(). `answer` is written by the other
  // thread and so is atomic.
  std::vector<WPARAM> order;
  window.answers[posted] = [&](const MSG& message) {
    order.push_back(message.wParam);
    return 0;
  };
  window.answers[sent] = [&](const MSG& message) { return message.lParam * 2; };
  std::atomic<LRESULT> answer = 0;
  std::jthread other([&] {
    for (WPARAM i = 0; i < 1000; ++i) PostMessageW(window.handle, posted, i, 0);
    // Blocks the other thread until this one has answered 21 * 2 = 42.
    answer = SendMessageW(window.handle, sent, 0, 21);
  });
  EXPECT_TRUE(wait([&] { return order.size() == 1000 && answer == 42; }));
  // With the count of 1000 this shows that no message overtook another.
  EXPECT_TRUE(std::ranges::is_sorted(order));

  // A window that goes away answers nobody, and keeps nobody waiting.
  other = std::jthread([&] { answer = SendMessageW(window.handle, sent, 0, 21); });
  // Time for the other thread to get into its send. This one handles no messages meanwhile, so the
  // send is still waiting when the window goes.
  std::this_thread::sleep_for(20ms);
  DestroyWindow(window.handle);
  other.join();
  // It was 42 before, so 0 comes from the second send.
  EXPECT_EQ(answer, 0);
}

TEST(Messages, ThatNeverEndDontKeepWindowsFromPainting) {
  TestWindow window;
  settle();
  window.seen.clear();
  // Each message posts the next one, so the queue never runs empty. A paint that waited for an
  // empty queue would never come.
  window.answers[WM_USER] = [&](const MSG&) { return PostMessageW(window.handle, WM_USER, 0, 0); };
  PostMessageW(window.handle, WM_USER, 0, 0);
  InvalidateRect(window.handle, nullptr, false);
  EXPECT_TRUE(wait([&] { return window.got(WM_PAINT); }));
  // Makes sure that the chain was really running meanwhile.
  EXPECT_GT(window.count(WM_USER), 1);
}

TEST(Monitors, ComeAndGo) {
  TestWindow window;
  ASSERT_TRUE(wait([&] { return window.got(WM_PAINT); }));
  auto names = [] {
    std::vector<std::u16string> names;
    EnumDisplayMonitors(
        nullptr, nullptr,
        [](HMONITOR monitor, void*, RECT*, LPARAM names) {
          MONITORINFOEXW info;
          GetMonitorInfoW(monitor, &info);
          reinterpret_cast<std::vector<std::u16string>*>(names)->push_back(info.szDevice);
          return 1;
        },
        reinterpret_cast<LPARAM>(&names));
    return names;
  };
  // Pixels and millimetres of each side, then the place: two halves of 640 by 800, side by side on
  // the one screen.
  robot::run("xrandr", {"--setmonitor", "left", "640/160x800/200+0+0", "screen"});
  robot::run("xrandr", {"--setmonitor", "right", "640/160x800/200+640+0", "none"});
  EXPECT_THAT(names(), testing::UnorderedElementsAre(u"left", u"right"));
  HMONITOR right = MonitorFromPoint({700, 10}, MONITOR_DEFAULTTONULL);
  SetWindowPos(window.handle, nullptr, 800, 10, 300, 200, 0);
  // From 800 to 1100 the window lies wholly in the right half.
  EXPECT_EQ(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONULL), right);
  MONITORINFOEXW info;
  EXPECT_TRUE(GetMonitorInfoW(right, &info));
  EXPECT_EQ(info.rcWork, (RECT{640, 0, 1280, 800}));

  robot::run("xrandr", {"--delmonitor", "right"});
  // The handle of a monitor that is gone has to fail, not name another one.
  EXPECT_FALSE(GetMonitorInfoW(right, &info));
  // No monitor covers the window any more, so only the question for the nearest one finds "left".
  EXPECT_EQ(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONULL), nullptr);
  EXPECT_NE(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONEAREST), nullptr);
  EXPECT_TRUE(wait([&] { return window.got(WM_DISPLAYCHANGE); }, 2s));
  robot::run("xrandr", {"--delmonitor", "left"});
}

}  // namespace
}  // namespace platform
