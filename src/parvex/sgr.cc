/*
 * Turns the numbers of a sequence into attributes and hands them to the handler one by one, in
 * their order. The loop at the end walks by position: a number that stands alone and is in the
 * table moves it one step, and everything else goes to select_other, which returns where to go on.
 * What is unknown or malformed is skipped, and reading continues behind it.
 */
#include "parvex/sgr.h"

#include <array>
#include <optional>
#include <span>

#include "parvex/log.h"

namespace parvex {
namespace {

/// The attributes that need one number only, by that number.
constexpr auto simple_attributes = [] {
  // The highest number is 107, the last bright background. Gaps stay empty, and so 38, 48 and 58
  // end up in select_other.
  std::array<std::optional<Attribute>, 108> table{};
  auto colors = [&](size_t first, Attribute::Kind kind, NamedColor color) {
    for (size_t i = 0; i < 8; ++i) {
      // Counts on the eight colours following each other in NamedColor: 31 becomes the one after
      // Black.
      auto name = static_cast<NamedColor>(static_cast<size_t>(color) + i);
      table[first + i] = {kind, name};
    }
  };
  table[0] = {Attribute::Reset};
  table[1] = {Attribute::Bold};
  table[2] = {Attribute::Dim};
  table[3] = {Attribute::Italic};
  table[4] = {Attribute::Underline};
  table[5] = {Attribute::BlinkSlow};
  table[6] = {Attribute::BlinkFast};
  table[7] = {Attribute::Reverse};
  table[8] = {Attribute::Hidden};
  table[9] = {Attribute::Strike};
  table[21] = {Attribute::CancelBold};
  table[22] = {Attribute::CancelBoldDim};
  table[23] = {Attribute::CancelItalic};
  table[24] = {Attribute::CancelUnderline};
  table[25] = {Attribute::CancelBlink};
  table[27] = {Attribute::CancelReverse};
  table[28] = {Attribute::CancelHidden};
  table[29] = {Attribute::CancelStrike};
  colors(30, Attribute::Foreground, NamedColor::Black);
  table[39] = {Attribute::Foreground, NamedColor::Foreground};
  colors(40, Attribute::Background, NamedColor::Black);
  table[49] = {Attribute::Background, NamedColor::Background};
  table[59] = {Attribute::UnderlineColor, Color::none()};
  colors(90, Attribute::Foreground, NamedColor::BrightBlack);
  colors(100, Attribute::Background, NamedColor::BrightBlack);
  return table;
}();

// For the number joined to a 4: "4:0" takes the underline away, and a style that isn't known still
// gives a plain one.
Attribute::Kind underline_style(uint16_t style) {
  switch (style) {
    case 0: return Attribute::CancelUnderline;
    case 2: return Attribute::DoubleUnderline;
    case 3: return Attribute::Undercurl;
    case 4: return Attribute::DottedUnderline;
    case 5: return Attribute::DashedUnderline;
    default: return Attribute::Underline;
  }
}

std::optional<Attribute::Kind> extended_color_target(uint16_t code) {
  switch (code) {
    case 38: return Attribute::Foreground;
    case 48: return Attribute::Background;
    case 58: return Attribute::UnderlineColor;
    default: return {};
  }
}

/// Takes "5, index" or "2, red, green, blue" from the start of the values. None, and nothing
/// is taken but what was looked at, where they are anything else.
std::optional<Color> take_color(std::span<const uint16_t>& values) {
  auto take = [&](size_t count) {
    // Shorter than `count` where the values run out, so callers look at the size before they
    // index.
    auto taken = values.first(std::min(count, values.size()));
    values = values.subspan(taken.size());
    return taken;
  };
  auto fits = [](uint16_t value) { return value < 256; };
  auto kind = take(1);
  if (kind.empty()) return {};
  if (kind[0] == 5) {
    auto index = take(1);
    if (index.empty() || !fits(index[0])) return {};
    return Color::indexed(static_cast<uint8_t>(index[0]));
  }
  if (kind[0] != 2) return {};
  auto parts = take(3);
  // Or-ed together, the parts stay below 256 only if each of them does: 10 | 20 | 300 is 318.
  if (parts.size() < 3 || !fits(parts[0] | parts[1] | parts[2])) return {};
  return Rgb{static_cast<uint8_t>(parts[0]), static_cast<uint8_t>(parts[1]),
             static_cast<uint8_t>(parts[2])};
}

/// "38:5:1" and "38:2:10:20:30"; the standard's own form has a colour space before the red.
std::optional<Color> color_of_group(Params::Group group) {
  // In "38:2:0:10:20:30" the red is at 3, and the 0 before it is dropped. With five values there
  // is no room for a colour space, and take_color reads them as they are. The caller has checked
  // that there is a second value.
  if (group[1] == 2 && group.size() >= 6) {
    std::array<uint16_t, 4> values{2, group[3], group[4], group[5]};
    std::span<const uint16_t> rest = values;
    return take_color(rest);
  }
  group = group.subspan(1);
  return take_color(group);
}

/// Colours beyond the named ones, and kinds of underlines. Returns where the next attribute is.
size_t select_other(const Params& params, size_t at, Handler& handler) {
  Params::Group group = params.group_at(at);
  at += group.size();
  if (auto target = extended_color_target(group[0])) {
    std::optional<Color> color;
    // A group brings its colour along and never reaches into the next one. A 38 on its own finds
    // it in the values that follow, as in "38;5;1".
    if (group.size() > 1) {
      color = color_of_group(group);
    } else {
      auto rest = params.values_from(at);
      color = take_color(rest);
      // take_color shortens `rest` even where it finds no colour. After "38;5;300;1" only the 1 is
      // left, so `at` is 3 and the 1 still makes the text bold.
      at = params.size() - rest.size();
    }
    if (color) handler.terminal_attribute({*target, *color});
  } else if (group[0] == 4) {
    // There is a second value here, since a 4 on its own is found in the table.
    handler.terminal_attribute({underline_style(group[1])});
  } else {
    log.debug("Ignoring unknown attribute {}", group[0]);
  }
  return at;
}

}  // namespace

void select_graphic_rendition(const Params& params, Handler& handler) {
  for (size_t at = 0; at < params.size();) {
    uint16_t code = params.value_at(at);
    // A number that is joined to the next one isn't simple, even if the table has it: "4:3" is an
    // undercurl, and not an underline and then italics.
    if (code < simple_attributes.size() && simple_attributes[code] && !params.joins_next(at)) {
      handler.terminal_attribute(*simple_attributes[code]);
      ++at;
    } else {
      at = select_other(params, at, handler);
    }
  }
}

}  // namespace parvex
