/*
 * Drives the real pointer with xdotool and checks which messages a test window receives. Input
 * arrives through the display, so each test waits for a message or lets things settle before it
 * compares. The first tests cover plain input, leaving and capture; the last one runs a window
 * manager to move, resize and maximise a window that draws its own frame.
 */
#include <gmock/gmock.h>

#include "platform/desktop/pointer.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/test_window.h"

namespace platform {
namespace {

using robot::run;
using robot::settle;
using robot::wait;

class Pointer : public testing::Test {
 protected:
  void SetUp() override {
    // Starts outside the window, so that a test's first move enters it.
    run("xdotool", {"mousemove", "900", "700"});
    ASSERT_TRUE(wait([&] { return window.got(WM_PAINT); }));
    settle();
    window.seen.clear();
  }
  /// The last message of that kind.
  MSG last(UINT message) {
    auto found =
        std::ranges::find(window.seen.rbegin(), window.seen.rend(), message, &MSG::message);
    // An empty message stands for none, so a comparison fails instead of reading past the end.
    return found == window.seen.rend() ? MSG{} : *found;
  }

  TestWindow window;  // from 100, 80 to 500, 380
};

TEST_F(Pointer, MovesClicksAndScrollsInTheWindow) {
  run("xdotool",
      {"mousemove", "150", "100", "click", "1", "click", "4", "click", "7", "click", "8"});
  // The last message that the input causes; the others have come by then.
  ASSERT_TRUE(wait([&] { return window.got(WM_XBUTTONUP); }));
  // 150 - 100 and 100 - 80.
  EXPECT_EQ(last(WM_MOUSEMOVE).lParam, MAKELPARAM(50, 20));
  EXPECT_EQ(last(WM_LBUTTONDOWN).lParam, MAKELPARAM(50, 20));
  EXPECT_EQ(last(WM_LBUTTONDOWN).wParam, MK_LBUTTON);
  EXPECT_EQ(static_cast<int16_t>(HIWORD(last(WM_MOUSEWHEEL).wParam)), WHEEL_DELTA);
  EXPECT_EQ(last(WM_MOUSEWHEEL).lParam, MAKELPARAM(150, 100));
  EXPECT_EQ(static_cast<int16_t>(HIWORD(last(WM_MOUSEHWHEEL).wParam)), WHEEL_DELTA);
  EXPECT_EQ(HIWORD(last(WM_XBUTTONDOWN).wParam), XBUTTON1);
}

TEST_F(Pointer, TellsOnceThatItLeft) {
  run("xdotool", {"mousemove", "150", "100"});
  ASSERT_TRUE(wait([&] { return window.got(WM_MOUSEMOVE); }));
  TRACKMOUSEEVENT track{.dwFlags = TME_LEAVE, .hwndTrack = window.handle};
  TrackMouseEvent(&track);
  EXPECT_EQ(WindowFromPoint({150, 100}), window.handle);
  // Enters and leaves a second time, which must bring no second message, as the request is used
  // up.
  run("xdotool", {"mousemove", "900", "700", "mousemove", "150", "100", "mousemove", "900", "700"});
  settle();
  EXPECT_EQ(window.count(WM_MOUSELEAVE), 1);
  EXPECT_EQ(WindowFromPoint({900, 700}), nullptr);
}

TEST_F(Pointer, StaysWithTheWindowThatCapturedIt) {
  window.answers[WM_LBUTTONDOWN] = [](const MSG& message) {
    SetCapture(message.hwnd);
    return 0;
  };
  window.answers[WM_LBUTTONUP] = [](const MSG&) {
    ReleaseCapture();
    return 0;
  };
  run("xdotool",
      {"mousemove", "150", "100", "mousedown", "1", "mousemove", "90", "60", "mouseup", "1"});
  ASSERT_TRUE(wait([&] { return window.got(WM_CAPTURECHANGED); }));
  // Outside the window: 90 - 100 and 60 - 80.
  EXPECT_EQ(last(WM_LBUTTONUP).lParam, MAKELPARAM(-10, -20));
  EXPECT_EQ(GetCapture(), nullptr);
}

TEST(PointerOnAnOwnFrame, ResizesMovesAndPressesButtons) {
  robot::WindowManager manager;
  TestWindow window({.shown = false});
  auto draws_own_frame = [](const MSG&) { return 0; };
  window.answers[WM_NCCALCSIZE] = draws_own_frame;
  window.answers[WM_NCHITTEST] = [&](const MSG& message) {
    // The default answer goes first, so that the edges can still resize.
    LRESULT part = DefWindowProcW(window.handle, WM_NCHITTEST, 0, message.lParam);
    if (part != HTCLIENT) return part;
    RECT rect;
    GetWindowRect(window.handle, &rect);
    LONG x = GET_X_LPARAM(message.lParam) - rect.left, y = GET_Y_LPARAM(message.lParam) - rect.top;
    // The top 40 pixels are the caption, with the maximise button right of 350.
    return y > 40 ? HTCLIENT : x > 350 ? HTMAXBUTTON : HTCAPTION;
  };
  WINDOWPLACEMENT placement{.showCmd = SW_SHOWNORMAL, .rcNormalPosition = {100, 80, 500, 380}};
  SetWindowPlacement(window.handle, &placement);
  ASSERT_TRUE(window.wait_for_keyboard());
  settle();
  auto place = [&] {
    RECT rect;
    GetWindowRect(window.handle, &rect);
    return rect;
  };
  auto drag = [&](POINT from, POINT to) {
    run("xdotool", {"mousemove", std::to_string(from.x), std::to_string(from.y), "mousedown", "1"});
    // The window must have handled the press before the mouse moves, or no drag is noted yet.
    settle();
    for (int step = 1; step <= 4; ++step) {
      run("xdotool", {"mousemove", std::to_string(from.x + (to.x - from.x) * step / 4),
                      std::to_string(from.y + (to.y - from.y) * step / 4)});
      settle();
    }
    run("xdotool", {"mouseup", "1"});
    settle();
  };
  drag({200, 100}, {260, 140});
  EXPECT_EQ(place(), (RECT{160, 120, 560, 420}));
  // 558 is 2 pixels inside the right edge at 560, so only that edge follows, by 40.
  drag({558, 300}, {598, 300});
  EXPECT_EQ(place(), (RECT{160, 120, 600, 420}));

  // In the window this is 420, 20, on the maximise button.
  run("xdotool", {"mousemove", "580", "140", "click", "1"});
  EXPECT_TRUE(wait([&] { return IsZoomed(window.handle); }));
}

}  // namespace
}  // namespace platform
