// Where the next character goes and how it will look.
#pragma once
#include <array>
#include <compare>
#include <cstdint>
#include <memory>

#include "brindle_terminal/cell.h"
#include "parvex/handler.h"

namespace brindle_terminal {

using parvex::Charset;

/// Line 0 is the top of the screen; lines of the history are negative.
struct Point {
  int line = 0;
  int column = 0;

  friend auto operator<=>(const Point&, const Point&) = default;
};

/// The look of the characters to come.
struct Pen {
  /// Colours and flags; its character is a space.
  Cell cell;
  Color underline_color = Color::none();
  std::shared_ptr<const Hyperlink> hyperlink;

  bool has_extra() const { return !underline_color.is_none() || hyperlink != nullptr; }
};

struct Cursor {
  Point point;
  Pen pen;
  std::array<Charset, 4> charsets{};
  /// The last column was just written: the next character first goes to a new line.
  bool wrap_pending = false;
};

}  // namespace brindle_terminal
