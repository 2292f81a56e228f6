// Operating-system commands: titles, colours, links, the clipboard and shell marks.
#include <algorithm>
#include <charconv>
#include <optional>
#include <string>

#include "parvex/control_functions.h"
#include "parvex/log.h"
#include "parvex/shell_marks.h"

namespace parvex {
namespace {

using Fields = std::span<const std::string_view>;

// What each command's function works on. It only borrows the performer and the text, so it must
// not outlive the call of `osc_dispatch` that made it.
struct Osc {
  Performer& to;
  Fields fields;  // the first one is the command's number
  std::string_view terminator;

  /// The fields from `first` on as they came.
  std::string joined_from(size_t first) const {
    // `first` must be a valid index; callers check the number of fields before.
    std::string text(fields[first]);
    for (std::string_view field : fields.subspan(first + 1)) (text += ';') += field;
    return text;
  }
};

// Accepts only a whole decimal number below `slots`. Empty text, a sign, an overflow or trailing
// characters as in "12x" give nothing.
std::optional<int> slot_of(std::string_view text, size_t slots) {
  size_t slot = 0;
  auto [end, error] = std::from_chars(text.begin(), text.end(), slot);
  if (error != std::errc() || end != text.end() || slot >= slots) return {};
  return static_cast<int>(slot);
}

/// Sets a slot's colour, or asks for it with "?".
bool set_or_ask_color(const Osc& osc, std::string_view prefix, int slot, std::string_view color) {
  if (color == "?") {
    osc.to.handler.dynamic_color_sequence(prefix, slot, osc.terminator);
    return true;
  }
  // A colour that can't be parsed leaves the slot as it was and counts as unhandled.
  auto rgb = parse_color(color);
  if (rgb) osc.to.handler.set_color(slot, *rgb);
  return rgb.has_value();
}

// A title may hold ';', which the buffer took for a separator: "2;a;b" sets the title "a;b".
bool set_title(const Osc& osc) {
  if (osc.fields.size() < 2) return false;
  osc.to.handler.set_title(osc.joined_from(1));
  return true;
}

/// Pairs of slot and colour.
bool set_palette(const Osc& osc) {
  // Complete pairs behind the command's number make the count odd: "4;1;?;2;?" has five fields. An
  // even count means a slot without a colour, and then no pair is applied.
  if (osc.fields.size() < 3 || osc.fields.size() % 2 == 0) return false;
  bool known = true;
  for (size_t i = 1; i < osc.fields.size(); i += 2) {
    auto slot = slot_of(osc.fields[i], color_count);
    // A bad pair doesn't stop the ones behind it, it only makes the result false. The && keeps an
    // empty `slot` from being read.
    known &= slot && set_or_ask_color(osc, fmt::format("4;{}", *slot), *slot, osc.fields[i + 1]);
  }
  return known;
}

/// Foreground, background and cursor: each further field is for the next of them.
template <int first>
bool set_screen_colors(const Osc& osc) {
  if (osc.fields.size() < 2) return false;
  bool known = true;
  int number = first;
  for (std::string_view color : osc.fields.subspan(1)) {
    // Nothing follows the cursor's number, 12. With "11" and three colours the first two are
    // applied before the third returns false.
    if (number > 12) return false;
    // Relies on background and cursor following Foreground directly in NamedColor: 11 gives
    // Foreground + 1.
    int slot = static_cast<int>(NamedColor::Foreground) + number - 10;
    known &= set_or_ask_color(osc, std::to_string(number), slot, color);
    ++number;
  }
  return known;
}

/// The named slots, or the whole palette.
bool reset_palette(const Osc& osc) {
  if (osc.fields.size() == 1 || (osc.fields.size() == 2 && osc.fields[1].empty())) {
    for (int slot = 0; slot < 256; ++slot) osc.to.handler.reset_color(slot);
    return true;
  }
  bool known = true;
  // Valid slots are reset even when others in the list are not valid.
  for (std::string_view field : osc.fields.subspan(1)) {
    auto slot = slot_of(field, color_count);
    if (slot) osc.to.handler.reset_color(*slot);
    known &= slot.has_value();
  }
  return known;
}

template <NamedColor color>
bool reset_screen_color(const Osc& osc) {
  osc.to.handler.reset_color(static_cast<int>(color));
  return true;
}

/// "id=NAME:..." and the address, which may hold ';'.
bool set_hyperlink(const Osc& osc) {
  if (osc.fields.size() < 3) return false;
  std::string_view options = osc.fields[1];
  std::string_view id;
  // Walks through the options between ':'; of several ids the last one counts. The last option has
  // no ':' behind it, so `std::min` keeps `remove_prefix` within the text.
  while (!options.empty()) {
    std::string_view option = options.substr(0, options.find(':'));
    if (option.starts_with("id=")) id = option.substr(3);
    options.remove_prefix(std::min(option.size() + 1, options.size()));
  }
  osc.to.handler.set_hyperlink(id, osc.joined_from(2));
  return true;
}

// The digits are not the values of CursorShape: 1 is the beam here but Underline in the enum, so a
// cast would mix them up.
bool set_cursor_shape(const Osc& osc) {
  constexpr std::string_view key = "CursorShape=";
  if (osc.fields.size() != 2 || !osc.fields[1].starts_with(key)) return false;
  std::string_view shape = osc.fields[1].substr(key.size());
  if (shape == "0")
    osc.to.handler.set_cursor_shape(CursorShape::Block);
  else if (shape == "1")
    osc.to.handler.set_cursor_shape(CursorShape::Beam);
  else if (shape == "2")
    osc.to.handler.set_cursor_shape(CursorShape::Underline);
  else
    return false;
  return true;
}

// Only the first character of the selector counts, and an empty one means 'c': "52;;?" asks for
// the clipboard. The data is passed on still encoded.
bool use_clipboard(const Osc& osc) {
  if (osc.fields.size() < 3) return false;
  char clipboard = osc.fields[1].empty() ? 'c' : osc.fields[1][0];
  if (osc.fields[2] == "?") {
    osc.to.handler.clipboard_load(clipboard, osc.terminator);
  } else {
    osc.to.handler.clipboard_store(clipboard, osc.fields[2]);
  }
  return true;
}

// One command can yield two marks, which are passed on in order. The first alone decides whether
// the command was recognised.
bool mark_line(const Osc& osc) {
  auto marks = recognise_shell_mark(osc.fields, osc.to.state.exit_code_expected);
  if (marks.first) osc.to.handler.mark_line(*marks.first);
  if (marks.second) osc.to.handler.mark_line(*marks.second);
  return marks.first.has_value();
}

// `run` returns false for a command it couldn't fully handle, possibly after applying part of it;
// `osc_dispatch` then logs it.
struct Command {
  std::string_view number;
  bool (*run)(const Osc&);
};

// Numbers are compared as text, so "02" matches nothing.
constexpr Command commands[] = {
    {"0", set_title},
    {"2", set_title},
    {"4", set_palette},
    {"8", set_hyperlink},
    {"9", mark_line},
    {"10", set_screen_colors<10>},
    {"11", set_screen_colors<11>},
    {"12", set_screen_colors<12>},
    {"50", set_cursor_shape},
    {"52", use_clipboard},
    {"104", reset_palette},
    {"110", reset_screen_color<NamedColor::Foreground>},
    {"111", reset_screen_color<NamedColor::Background>},
    {"112", reset_screen_color<NamedColor::Cursor>},
    {"133", mark_line},
    {"633", mark_line},
    {"697", mark_line},
    {"777", mark_line},
    {"1337", mark_line},
};

}  // namespace

// `fields` must not be empty, as the first one is read unchecked; `OscBuffer::finish` returns none
// for a command that was too long.
void Performer::osc_dispatch(Fields fields, bool bell_terminated) {
  // Answers end the way the question did, with BEL or with ESC \.
  Osc osc{*this, fields, bell_terminated ? "\x07" : "\x1b\\"};
  auto command = std::ranges::find(commands, fields[0], &Command::number);
  if (command != std::end(commands) && command->run(osc)) return;
  // Checked first so that the text isn't built when nobody will see it.
  if (!base::log_enabled(base::LogLevel::Debug)) return;
  std::string text;
  for (std::string_view field : fields) text += fmt::format("{:?},", field);
  log.debug("[unhandled osc_dispatch]: [{}]", text);
}

}  // namespace parvex
