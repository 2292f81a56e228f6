// The X window behind a window, and what the window manager is told about it.
#pragma once
#include <string>
#include <string_view>

#include "platform/desktop/window_record.h"

namespace platform {

/// 0 without a display. `window` tells its place and style.
unsigned long create_native_window(const WindowRecord& window, const char* title);
void destroy_native_window(unsigned long native);
void set_native_title(unsigned long native, std::string_view title);
void set_native_class(unsigned long native, const std::string& id);

/// Tells the window manager which frame and buttons the window has, and how small and large it may
/// get.
void set_frame_hints(const WindowRecord& window);
void set_size_hints(const WindowRecord& window, POINT smallest);

bool has_window_manager();

/// What the window manager has put around the window.
struct FrameSize {
  LONG left = 0;
  LONG right = 0;
  LONG top = 0;
  LONG bottom = 0;
};
FrameSize frame_around(const WindowRecord& window);

}  // namespace platform
