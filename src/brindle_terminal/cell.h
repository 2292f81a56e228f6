// One position of the screen: 16 bytes, a plain value. What only few cells have lies in
// the row (see Row::extra), so that cells can be copied and filled without a thought.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "brindle_terminal/bit_set.h"
#include "parvex/color.h"

namespace brindle_terminal {

using parvex::Color;
using parvex::NamedColor;
using parvex::Rgb;

enum class Flags : uint16_t {
  None = 0,
  Reverse = 0x0001,
  Bold = 0x0002,
  Italic = 0x0004,
  Underline = 0x0008,
  /// On a row's last cell: the text goes on in the next row.
  WrappedLine = 0x0010,
  /// The first cell of a character that takes two; the second is the spacer.
  Wide = 0x0020,
  WideSpacer = 0x0040,
  Dim = 0x0080,
  Hidden = 0x0100,
  Strike = 0x0200,
  /// Stands in the last column where a wide character did not fit and moved to the next row.
  LeadingWideSpacer = 0x0400,
  DoubleUnderline = 0x0800,
  Undercurl = 0x1000,
  DottedUnderline = 0x2000,
  DashedUnderline = 0x4000,

  /// A cell has at most one of these.
  AnyUnderline = Underline | DoubleUnderline | Undercurl | DottedUnderline | DashedUnderline,
  /// What a pen gives to a cell. The rest says how cells hang together.
  Look = Reverse | Bold | Italic | Dim | Hidden | Strike | AnyUnderline,
};
template <>
inline constexpr bool is_bit_set<Flags> = true;

struct Cell {
  char32_t character = U' ';
  Color foreground = NamedColor::Foreground;
  Color background = NamedColor::Background;
  Flags flags = Flags::None;
  /// Where the row keeps the rest; 0 for nothing. Means nothing outside the row.
  uint16_t extra = 0;

  friend bool operator==(const Cell&, const Cell&) = default;
};
static_assert(sizeof(Cell) == 16, "a cell is written with one 16-byte store");

/// What an erased cell holds.
constexpr Cell blank(Color background) {
  return {.background = background};
}

struct Hyperlink {
  std::string id;
  std::string uri;
};

/// What only few cells have.
struct CellExtra {
  /// Characters of no width that stand on the cell's own, at most `max_zero_width`.
  std::u32string zero_width;
  Color underline_color = Color::none();
  std::shared_ptr<const Hyperlink> hyperlink;
};

inline constexpr size_t max_zero_width = 32;

}  // namespace brindle_terminal
