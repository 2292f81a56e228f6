// One press of a key: its name, the text it types and the modifiers held.
//
//   Keystroke::parse("ctrl-shift-p")    the words are joined by "-"
#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

struct Modifiers {
  bool control = false;
  bool alt = false;
  bool shift = false;
  /// The system's own key: the Windows key.
  bool platform = false;
  bool function = false;

  /// How many are pressed.
  constexpr int count() const { return control + alt + shift + platform + function; }
  constexpr bool any() const { return count() > 0; }
  friend constexpr bool operator==(const Modifiers&, const Modifiers&) = default;
};

struct InvalidKeystrokeError {
  /// The whole text that was given to the parser.
  std::string keystroke;
  friend bool operator==(const InvalidKeystrokeError&, const InvalidKeystrokeError&) = default;
};

struct Keystroke {
  Modifiers modifiers;
  /// A character ("=") or a name ("enter"), in lower case; a modifier pressed
  /// alone is "shift", "control", "alt", "platform" or "function".
  std::string key;
  /// The text that the press types.
  std::optional<std::string> key_char;

  /// Modifier words ("ctrl", "alt", "shift", "fn", "secondary", "cmd", "super",
  /// "win") and then a key; "a->b" is the key a that types b.
  static std::expected<Keystroke, InvalidKeystrokeError> parse(std::string_view text);

  /// A key that a text field may take as typing, though it types no character by
  /// itself: "enter", "tab", "a", but no "f5" and nothing with Control.
  bool is_typing_key() const;

  friend bool operator==(const Keystroke&, const Keystroke&) = default;
};

std::string debug_text(const Keystroke& keystroke);

/// The names of single modifiers, in the order in which they name a keystroke of their own.
struct ModifierName {
  std::string_view name;
  bool Modifiers::* flag;
};
inline constexpr ModifierName modifier_names[] = {
    {"shift", &Modifiers::shift},       {"control", &Modifiers::control},
    {"alt", &Modifiers::alt},           {"platform", &Modifiers::platform},
    {"function", &Modifiers::function},
};

}  // namespace vantor
