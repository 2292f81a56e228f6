/*
 * Turns two anchors, each a cell and one of its sides, into a range of whole cells, and moves
 * anchors along when lines scroll. The anchors may be stored in either order, so the functions
 * that depend on order sort a copy by position in the text first. Blocks then need a second look,
 * because the upper anchor can be the right one. Negative lines lie in the history, down to minus
 * its size.
 */
#include "brindle_terminal/selection.h"

#include <algorithm>
#include <utility>

namespace brindle_terminal {
namespace {

/// The anchors in the order of the text.
std::pair<SelectionAnchor, SelectionAnchor> ordered(const Selection& selection) {
  auto anchors = std::pair(selection.start, selection.end);
  if (anchors.first.point > anchors.second.point) std::swap(anchors.first, anchors.second);
  return anchors;
}

/// No cell lies between the right side of a column and the left side of the next one.
bool touch(const SelectionAnchor& left, const SelectionAnchor& right) {
  // Only columns are compared. A simple selection has to check for the same line itself, while a
  // block is empty between neighbouring columns whatever its lines are.
  return left.side == Side::Right && right.side == Side::Left &&
         left.point.column + 1 == right.point.column;
}

bool is_empty_block(const SelectionAnchor& start, const SelectionAnchor& end) {
  // The anchors come sorted by text, which says nothing about columns: {0, 6} left and {3, 5}
  // right touch only when asked the other way round.
  return (start.point.column == end.point.column && start.side == end.side) || touch(start, end) ||
         touch(end, start);
}

SelectionRange block_cells(SelectionAnchor start, SelectionAnchor end) {
  // Only columns and sides are exchanged and the lines stay sorted, which gives the top left and
  // bottom right corners: {0, 7} right and {3, 2} left become {0, 2} left and {3, 7} right.
  if (start.point.column > end.point.column) {
    std::swap(start.point.column, end.point.column);
    std::swap(start.side, end.side);
  }
  bool one_point = start.point == end.point;
  if (end.side == Side::Left && !one_point && end.point.column > 0) --end.point.column;
  if (start.side == Side::Right && !one_point) ++start.point.column;
  return {start.point, end.point, true};
}

SelectionRange simple_cells(SelectionAnchor start, SelectionAnchor end, int columns) {
  // Two sides of one cell select that cell. Anchors on equal points aren't sorted, so the right
  // side may come first; moving either end then would turn the range inside out.
  bool one_point = start.point == end.point;
  if (end.side == Side::Left && !one_point) {
    // A left side leaves its own cell out, so the end steps back one cell, over the line break if
    // needed: with 10 columns, {2, 0} becomes {1, 9}.
    end.point = end.point.column > 0 ? Point{end.point.line, end.point.column - 1}
                                     : Point{end.point.line - 1, columns - 1};
  }
  if (start.side == Side::Right && !one_point) {
    start.point = start.point.column < columns - 1 ? Point{start.point.line, start.point.column + 1}
                                                   : Point{start.point.line + 1, 0};
  }
  return {start.point, end.point, false};
}

}  // namespace

void Selection::order_points() {
  bool backwards = start.point > end.point;
  if (type == SelectionType::Block) {
    // In a block the sides face left and right, so columns decide and lines only break ties. From
    // {3, 4} to {1, 6} is backwards as text but forwards as a block.
    backwards = start.point.column > end.point.column ||
                (start.point.column == end.point.column && start.point.line > end.point.line);
  }
  start.side = backwards ? Side::Right : Side::Left;
  end.side = backwards ? Side::Left : Side::Right;
}

bool Selection::is_empty() const {
  auto [first, last] = ordered(*this);
  switch (type) {
    case SelectionType::Simple:
      return first == last || (first.point.line == last.point.line && touch(first, last));
    case SelectionType::Block: return is_empty_block(first, last);
    case SelectionType::Semantic:
    case SelectionType::Lines: return false;
  }
  return false;
}

bool Selection::meets_lines(int first, int last) const {
  // Works for anchors in either order and counts both end lines as selected, whatever the sides
  // are.
  auto [top, bottom] = std::minmax(start.point.line, end.point.line);
  return top <= last && bottom >= first;
}

std::optional<SelectionRange> selected_cells(const Selection& selection, int columns) {
  if (selection.is_empty()) return {};
  auto [start, end] = ordered(selection);
  return selection.type == SelectionType::Block ? block_cells(start, end)
                                                : simple_cells(start, end, columns);
}

std::optional<Selection> rotate_selection(Selection selection, int top, int bottom, int delta,
                                          const Grid& grid) {
  auto [start, end] = ordered(selection);
  bool is_block = selection.type == SelectionType::Block;

  if (start.point.line >= top && start.point.line < bottom) {
    start.point.line = std::min(start.point.line - delta, grid.lines() - 1);
    // The end is still unmoved here. If it was inside the region as well, all of the text has been
    // pushed out at the bottom.
    if (start.point.line >= bottom && end.point.line < bottom) return {};
    if (start.point.line < top) {
      if (!is_block) start = {{top, 0}, Side::Left};
      start.point.line = top;
    }
  }
  if (end.point.line >= top && end.point.line < bottom) {
    end.point.line = std::min(end.point.line - delta, grid.lines() - 1);
    if (end.point.line < start.point.line) return {};
    if (end.point.line >= bottom) {
      if (!is_block) end = {{bottom, grid.columns() - 1}, Side::Right};
      end.point.line = bottom - 1;
    }
  }
  // What left the history can't be selected any more.
  int oldest = -grid.history_size();
  if (end.point.line < oldest) return {};
  if (start.point.line < oldest) {
    if (!is_block) start = {{oldest, 0}, Side::Left};
    start.point.line = oldest;
  }
  // The result is sorted, even if the anchors came in backwards.
  selection.start = start;
  selection.end = end;
  return selection;
}

}  // namespace brindle_terminal
