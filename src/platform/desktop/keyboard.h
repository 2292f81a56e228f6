// Keys. A virtual-key code names a key by the Latin letter or sign that the
// active layout types on it without Shift; where it types none (Cyrillic, Greek),
// by what the user's first Latin layout has at that place, or else a US keyboard.
// So Ctrl+V is the same in every layout.
#pragma once
#include <string>

#include "platform/desktop/messages.h"

namespace platform {

// clang-format off
// Letters and digits are their ASCII codes, capital letters.
inline constexpr int
    VK_LBUTTON = 0x01, VK_RBUTTON = 0x02, VK_MBUTTON = 0x04, VK_XBUTTON1 = 0x05, VK_XBUTTON2 = 0x06,
    VK_BACK = 0x08, VK_TAB = 0x09, VK_RETURN = 0x0D, VK_SHIFT = 0x10, VK_CONTROL = 0x11,
    VK_MENU = 0x12, VK_PAUSE = 0x13, VK_CAPITAL = 0x14, VK_ESCAPE = 0x1B, VK_SPACE = 0x20,
    VK_PRIOR = 0x21, VK_NEXT = 0x22, VK_END = 0x23, VK_HOME = 0x24, VK_LEFT = 0x25, VK_UP = 0x26,
    VK_RIGHT = 0x27, VK_DOWN = 0x28, VK_SNAPSHOT = 0x2C, VK_INSERT = 0x2D, VK_DELETE = 0x2E,
    VK_LWIN = 0x5B, VK_RWIN = 0x5C, VK_APPS = 0x5D, VK_NUMPAD0 = 0x60, VK_MULTIPLY = 0x6A,
    VK_ADD = 0x6B, VK_SEPARATOR = 0x6C, VK_SUBTRACT = 0x6D, VK_DECIMAL = 0x6E, VK_DIVIDE = 0x6F,
    VK_F1 = 0x70, VK_F4 = 0x73, VK_F10 = 0x79, VK_F24 = 0x87, VK_NUMLOCK = 0x90, VK_SCROLL = 0x91,
    VK_LSHIFT = 0xA0, VK_RSHIFT = 0xA1, VK_LCONTROL = 0xA2, VK_RCONTROL = 0xA3, VK_LMENU = 0xA4,
    VK_RMENU = 0xA5, VK_BROWSER_BACK = 0xA6, VK_BROWSER_FORWARD = 0xA7, VK_OEM_1 = 0xBA,
    VK_OEM_PLUS = 0xBB, VK_OEM_COMMA = 0xBC, VK_OEM_MINUS = 0xBD, VK_OEM_PERIOD = 0xBE,
    VK_OEM_2 = 0xBF, VK_OEM_3 = 0xC0, VK_ABNT_C1 = 0xC1, VK_OEM_4 = 0xDB, VK_OEM_5 = 0xDC,
    VK_OEM_6 = 0xDD, VK_OEM_7 = 0xDE, VK_OEM_8 = 0xDF, VK_OEM_102 = 0xE2, VK_PROCESSKEY = 0xE5,
    VK_PACKET = 0xE7;
// clang-format on

/// As of the message that is being handled: negative while the key is down; bit 0
/// is set while VK_CAPITAL is on. AltGr is the left Control and right Alt key together.
int16_t GetKeyState(int key);

/// The text that a key types while `state` (256 bytes: 0x80 for a key that is down,
/// 1 for VK_CAPITAL while it is on) holds, in UTF-8. Returns its bytes, negative for
/// a dead key, 0 for no text. Changes nothing: `flags` is 4. `scan_code` may be 0.
int ToUnicode(UINT key, UINT scan_code, const uint8_t* state, char* text, int size, UINT flags);

inline constexpr UINT MAPVK_VK_TO_VSC = 0;
inline constexpr UINT MAPVK_VK_TO_CHAR = 2;
/// The key's place, or the character that it types without Shift: always the
/// capital Latin letter for 'A' to 'Z'.
UINT MapVirtualKeyW(UINT key, UINT kind);

/// Posts what the key of a WM_KEYDOWN types, as WM_CHAR or WM_DEADCHAR: one for
/// each UTF-16 unit, before everything that waits. An accent that still waits for its
/// letter when a command comes (Enter, Ctrl+C) is a WM_CHAR before that key's message.
BOOL TranslateMessage(const MSG* message);

using HKL = std::uintptr_t;
/// Another number for another layout. `thread` is 0.
HKL GetKeyboardLayout(DWORD thread);
/// Eight digits and a NUL. The layout's name is in the registry, as on Windows.
BOOL GetKeyboardLayoutNameW(char* name);

}  // namespace platform
