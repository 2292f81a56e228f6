// What can be chosen for dictation, for whoever shows it or leads the focus there.
#pragma once
#include <cstdint>

namespace corvel {

/// Whose key the speech service gets.
enum class KeySource : uint8_t { Tessaly, Own };

/// The buttons of the settings page, in their order there.
enum class Speech : uint8_t {
  Off,
  On,
  // The shortcut that begins and ends a phrase: Ctrl+Space, or the same with Shift.
  Standard,
  Shifted,
  // The language.
  Russian,
  Auto,
  English,
  // The microphone: the system's choice, the next one of the list, and that list made anew.
  System,
  Next,
  Refresh,
  // The key's source.
  Tessaly,
  Own,
  /// The field for the user's own key, and what can be done with it.
  Key,
  Store,
  Temporary,
  Forget,
};

/// Whether the button is only there while the user's own key is used.
constexpr bool is_for_own_key(Speech choice) {
  return choice >= Speech::Key;
}

}  // namespace corvel
