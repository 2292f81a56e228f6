// The messages that the platform's own windows send each other. Those to the
// platform's message window carry a random number that only this process knows:
// others are ignored.
#pragma once
#include "platform/desktop/messages.h"

namespace vantor {

using platform::UINT;

// To top-level windows.
inline constexpr UINT set_cursor_message = platform::WM_USER + 1;
inline constexpr UINT force_paint_message = platform::WM_USER + 5;
inline constexpr UINT request_refresh_message = platform::WM_USER + 8;
inline constexpr UINT refresh_glass_message = platform::WM_USER + 9;
// To the platform's message window.
inline constexpr UINT window_closed_message = platform::WM_USER + 2;
inline constexpr UINT run_work_message = platform::WM_USER + 3;
inline constexpr UINT dock_action_message = platform::WM_USER + 4;
inline constexpr UINT keyboard_layout_message = platform::WM_USER + 6;
/// To the message window and all top-level ones. LPARAM points at the new `GpuDevices`.
inline constexpr UINT devices_replaced_message = platform::WM_USER + 7;

}  // namespace vantor
