#include "vantor/desktop/keyboard_input.h"

#include <array>
#include <cstring>
#include <vector>

#include "base/control_chars.h"
#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/desktop/keyboard.h"
#include "platform/os/registry.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

namespace {

struct NamedKey {
  int code;
  const char* name;
};
constexpr NamedKey named_keys[] = {
    {VK_BACK, "backspace"},
    {VK_TAB, "tab"},
    {VK_RETURN, "enter"},
    {VK_ESCAPE, "escape"},
    {VK_SPACE, "space"},
    {VK_PRIOR, "pageup"},
    {VK_NEXT, "pagedown"},
    {VK_END, "end"},
    {VK_HOME, "home"},
    {VK_INSERT, "insert"},
    {VK_DELETE, "delete"},
    {VK_APPS, "menu"},
    {VK_BROWSER_BACK, "back"},
    {VK_BROWSER_FORWARD, "forward"},
    {VK_LEFT, "left"},
    {VK_RIGHT, "right"},
    {VK_UP, "up"},
    {VK_DOWN, "down"},
};

std::optional<std::string> fixed_name(UINT key) {
  if (key >= VK_F1 && key <= VK_F24) return "f" + std::to_string(key - VK_F1 + 1);
  for (const NamedKey& named : named_keys) {
    if (static_cast<UINT>(named.code) == key) return named.name;
  }
  return std::nullopt;
}

bool is_down(int key) {
  return GetKeyState(key) < 0;
}

/// AltGr comes as the right Alt and the left Control key.
bool alt_gr_is_down() {
  return is_down(VK_RMENU) && is_down(VK_LCONTROL);
}

/// Shift gives these another name: "!" for the 1.
bool is_named_with_shift(UINT key) {
  return (key >= '0' && key <= '9') || (key >= 0xBA && key <= 0xC1) ||
         (key >= 0xDB && key <= 0xDF) || key == VK_OEM_102;
}

bool is_printable(std::string_view text) {
  char32_t first = base::decode_char(text).code;
  return !text.empty() && !base::is_control(first);
}

/// What a key types, and whether that waits for the next key.
struct TypedByKey {
  std::optional<std::string> text;
  bool is_dead = false;
};

TypedByKey typed_by_key(UINT key, UINT scan_code, bool control, bool shift, bool alt,
                        bool caps_lock) {
  std::array<uint8_t, 256> state{};
  if (control) state[VK_CONTROL] = 0x80;
  if (shift) state[VK_SHIFT] = 0x80;
  if (alt) state[VK_MENU] = 0x80;
  if (caps_lock) state[VK_CAPITAL] = 1;
  char text[32];
  int size = ToUnicode(key, scan_code, state.data(), text, sizeof text, 4);
  std::string typed(text, static_cast<size_t>(std::abs(size)));
  if (!is_printable(typed)) return {};
  return {typed, size < 0};
}

}  // namespace

Modifiers current_modifiers() {
  bool alt_gr = alt_gr_is_down();
  return {.control = !alt_gr && is_down(VK_CONTROL),
          .alt = !alt_gr && is_down(VK_MENU),
          .shift = is_down(VK_SHIFT),
          .platform = is_down(VK_LWIN) || is_down(VK_RWIN)};
}

bool caps_lock_is_on() {
  return GetKeyState(VK_CAPITAL) & 1;
}

std::optional<std::string> char_for_key(UINT key, UINT scan_code, bool control, bool shift,
                                        bool alt, bool caps_lock) {
  return typed_by_key(key, scan_code, control, shift, alt, caps_lock).text;
}

PlatformKey platform_key(UINT key, UINT scan_code, const Modifiers& modifiers) {
  const bool alt_gr = alt_gr_is_down();
  const std::optional<std::string> character = char_for_key(key, scan_code, false, false, false);
  return {.kind = PlatformKey::Kind::VirtualKey,
          .code = key,
          .modifiers = modifiers,
          .character = character ? base::decode_char(*character).code : 0,
          .is_dead = typed_by_key(key, scan_code, alt_gr, modifiers.shift, alt_gr, false).is_dead};
}

std::optional<std::string> key_char_for_virtual_key(UINT key) {
  UINT character = MapVirtualKeyW(key, MAPVK_VK_TO_CHAR);
  if (character == 0) return std::nullopt;
  if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
  std::string text;
  base::append_char(text, character);
  return text;
}

std::optional<Keystroke> keystroke_for_key(UINT key, UINT scan_code, const Modifiers& modifiers) {
  if (std::optional<std::string> name = fixed_name(key))
    return Keystroke{modifiers, *std::move(name), std::nullopt};
  bool alt_gr = alt_gr_is_down();
  Keystroke keystroke{modifiers, "",
                      char_for_key(key, scan_code, modifiers.control || alt_gr, modifiers.shift,
                                   modifiers.alt || alt_gr, caps_lock_is_on())};
  std::optional<std::string> name;
  if (modifiers.shift && is_named_with_shift(key))
    name = char_for_key(key, scan_code, false, true, false);
  if (!name) name = key_char_for_virtual_key(key);
  if (!name) name = keystroke.key_char;  // it types with AltGr only
  if (!name) return std::nullopt;
  keystroke.key = *std::move(name);
  return keystroke;
}

base::Result<KeyboardLayout> active_keyboard_layout() {
  char id[9] = "";
  if (!GetKeyboardLayoutNameW(id)) return std::unexpected(last_system_error());
  HKEY key = nullptr;
  std::string path = std::string("System\\CurrentControlSet\\Control\\Keyboard Layouts\\") + id;
  if (DWORD error = RegOpenKeyExW(HKEY_LOCAL_MACHINE, path.c_str(), 0, KEY_READ, &key))
    return std::unexpected(windows_error(error));
  DWORD type = 0, size = 0;
  DWORD error = RegQueryValueExW(key, "Layout Text", nullptr, &type, nullptr, &size);
  std::vector<uint8_t> bytes(size);
  if (!error) error = RegQueryValueExW(key, "Layout Text", nullptr, &type, bytes.data(), &size);
  RegCloseKey(key);
  if (!error && type != REG_SZ && type != REG_EXPAND_SZ) error = ERROR_INVALID_DATA;
  if (error) return std::unexpected(windows_error(error));
  std::u16string name(size / 2, u'\0');
  std::memcpy(name.data(), bytes.data(), name.size() * 2);
  name.resize(std::min(name.find(u'\0'), name.size()));
  return KeyboardLayout{id, base::from_utf16(name)};
}

}  // namespace vantor
