// The types that the calls with Windows' names share: numbers, points and the
// handles of windows. See platform/os/win32.h for what differs from Windows in
// all of them.
#pragma once
#include <cstdint>

#include "platform/os/win32.h"

namespace platform {

using WORD = uint16_t;
using UINT = uint32_t;
using LONG = int32_t;
using LONG_PTR = std::intptr_t;
using WPARAM = std::uintptr_t;
using LPARAM = std::intptr_t;
using LRESULT = std::intptr_t;
using HRESULT = int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);

inline constexpr DWORD ERROR_INVALID_WINDOW_HANDLE = 1400;

/// A number that is given out once: the handle of a window that is gone names nothing.
using HWND = struct WindowName*;

struct POINT {
  LONG x;
  LONG y;
  friend constexpr bool operator==(const POINT&, const POINT&) = default;
};

struct RECT {
  LONG left;
  LONG top;
  LONG right;
  LONG bottom;
  friend constexpr bool operator==(const RECT&, const RECT&) = default;
};

constexpr LONG width_of(const RECT& rect) {
  return rect.right - rect.left;
}
constexpr LONG height_of(const RECT& rect) {
  return rect.bottom - rect.top;
}
constexpr bool contains(const RECT& rect, POINT point) {
  return point.x >= rect.left && point.x < rect.right && point.y >= rect.top &&
         point.y < rect.bottom;
}

// Two 16-bit numbers in one argument of a message.
constexpr WORD LOWORD(std::uintptr_t value) {
  return static_cast<WORD>(value);
}
constexpr WORD HIWORD(std::uintptr_t value) {
  return static_cast<WORD>(value >> 16);
}
constexpr LONG GET_X_LPARAM(LPARAM value) {
  return static_cast<int16_t>(LOWORD(static_cast<std::uintptr_t>(value)));
}
constexpr LONG GET_Y_LPARAM(LPARAM value) {
  return static_cast<int16_t>(HIWORD(static_cast<std::uintptr_t>(value)));
}
constexpr LPARAM MAKELPARAM(LONG low, LONG high) {
  return static_cast<LPARAM>(static_cast<DWORD>(static_cast<WORD>(low)) |
                             static_cast<DWORD>(static_cast<WORD>(high)) << 16);
}

}  // namespace platform
