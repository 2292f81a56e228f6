// What programs in a terminal are sent for a key: xterm's sequences, and those of the
// keyboard protocol that programs switch on by CSI > flags u.
//
//   std::string bytes = key_bytes(press.keystroke, KeyEvent::Press, last_platform_key(), modes);
//
// Plain text gives no bytes: it arrives as typed text, which knows of layouts, dead keys
// and input methods. Only a program that wants every key as a sequence gets letters here;
// whoever sends them must then keep the key from being typed too. Even there a dead key and
// its letter are text.
#pragma once
#include <cstdint>
#include <string>

#include "brindle_terminal/term.h"
#include "vantor/platform/keyboard.h"

namespace corvel {

enum class KeyEvent : uint8_t { Press = 1, Repeat = 2, Release = 3 };

/// What a program has switched on.
struct KeyModes {
  bool application_cursor = false;
  /// The flags of the keyboard protocol.
  bool disambiguate = false;
  bool report_events = false;
  bool report_alternates = false;
  bool report_all_keys = false;
  bool report_text = false;

  bool caps_lock = false;

  /// The rest only says more about the keys that these send.
  bool has_protocol() const { return disambiguate || report_events || report_all_keys; }
  friend bool operator==(const KeyModes&, const KeyModes&) = default;
};
KeyModes key_modes(const brindle_terminal::Term& term);

/// Empty for a key that no program is told of, or that types text.
std::string key_bytes(const vantor::Keystroke& keystroke, KeyEvent event,
                      const vantor::PlatformKey& key, const KeyModes& modes);

}  // namespace corvel
