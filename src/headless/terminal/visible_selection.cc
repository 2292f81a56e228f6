/*
 * Works out which cells a selection covers and cuts that to the rows on view. The kind of
 * selection decides how it grows: to a matching bracket or whole words, to whole lines, or not at
 * all. Growing happens in the grid's own lines, where 0 is the top of the screen and the history
 * is negative; only then is the range shifted by the scroll offset and clipped. So a word or
 * bracket is followed even beyond the view.
 */
#include "headless/terminal/visible_selection.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/utf8.h"

namespace headless {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::Flags;
using brindle_terminal::Grid;
using brindle_terminal::Point;
using brindle_terminal::Selection;
using brindle_terminal::SelectionRange;
using brindle_terminal::SelectionType;
using brindle_terminal::Term;

/// Walks over the cells of the grid, from one line into the next.
class Walk {
 public:
  Walk(const Grid& grid, Point start) : grid_(grid), at_(start) {}

  const Point& at() const { return at_; }
  const Cell& cell() const { return grid_.cell(at_); }

  /// False at the end of the grid, where it stays.
  bool forward() {
    if (at_.column + 1 < grid_.columns()) return ++at_.column, true;
    if (at_.line + 1 >= grid_.lines()) return false;
    at_ = {at_.line + 1, 0};
    return true;
  }
  bool back() {
    if (at_.column > 0) return --at_.column, true;
    if (at_.line <= -grid_.history_size()) return false;
    at_ = {at_.line - 1, grid_.columns() - 1};
    return true;
  }

  /// The next step leads into another line that isn't the same text.
  bool ends_text_forward() const {
    return at_.column + 1 == grid_.columns() && !grid_.row(at_.line).wraps();
  }
  bool ends_text_back() const {
    return at_.column == 0 &&
           (at_.line <= -grid_.history_size() || !grid_.row(at_.line - 1).wraps());
  }

 private:
  const Grid& grid_;
  Point at_;
};

// ---- Brackets ----

constexpr std::pair<char32_t, char32_t> brackets[] = {
    {U'(', U')'}, {U'[', U']'}, {U'{', U'}'}, {U'<', U'>'}};

/// The bracket that belongs to the one at `point`.
std::optional<Point> matching_bracket(const Grid& grid, Point point) {
  // Searches the whole grid, across line ends and into the history, whether or not the lines wrap.
  // In "(a(b))" the first bracket counts 1, 2, 1, 0 and so finds the last one.
  const char32_t here = grid.cell(point).character;
  for (auto [opening, closing] : brackets) {
    if (here != opening && here != closing) continue;
    const char32_t other = here == opening ? closing : opening;
    int depth = 1;
    Walk walk(grid, point);
    while (here == opening ? walk.forward() : walk.back()) {
      char32_t character = walk.cell().character;
      if (character == here) ++depth;
      if (character == other && --depth == 0) return walk.at();
    }
  }
  return {};
}

// ---- Words ----

class WordFinder {
 public:
  explicit WordFinder(const Term& term) : grid_(term.grid()) {
    // The configured characters are UTF-8 and are decoded once here, so that each cell can be
    // compared as a whole character.
    for (std::string_view rest = term.config().semantic_escape_chars; !rest.empty();) {
      base::DecodedChar next = base::decode_char(rest);
      ends_ += next.code;
      rest.remove_prefix(next.length);
    }
  }

  Point start_of(Point point) const {
    return last_in_word(point, &Walk::back, &Walk::ends_text_back);
  }
  Point end_of(Point point) const {
    return last_in_word(point, &Walk::forward, &Walk::ends_text_forward);
  }

 private:
  // Both directions share this loop: the caller passes the step and the matching test for the end
  // of the text, which must point the same way.
  Point last_in_word(Point point, bool (Walk::*step)(), bool (Walk::*ends_text)() const) const {
    Walk walk(grid_, point);
    // The end of the text is tested before the step, so a word goes on over a wrapped line but not
    // over a real line end. If the first cell already ends a word, the point is returned
    // unchanged.
    while (!ends_word(walk.cell()) && !(walk.*ends_text)() && (walk.*step)()) {
      if (!ends_word(walk.cell())) point = walk.at();
    }
    return point;
  }
  bool ends_word(const Cell& cell) const {
    // A spacer belongs to the wide character beside it, so it never ends a word, whatever
    // character it holds.
    return !any(cell.flags & (Flags::WideSpacer | Flags::LeadingWideSpacer)) &&
           ends_.contains(cell.character);
  }

  const Grid& grid_;
  std::u32string ends_;
};

SelectionRange selected_words(const Term& term, Point start, Point end) {
  // Brackets count only when a single cell is selected. The partner may lie on either side, hence
  // min and max; without one, the cell is treated as a word.
  if (start == end) {
    if (auto other = matching_bracket(term.grid(), start)) {
      return {std::min(start, *other), std::max(start, *other)};
    }
  }
  WordFinder words(term);
  return {words.start_of(start), words.end_of(end)};
}

// ---- Lines ----

SelectionRange selected_lines(const Grid& grid, int first, int last) {
  while (first > -grid.history_size() && grid.row(first - 1).wraps()) --first;
  while (last + 1 < grid.lines() && grid.row(last).wraps()) ++last;
  // Wrapped neighbours have been added on both sides by now, and the full width is taken, however
  // short the text is.
  return {{first, 0}, {last, grid.columns() - 1}};
}

std::optional<SelectionRange> selected_range(const Term& term, const Selection& selection) {
  // A selection dragged backwards has its end before its start; the functions below need them in
  // order.
  auto [start, end] = std::minmax(selection.start.point, selection.end.point);
  switch (selection.type) {
    case SelectionType::Simple:
    case SelectionType::Block: return selected_cells(selection, term.columns());
    case SelectionType::Semantic: return selected_words(term, start, end);
    case SelectionType::Lines: return selected_lines(term.grid(), start.line, end.line);
  }
  return {};
}

}  // namespace

std::optional<SelectionRange> visible_selection(const Term& term) {
  if (!term.selection()) return {};
  std::optional<SelectionRange> range = selected_range(term, *term.selection());
  if (!range) return {};
  const Grid& grid = term.grid();
  // With the view scrolled back by 3, line -3 of the history becomes row 0.
  range->start.line += grid.display_offset();
  range->end.line += grid.display_offset();
  if (range->end.line < 0 || range->start.line >= grid.lines()) return {};
  if (range->start.line < 0) {
    // A range from row -5 to row 2 now begins at row 0, column 0, since its upper rows were
    // covered to the edge. A block keeps its column, which is the same in each row.
    range->start = {0, range->is_block ? range->start.column : 0};
  }
  if (range->end.line >= grid.lines()) {
    range->end = {grid.lines() - 1, range->is_block ? range->end.column : grid.columns() - 1};
  }
  return range;
}

}  // namespace headless
