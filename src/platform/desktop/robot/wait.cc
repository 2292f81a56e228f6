#include "platform/desktop/robot/wait.h"

#include "platform/desktop/window.h"

namespace platform::robot {
namespace {

/// A window whose timer keeps the loop going.
HWND make_clock() {
  WNDCLASSW description{.lpfnWndProc = DefWindowProcW, .lpszClassName = "TestClock"};
  RegisterClassW(&description);
  return CreateWindowExW(0, "TestClock", nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE, nullptr, nullptr,
                         nullptr);
}

}  // namespace

bool wait(const std::function<bool()>& done, std::chrono::nanoseconds at_most) {
  static const HWND clock = make_clock();
  auto deadline = std::chrono::steady_clock::now() + at_most;
  SetTimer(clock, 1, 5, nullptr);
  bool reached = false;
  while (!(reached = done()) && std::chrono::steady_clock::now() < deadline) {
    MSG message;
    GetMessageW(&message, nullptr, 0, 0);
    DispatchMessageW(&message);
  }
  KillTimer(clock, 1);
  return reached;
}

void settle() {
  wait([] { return false; }, std::chrono::milliseconds(150));
}

}  // namespace platform::robot
