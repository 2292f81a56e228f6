// The system's way into a top-level window.
#pragma once
#include "platform/desktop/window.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

inline constexpr const char* window_class_name = "Kelm::Window";

/// What the creator hands to the new window's first message, and gets back.
struct WindowCreation {
  std::shared_ptr<PlatformParts> platform;
  WindowId id;
  const WindowOptions& options;
  /// The window, or why there is none.
  base::Result<std::shared_ptr<WindowInner>> window;
};

/// Null where the system's window isn't one of ours, or is ending.
std::shared_ptr<WindowInner> window_behind(platform::HWND hwnd);

platform::LRESULT window_procedure(platform::HWND hwnd, platform::UINT message,
                                   platform::WPARAM wparam, platform::LPARAM lparam);

}  // namespace vantor
