// A window of a test: it keeps what it was told.
#pragma once
#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/desktop/desktop.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/robot/wait.h"
#include "platform/desktop/window.h"

namespace platform {

class TestWindow {
 public:
  using Answer = std::function<LRESULT(const MSG&)>;

  struct Options {
    DWORD style = WS_OVERLAPPEDWINDOW;
    DWORD extended_style = WS_EX_APPWINDOW;
    RECT place{100, 80, 500, 380};
    bool shown = true;
  };
  TestWindow() : TestWindow(Options{}) {}
  explicit TestWindow(const Options& options) {
    // Runs once per program. If it fails, each TestWindow stays without a window and its handle
    // null.
    static const bool registered = [] {
      if (OleInitialize(nullptr) != S_OK) return false;
      WNDCLASSW window_class{.lpfnWndProc = procedure, .lpszClassName = "Test"};
      return RegisterClassW(&window_class) != 0;
    }();
    if (!registered) return;
    // Must be set before the call below, which already sends messages to procedure() while the
    // handle is still unknown here.
    creating = this;
    handle = CreateWindowExW(options.extended_style, "Test", "Test", options.style, CW_USEDEFAULT,
                             CW_USEDEFAULT, CW_USEDEFAULT, CW_USEDEFAULT, nullptr, nullptr, nullptr,
                             nullptr);
    if (!options.shown) return;
    // Both places and shows the window; the default rectangle makes it 400 wide and 300 high,
    // frame included.
    WINDOWPLACEMENT placement{.showCmd = SW_SHOWNORMAL, .rcNormalPosition = options.place};
    SetWindowPlacement(handle, &placement);
  }
  ~TestWindow() {
    // A test may have destroyed the window itself. The entry in windows goes last, so that the
    // messages of the destruction are still kept and answered.
    if (IsWindow(handle)) DestroyWindow(handle);
    windows.erase(handle);
  }

  /// A window manager that has just begun leaves new windows without the keyboard.
  bool wait_for_keyboard() {
    auto active = [&] { return GetActiveWindow() == handle; };
    // Gives the window manager a second to do it unasked; then the window asks for the foreground
    // and waits again, for as long as wait() does by default.
    if (robot::wait(active, std::chrono::seconds(1))) return true;
    SetForegroundWindow(handle);
    return robot::wait(active);
  }
  bool got(UINT message) const { return count(message) > 0; }
  long count(UINT message) const {
    return std::count_if(seen.begin(), seen.end(),
                         [&](const MSG& one) { return one.message == message; });
  }

  HWND handle = nullptr;
  std::vector<MSG> seen;
  /// Answers instead of the system.
  std::map<UINT, Answer> answers;

 private:
  static LRESULT procedure(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
    // The first message of a new window ties its handle to the object under construction. Clearing
    // creating at once keeps a window that is created later from claiming the same object.
    if (creating) {
      creating->handle = handle;
      windows[handle] = std::exchange(creating, nullptr);
    }
    auto found = windows.find(handle);
    if (found == windows.end()) return DefWindowProcW(handle, message, wparam, lparam);
    TestWindow& window = *found->second;
    MSG told{handle, message, wparam, lparam, 0, {}};
    // Kept before it is answered, so an answer already finds its own message in seen, and messages
    // that it causes come after it.
    window.seen.push_back(told);
    auto answer = window.answers.find(message);
    return answer == window.answers.end() ? DefWindowProcW(handle, message, wparam, lparam)
                                          : answer->second(told);
  }

  inline static TestWindow* creating = nullptr;
  // The system calls procedure() with nothing but a handle; this leads back to the object.
  inline static std::map<HWND, TestWindow*> windows;
};

}  // namespace platform
