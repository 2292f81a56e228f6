/*
 * Reads keystrokes from texts such as "ctrl-shift-a", judges whether one is a typing key, and
 * writes them for logs. Parsing splits the text at each "-", turns modifier words into flags and
 * looks for the key among the other pieces.
 */
#include "vantor/values/keystroke.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "base/ascii.h"
#include "vantor/values/debug_text.h"

namespace vantor {
namespace {

// Several words may set one flag: "cmd", "super" and "win" all set platform, and "secondary" sets
// control just as "ctrl" does.
constexpr ModifierName modifier_words[] = {
    {"ctrl", &Modifiers::control},      {"alt", &Modifiers::alt},
    {"shift", &Modifiers::shift},       {"fn", &Modifiers::function},
    {"secondary", &Modifiers::control}, {"cmd", &Modifiers::platform},
    {"super", &Modifiers::platform},    {"win", &Modifiers::platform},
};

/// The pieces between the "-"; the empty text has one.
std::vector<std::string_view> split(std::string_view text) {
  std::vector<std::string_view> pieces;
  // A dash at the end leaves an empty last piece: "ctrl--" gives "ctrl", "" and "". The pieces
  // point into the caller's text, which must outlive them.
  for (size_t end; (end = text.find('-')) != text.npos; text.remove_prefix(end + 1))
    pieces.push_back(text.substr(0, end));
  pieces.push_back(text);
  return pieces;
}

}  // namespace

std::expected<Keystroke, InvalidKeystrokeError> Keystroke::parse(std::string_view text) {
  Keystroke keystroke;
  std::optional<std::string> key;
  std::vector<std::string_view> pieces = split(text);

  for (size_t i = 0; i < pieces.size(); ++i) {
    std::string lower = base::to_ascii_lower(pieces[i]);
    auto word = std::ranges::find(modifier_words, lower, &ModifierName::name);
    if (word != std::end(modifier_words)) {
      keystroke.modifiers.*word->flag = true;
      continue;
    }
    if (i + 1 == pieces.size()) {
      // A single capital letter means shift and the small letter: "A" gives key "a" with shift.
      // Longer names are only lowered.
      bool capital = pieces[i].size() == 1 && lower != pieces[i];
      if (capital) keystroke.modifiers.shift = true;
      key = std::move(lower);
    } else if (std::string_view next = pieces[i + 1]; next.empty() && text.ends_with('-')) {
      // The dash is also the separator, so as a key it shows up as empty pieces: in "ctrl--" the
      // piece after "ctrl" is empty and so is the next.
      key = "-";
      break;
    } else if (next.size() >= 2 && next.starts_with('>')) {
      // In "a->b" the key is "a" and the text it types is "b". The extra step skips ">b", which
      // would otherwise be read as a key itself.
      key = pieces[i];
      keystroke.key_char = next.substr(1);
      ++i;
    } else {
      // Only modifiers may stand before the key, so "foo-a" fails here.
      return std::unexpected(InvalidKeystrokeError{std::string(text)});
    }
  }

  // A modifier pressed alone is a key too. The split gives at least one piece,
  // so that without a key there is a modifier.
  if (!key) {
    // The first flag set, in the order of modifier_names, becomes the key and is cleared, so that
    // it doesn't modify itself; others stay set. That table must cover every flag the words can
    // set, or there is nothing to dereference.
    auto alone = std::ranges::find_if(
        modifier_names, [&](const ModifierName& name) { return keystroke.modifiers.*name.flag; });
    keystroke.modifiers.*alone->flag = false;
    key = alone->name;
  }
  keystroke.key = std::move(*key);
  return keystroke;
}

bool Keystroke::is_typing_key() const {
  static constexpr std::string_view others[] = {
      "up",       "down",   "left",   "right",  "home",      "end",  "pageup",
      "pagedown", "insert", "delete", "escape", "backspace", "back", "forward"};
  int function_key = 0;
  // Where no digits follow the "f", from_chars leaves the number at 0, which is out of range
  // below.
  if (key.starts_with('f')) std::from_chars(key.data() + 1, key.data() + key.size(), function_key);
  // Building the name again rules out near misses: "f1x" and "f01" both read as 1, but neither
  // equals "f1".
  bool is_function_key =
      function_key >= 1 && function_key <= 35 && key == "f" + std::to_string(function_key);
  // Shift is not among the modifiers tested, so holding it alone doesn't change the answer.
  return !key_char && !is_function_key && std::ranges::find(others, key) == std::end(others) &&
         !modifiers.control && !modifiers.alt && !modifiers.platform && !modifiers.function;
}

std::string debug_text(const Keystroke& keystroke) {
  // Flags that are off are written too. This record is finished first, since it becomes the value
  // of a field in the outer one.
  auto flags = DebugText("Modifiers");
  flags.field("control", debug_text(keystroke.modifiers.control))
      .field("alt", debug_text(keystroke.modifiers.alt))
      .field("shift", debug_text(keystroke.modifiers.shift))
      .field("platform", debug_text(keystroke.modifiers.platform))
      .field("function", debug_text(keystroke.modifiers.function));
  return DebugText("Keystroke")
      .field("modifiers", flags.finish())
      .field("key", debug_text(std::string_view(keystroke.key)))
      .field("key_char", keystroke.key_char
                             ? "Some(" + debug_text(std::string_view(*keystroke.key_char)) + ")"
                             : "None")
      .finish();
}

}  // namespace vantor
