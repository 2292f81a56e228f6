// Where a window message says that it happened.
#pragma once
#include "platform/desktop/window.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

inline platform::POINT place_of(const WindowMessage& message) {
  return {platform::GET_X_LPARAM(message.lparam), platform::GET_Y_LPARAM(message.lparam)};
}

/// For messages that name a place on the screen: the same in the window.
inline platform::POINT client_place(platform::HWND hwnd, const WindowMessage& message) {
  platform::POINT place = place_of(message);
  log_failure(platform::ScreenToClient(hwnd, &place));
  return place;
}

}  // namespace vantor
