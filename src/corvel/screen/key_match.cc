/*
 * Decides whether a key press is one of the client's shortcuts, and keeps a held paste key from
 * pasting twice. A table gives each key its codes by platform and its texts by layout, and is_key
 * picks one of the two, depending on whether there is a record. The shortcut functions add the
 * modifiers to that. PasteLatch also remembers the record of the key that pasted, from the press
 * until release or clear.
 */
#include "corvel/screen/key_match.h"

#include <algorithm>
#include <array>
#include <utility>

namespace corvel {
namespace {

using vantor::Keystroke;
using vantor::Modifiers;
using vantor::PlatformKey;
using Kind = vantor::PlatformKey::Kind;

// Stands where a key has no code in the table, so that records of that platform don't match it.
constexpr uint32_t no_code = 0xFFFF;

// The value of a record's kind is the index into `codes`, so the order here must be that of the
// enumerators. Kind::None must not be used as an index.
struct Key {
  /// By kind of record: macOS, Windows, X11.
  std::array<uint32_t, 3> codes;
  /// What it types in a Latin layout and in the Russian one.
  std::array<std::string_view, 4> texts;
};
constexpr Key comma{{no_code, 188, no_code}, {",", ",", "б", "Б"}};
constexpr Key key_c{{8, 67, 54}, {"c", "C", "с", "С"}};
constexpr Key key_n{{45, 78, 57}, {"n", "N", "т", "Т"}};
constexpr Key key_o{{31, 79, 32}, {"o", "O", "щ", "Щ"}};
constexpr Key key_s{{1, 83, 39}, {"s", "S", "ы", "Ы"}};
// Space has no letters for the layouts. Both of its names are listed, and repeated to fill the
// array.
constexpr Key key_space{{49, 32, 65}, {" ", "space", " ", "space"}};
constexpr Key key_v{{9, 86, 55}, {"v", "V", "м", "М"}};

constexpr Modifiers control{.control = true};
constexpr Modifiers control_shift{.control = true, .shift = true};
constexpr Modifiers alt{.alt = true};

// The code wins over the text: with the Windows code 67 a Cyrillic "с" is the C key, while an "o"
// typed by the key with code 80 isn't O, which is 79.
bool is_key(const Key& wanted, std::string_view text, const PlatformKey& key) {
  if (key.kind == Kind::None) return std::ranges::find(wanted.texts, text) != wanted.texts.end();
  return wanted.codes[static_cast<std::size_t>(key.kind)] == key.code;
}

// Modifiers are left out, so that V stays the same key after Control has been let go.
bool is_same_key(const PlatformKey& a, const PlatformKey& b) {
  return a.kind == b.kind && a.code == b.code;
}

bool is_ctrl_shift(const Key& wanted, const Keystroke& keystroke, const PlatformKey& key) {
  if (!is_key(wanted, keystroke.key, key)) return false;
  if (key.kind == Kind::None) return keystroke.modifiers == control_shift;
  // The record must have exactly Control and Shift. An extra Alt fails here, whatever the
  // keystroke says.
  if (key.modifiers != control_shift) return false;
  // Elsewhere than on Windows a shifted letter may have lost its Shift.
  return keystroke.modifiers == control_shift ||
         (key.kind != Kind::VirtualKey && keystroke.modifiers == control);
}

}  // namespace

bool is_comma_key(const Keystroke& keystroke, const PlatformKey& key) {
  return keystroke.modifiers == control && is_key(comma, keystroke.key, key) &&
         (key.kind == Kind::None || key.modifiers == control);
}

bool is_ctrl_shift_c(const Keystroke& keystroke, const PlatformKey& key) {
  return is_ctrl_shift(key_c, keystroke, key);
}
bool is_ctrl_shift_o(const Keystroke& keystroke, const PlatformKey& key) {
  return is_ctrl_shift(key_o, keystroke, key);
}
bool is_ctrl_shift_s(const Keystroke& keystroke, const PlatformKey& key) {
  return is_ctrl_shift(key_s, keystroke, key);
}
bool is_ctrl_shift_n(const Keystroke& keystroke, const PlatformKey& key) {
  return is_ctrl_shift(key_n, keystroke, key);
}

bool is_ctrl_space(const Keystroke& keystroke, bool with_shift, const PlatformKey& key) {
  Modifiers held = keystroke.modifiers;
  // A keystroke may lack a Shift that the record still has, so the two are joined. The comparison
  // below is exact: Ctrl+Alt+Space matches neither form.
  held.shift |= key.kind != Kind::None && key.modifiers.shift;
  return is_key_space(keystroke.key, key) && held == (with_shift ? control_shift : control);
}

bool is_key_c(std::string_view text, const PlatformKey& key) {
  return is_key(key_c, text, key);
}
bool is_key_space(std::string_view text, const PlatformKey& key) {
  return is_key(key_space, text, key);
}
bool is_key_n(std::string_view text, const PlatformKey& key) {
  return is_key(key_n, text, key);
}
bool is_key_o(std::string_view text, const PlatformKey& key) {
  return is_key(key_o, text, key);
}
bool is_key_s(std::string_view text, const PlatformKey& key) {
  return is_key(key_s, text, key);
}

// ---- Pasting ----

PasteMatch PasteLatch::hold(const PlatformKey& key, bool is_repeat, PasteMatch match) {
  // The old key has to be compared before it is overwritten. An empty record never counts as held,
  // so then `is_repeat` alone tells a repeat from a new press.
  bool was_held = key.kind != Kind::None && is_same_key(held_, key);
  held_ = key;
  return was_held || is_repeat ? PasteMatch::Held : match;
}

// With a record, Alt+V counts on Windows only. Elsewhere, and for all other keys, match_ctrl_v
// decides.
PasteMatch PasteLatch::match_paste(const vantor::KeyPress& press, const PlatformKey& key) {
  bool is_alt_v =
      press.keystroke.modifiers == alt && is_key(key_v, press.keystroke.key, key) &&
      (key.kind == Kind::None || (key.kind == Kind::VirtualKey && key.modifiers == alt));
  return is_alt_v ? hold(key, press.is_held, PasteMatch::PasteAlternate) : match_ctrl_v(press, key);
}

PasteMatch PasteLatch::match_ctrl_v(const vantor::KeyPress& press, const PlatformKey& key) {
  bool is_recorded = key.kind != Kind::None;
  // This comes before any look at the modifiers: if Control goes up first, the V that still
  // repeats is held, not typed.
  if (is_recorded && is_same_key(held_, key)) return PasteMatch::Held;
  if (!is_key(key_v, press.keystroke.key, key)) return PasteMatch::NoMatch;

  Modifiers pressed = press.keystroke.modifiers;
  if (is_recorded) {
    // Elsewhere than on Windows a shifted letter may have lost its Shift.
    if (key.kind != Kind::VirtualKey && key.modifiers.shift) pressed.shift = true;
    if (pressed != key.modifiers) return PasteMatch::NoMatch;
  }
  // Shift is dropped only after keystroke and record have been compared, so Ctrl+V and
  // Ctrl+Shift+V both paste.
  pressed.shift = false;
  const Modifiers chord = key.kind == Kind::MacKeyCode ? Modifiers{.platform = true} : control;
  if (pressed != chord) return PasteMatch::NoMatch;
  // On macOS an empty record is stored, so nothing is latched there and repeats are known by
  // `is_held` alone.
  return hold(key.kind == Kind::MacKeyCode ? PlatformKey() : key, press.is_held, PasteMatch::Paste);
}

bool PasteLatch::release(std::string_view text, const PlatformKey& key) {
  bool is_released = key.kind == Kind::None ? is_key(key_v, text, key) : is_same_key(held_, key);
  if (!is_released) return false;
  // Empties the latch and tells whether it held a key, so a second release gives false. Releases
  // of other keys have returned above and leave it as it was.
  return std::exchange(held_, {}).kind != Kind::None;
}

}  // namespace corvel
