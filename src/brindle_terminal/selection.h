// A selection that the terminal keeps: two anchors that follow the text they were set on.
//
// Nobody sets it today. What the user marks on the screen is `corvel/screen/selection.h`.
#pragma once
#include <cstdint>
#include <limits>
#include <optional>

#include "brindle_terminal/grid.h"

namespace brindle_terminal {

enum class SelectionType : uint8_t { Simple, Block, Semantic, Lines };
enum class Side : uint8_t { Left, Right };

struct SelectionAnchor {
  Point point;
  Side side = Side::Left;  // of the cell

  friend bool operator==(const SelectionAnchor&, const SelectionAnchor&) = default;
};

/// Whole cells, both ends included.
struct SelectionRange {
  Point start;
  Point end;
  bool is_block = false;

  friend bool operator==(const SelectionRange&, const SelectionRange&) = default;
};

struct Selection {
  SelectionType type = SelectionType::Simple;
  SelectionAnchor start;
  SelectionAnchor end;

  /// Sets the sides so that the cells of both anchors are selected whole.
  void order_points();
  bool is_empty() const;
  /// Whether the selection has lines in [first, last].
  bool meets_lines(int first, int last) const;

  friend bool operator==(const Selection&, const Selection&) = default;
};

/// What a simple or a block selection covers; none when it is empty. Words and lines
/// need the text: see who reads the grid.
std::optional<SelectionRange> selected_cells(const Selection& selection, int columns);

/// For `top` below: the whole history moves along with the screen.
inline constexpr int with_history = std::numeric_limits<int>::min();

/// The selection after the lines [top, bottom) of the grid moved up by `delta` (down where
/// negative); none when its text is gone.
std::optional<Selection> rotate_selection(Selection selection, int top, int bottom, int delta,
                                          const Grid& grid);

}  // namespace brindle_terminal
