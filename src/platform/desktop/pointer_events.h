// The pointer, as the X server tells of it.
#pragma once
#include "platform/desktop/window_record.h"

namespace platform {

/// `event` is an XIDeviceEvent or an XIEnterEvent.
void pointer_event(int type, void* event);
/// The MK_ bits of the buttons that are down.
WPARAM held_mouse_buttons();
/// What a press on the window's frame does when the program leaves it to the system.
void press_on_frame(HWND window, LRESULT part, POINT point);
/// The shape over the part of a frame; null for the rest of the window.
struct CursorImage* frame_cursor(LRESULT part);

}  // namespace platform
