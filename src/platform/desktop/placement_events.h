// What the window manager made of our requests, or did by itself.
#pragma once
#include "platform/desktop/window_record.h"

namespace platform {

/// `rect` is the drawing area on the screen.
void place_changed(const WindowRef& window, const RECT& rect);
/// Maximised, minimised or full screen may have changed.
void state_changed(const WindowRef& window);
/// It has another frame around it than before.
void frame_changed(const WindowRef& window);

/// Another window has the keyboard, or none of ours (null).
void focus_changed(HWND window);

}  // namespace platform
