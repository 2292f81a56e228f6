// What the messages of keys do to a window.
#include "base/control_chars.h"
#include "base/log.h"
#include "base/utf8.h"
#include "platform/desktop/input_method.h"
#include "platform/desktop/keyboard.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;

namespace {

bool is_modifier(int key) {
  switch (key) {
    case VK_SHIFT:
    case VK_CONTROL:
    case VK_MENU:
    case VK_LWIN:
    case VK_RWIN:
    case VK_LMENU:
    case VK_RMENU: return true;
  }
  return false;
}

UINT scan_code_of(const WindowMessage& message) {
  return HIWORD(static_cast<WPARAM>(message.lparam)) & 0xFF;
}

bool is_repeat(const WindowMessage& message) {
  return message.lparam & (1 << 30);
}

/// Has the system make characters of the key: they follow as messages.
void translate(HWND hwnd, const WindowMessage& message) {
  MSG key{hwnd, message.id, message.wparam, message.lparam, 0, {}};
  TranslateMessage(&key);
}

/// When the message that is being handled came up.
Instant message_instant(const PlatformDispatcher& clock) {
  const DWORD age = GetTickCount() - static_cast<DWORD>(GetMessageTime());
  return clock.now() - std::chrono::milliseconds(age);
}

std::string text_of(char32_t character) {
  std::string text;
  base::append_char(text, character);
  return text;
}

}  // namespace

/// The change to tell the framework; none when it has been told already.
std::optional<ModifierChange> WindowInner::modifier_change(int key, const Modifiers& now) {
  bool caps_lock = caps_lock_is_on();
  bool is_news = key == VK_CAPITAL ? std::exchange(told_caps_lock_, caps_lock) != caps_lock
                                   : std::exchange(told_modifiers_, now) != now;
  return is_news ? std::optional(ModifierChange{now, caps_lock}) : std::nullopt;
}

Answer WindowInner::key_down(const WindowMessage& message) {
  auto key = static_cast<int>(message.wparam);
  if (key == VK_PROCESSKEY) key = static_cast<int>(ImmGetVirtualKey(hwnd));
  Modifiers modifiers = current_modifiers();
  PlatformKeyScope record(platform_key(static_cast<UINT>(key), scan_code_of(message), modifiers));
  if (is_modifier(key) || key == VK_CAPITAL) {
    std::optional<ModifierChange> change = modifier_change(key, modifiers);
    return change && send_input(*change) ? handled : propagated;
  }
  if (!is_repeat(message)) has_pressed_key_ = true;
  if (!has_pressed_key_) return handled;
  if (key == VK_PACKET) {
    translate(hwnd, message);
    return propagated;
  }
  std::optional<Keystroke> keystroke =
      keystroke_for_key(static_cast<UINT>(key), scan_code_of(message), modifiers);
  if (!keystroke) return propagated;

  // While text is being composed, every key belongs to it that can type.
  bool is_composing = false;
  if (!modifiers.control && !modifiers.alt) {
    with_input_handler(
        [&](TextInputHandler& input) { is_composing = input.composition().has_value(); });
  }
  if (is_composing) {
    translate(hwnd, message);
    return handled;
  }
  if (send_input(KeyPress{*std::move(keystroke), is_repeat(message),
                          message_instant(*platform->dispatcher)}))
    return handled;
  translate(hwnd, message);
  return propagated;
}

Answer WindowInner::key_up(const WindowMessage& message) {
  auto key = static_cast<int>(message.wparam);
  Modifiers modifiers = current_modifiers();
  PlatformKeyScope record(platform_key(static_cast<UINT>(key), scan_code_of(message), modifiers));
  if (is_modifier(key) || key == VK_CAPITAL) {
    std::optional<ModifierChange> change = modifier_change(key, modifiers);
    return change && send_input(*change) ? handled : propagated;
  }
  std::optional<Keystroke> keystroke =
      keystroke_for_key(static_cast<UINT>(key), scan_code_of(message), modifiers);
  return keystroke && send_input(KeyRelease{*std::move(keystroke)}) ? handled : propagated;
}

Answer WindowInner::system_key_down(const WindowMessage& message) {
  constexpr LPARAM with_alt = 1 << 29;
  Modifiers modifiers = current_modifiers();
  bool opens_menu = caption && (message.lparam & with_alt) && message.wparam == WPARAM{VK_SPACE} &&
                    !modifiers.control && !modifiers.shift;
  if (opens_menu) {
    suppress_key_menu_ = false;
    if (!is_repeat(message)) log_failure(PostMessageW(hwnd, WM_SYSCOMMAND, SC_KEYMENU, VK_SPACE));
    return handled;
  }
  if (key_down(message) != handled) return std::nullopt;
  suppress_key_menu_ = true;
  return handled;
}

Answer WindowInner::system_key_up(const WindowMessage& message) {
  return key_up(message) == handled ? Answer(handled) : std::nullopt;
}

Answer WindowInner::character(const WindowMessage& message) {
  auto unit = static_cast<char16_t>(message.wparam);
  char16_t high = std::exchange(high_surrogate_, u'\0');
  char32_t character = unit;
  if (unit >= 0xD800 && unit <= 0xDBFF) {
    high_surrogate_ = unit;
    return std::nullopt;
  }
  if (unit >= 0xDC00 && unit <= 0xDFFF) {
    if (!high) {
      base::log(base::LogLevel::Error, "vantor::platform::windows::events",
                "Received low surrogate without a preceding high surrogate: {:x}", uint32_t{unit});
      return std::nullopt;
    }
    character = 0x10000 + ((char32_t{high} - 0xD800) << 10) + (unit - 0xDC00u);
  }
  if (base::is_control(character)) return std::nullopt;
  with_input_handler(
      [&](TextInputHandler& input) { input.insert_text(std::nullopt, text_of(character)); });
  return handled;
}

Answer WindowInner::dead_character(const WindowMessage& message) {
  auto character = static_cast<char32_t>(message.wparam);
  bool is_surrogate = character >= 0xD800 && character <= 0xDFFF;
  if (character && !is_surrogate) {
    with_input_handler([&](TextInputHandler& input) {
      input.set_composition(std::nullopt, text_of(character), std::nullopt);
    });
  }
  return std::nullopt;
}

Answer WindowInner::keyboard_layout_changed(const WindowMessage&) {
  log_failure(
      PostMessageW(platform->message_window, keyboard_layout_message, platform->validation, 0));
  return handled;
}

}  // namespace vantor
