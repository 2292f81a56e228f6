/*
 * Lays out one line of text with its formulas as items that each stand in one row. `set_line` runs
 * a `LineFlow` with whole words kept together and, if formulas are left out, once more with words
 * cut at the edge; where none fits, the plain rows come back. Within a run, a pen moves from left
 * to right, and the text behind it gathers until a row break, a column, a formula or the line's
 * end makes an item of it.
 */
#include "corvel/formulas/line_flow.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "brindle_terminal/char_width.h"
#include "math/typesetter.h"

namespace corvel {
namespace {

constexpr int formula_margin = math::FormulaPicture::margin;

int base_line_of(size_t row, const MathSnapshot& snapshot) {
  return snapshot.row_top(row) + static_cast<int>(snapshot.base_line);
}

FlowItem text_item(const JoinedRows& rows, ByteRange range, size_t row) {
  const MathSnapshot& snapshot = rows.snapshot;
  const auto width = static_cast<float>(width_of(rows.part(range))) * snapshot.cell_width;
  return {.range = range,
          .cells = cells_of(rows.text, range.start, range.end, rows.looks),
          .y = snapshot.row_top(row),
          .width = static_cast<int>(std::lround(width)),
          .height = static_cast<int>(std::lround(snapshot.line_height)),
          .baseline = base_line_of(row, snapshot)};
}

/// Without formulas: as the terminal shows it.
std::vector<FlowItem> plain_line(const JoinedRows& rows, ByteRange line) {
  std::vector<FlowItem> items;
  for (size_t start = line.start; start < line.end;) {
    const size_t row = rows.row_of(start);
    const size_t end = std::min(rows.start_of(row + 1), line.end);
    items.push_back(text_item(rows, {start, end}, row));
    start = end;
  }
  return items;
}

class LineFlow {
 public:
  LineFlow(const JoinedRows& rows, ByteRange line, bool keeps_words)
      : rows_(rows),
        line_(line),
        keeps_words_(keeps_words),
        pen_{.row = rows.row_of(line.start)},
        item_start_(line.start),
        word_start_(line.start) {}

  std::vector<FlowItem> items;

  /// Returns how many formulas have room in the line.
  size_t set(std::span<const ShownSpan> formulas);

 private:
  /// Rows are filled from left to right. In device pixels.
  struct Place {
    size_t row = 0;
    float x = 0;
  };
  Place place_in_source(size_t offset) const { return {rows_.row_of(offset), rows_.x_of(offset)}; }
  bool may_go_on(Place here, Place source) const;

  void set_text(ByteRange range);
  bool set_formula(const ShownSpan& span);
  void end_item(size_t at, float x);
  void begin_word(size_t at);
  void break_row(size_t at, float next_width);
  void keep_column(size_t at);

  const JoinedRows& rows_;
  // Members are initialized in the order of their declaration: this one reads `rows_`, and
  // `width_` reads this one, so the three must stay in this order.
  const MathSnapshot& snapshot_ = rows_.snapshot;
  const ByteRange line_;
  const bool keeps_words_;
  const float width_ = static_cast<float>(snapshot_.width_px);

  Place pen_;
  /// The text from here on has no item yet.
  size_t item_start_;
  // The word at hand, which may have formulas in it.
  size_t word_start_;
  float word_x_ = 0;
};

size_t LineFlow::set(std::span<const ShownSpan> formulas) {
  items.reserve(2 * formulas.size() + 2);
  size_t count = 0;
  size_t cursor = line_.start;
  for (const ShownSpan& span : formulas) {
    if (!span.own_rows.is_empty()) continue;  // they have no room for it
    set_text({cursor, span.range.start});
    if (set_formula(span)) {
      ++count;
    } else {
      set_text(span.range);
    }
    cursor = span.range.end;
  }
  set_text({cursor, line_.end});
  end_item(line_.end, pen_.x);
  // If the text needs more rows than its source had, the whole run counts for nothing and
  // `set_line` drops its items. The line must not be empty, since its last byte tells the last
  // row.
  return pen_.row <= rows_.row_of(line_.end - 1) ? count : 0;
}

/// Whether all that follows has room when it goes on here, and not where it was.
bool LineFlow::may_go_on(Place here, Place source) const {
  // Rows are compared as one long strip. With a width of 800 and a line that ends at 700, 100 are
  // spare: what stood in row 1 at 60 may go on in row 1 at 160, but not at 161.
  const float spare = width_ - rows_.x_of(line_.end);
  return static_cast<float>(here.row) * width_ + here.x <=
         static_cast<float>(source.row) * width_ + source.x + spare;
}

// ---- Text ----

/// Text up to `at`, which ends at `x`.
void LineFlow::end_item(size_t at, float x) {
  if (item_start_ >= at) return;
  items.push_back(text_item(rows_, {item_start_, at}, pen_.row));
  items.back().x = static_cast<int>(x) - items.back().width;
  item_start_ = at;
}

void LineFlow::begin_word(size_t at) {
  word_start_ = at;
  word_x_ = pen_.x;
}

void LineFlow::set_text(ByteRange range) {
  for (size_t at = range.start; at < range.end;) {
    const base::DecodedChar next = base::decode_char(rows_.part({at, range.end}));
    const int cells = brindle_terminal::char_width(next.code);
    const float width = static_cast<float>(cells) * snapshot_.cell_width;
    const bool is_space = base::is_white_space(next.code);
    if (!is_space) keep_column(at);
    // Languages that are written without spaces have such characters.
    if (cells == 2) begin_word(at);
    if (pen_.x + width > width_) break_row(at, width);
    pen_.x += width;
    at += next.length;
    if (is_space) begin_word(at);
  }
}

/// Before something that is too wide for the rest of the row. The word at hand comes along if there
/// is room for that.
void LineFlow::break_row(size_t at, float next_width) {
  // With the word begun at 700, the pen at 790 and a width of 800, a character of 20 doesn't fit.
  // The word's 90 pixels go to the next row, and the character follows at 90.
  const Place after_word{pen_.row + 1, pen_.x - word_x_};
  const bool takes_word = keeps_words_ && word_x_ > 0 && after_word.x + next_width <= width_ &&
                          may_go_on(after_word, place_in_source(at));
  if (!takes_word) {
    end_item(at, pen_.x);
    pen_ = {pen_.row + 1, 0};
    begin_word(at);
    return;
  }
  end_item(word_start_, word_x_);
  const int down = snapshot_.row_top(after_word.row) - snapshot_.row_top(pen_.row);
  // Pieces of the word that are items already, such as a formula, stand last in the list and move
  // along. Its text without an item gets its place later from the pen.
  for (auto item = items.rbegin(); item != items.rend() && item->range.start >= word_start_;
       ++item) {
    item->x -= static_cast<int>(word_x_);
    item->y += down;
    item->baseline += down;
  }
  pen_ = after_word;
  word_x_ = 0;
}

// ---- Columns ----

/// A cell of a table begins here, or a column of a list.
bool begins_column(std::string_view before, std::string_view rest) {
  if (rest.starts_with('|') || rest.starts_with("│")) return true;
  // Two spaces part columns, as in "name  value", but not behind the end of a sentence, as in
  // "Done.  Next". If only spaces come before, they are an indent.
  if (!before.ends_with("  ")) return false;
  const size_t last = before.find_last_not_of(' ');
  return last != std::string_view::npos && !std::string_view(".!?").contains(before[last]);
}

void LineFlow::keep_column(size_t at) {
  if (!begins_column(rows_.part({line_.start, at}), rows_.part({at, line_.end}))) return;
  const Place source = place_in_source(at);
  // The pen only jumps to the right within the source's row: behind a narrow formula a gap stays,
  // and a table's bar keeps its column. Text in another row, or further right than its source,
  // isn't pulled back.
  if (pen_.row != source.row || pen_.x >= source.x) return;
  end_item(at, pen_.x);
  pen_ = source;
  begin_word(at);
}

// ---- Formulas ----

bool LineFlow::set_formula(const ShownSpan& span) {
  const FormulaImage& image = *span.in_line.image;
  const size_t start = span.range.start;
  const auto width = static_cast<float>(image.width);
  keep_column(start);
  const bool fits_row = pen_.x + width <= width_;
  const Place end = fits_row ? Place{pen_.row, pen_.x + width} : Place{pen_.row + 1, width};
  if (width > width_ || !may_go_on(end, place_in_source(span.range.end))) return false;
  if (!fits_row) break_row(start, width);
  // It may have to go to the next row together with the word that it belongs to.
  end_item(word_start_, word_x_);
  end_item(start, pen_.x);

  const int base_line = base_line_of(pen_.row, snapshot_);
  // The picture's baseline counts from its upper edge, margin included, while a top leaves the
  // margin out: it's added here, and `item_of` takes it off again.
  const int wanted = base_line - static_cast<int>(image.baseline) + formula_margin;
  const int top = top_in_rows(span, {pen_.row, pen_.row + 1}, wanted, snapshot_);
  items.push_back(item_of(span.range, span.in_line, top));
  items.back().x = static_cast<int>(pen_.x);
  items.back().baseline = base_line;
  pen_.x += width;
  // Skips the source, so that it doesn't become text as well. The word goes on, and a comma behind
  // the formula stays with it.
  item_start_ = span.range.end;
  return true;
}

}  // namespace

std::vector<FlowItem> set_line(const JoinedRows& rows, ByteRange line,
                               std::span<const ShownSpan> formulas) {
  std::vector<FlowItem> items;
  size_t most = 0;
  for (bool keeps_words : {true, false}) {
    if (most == formulas.size()) break;
    LineFlow flow(rows, line, keeps_words);
    const size_t count = flow.set(formulas);
    // The second run replaces the first only if it has more formulas: at equal counts, whole words
    // win.
    if (count <= most) continue;
    most = count;
    items = std::move(flow.items);
  }
  return most > 0 ? items : plain_line(rows, line);
}

int top_in_rows(const ShownSpan& span, RowRange rows, int wanted, const MathSnapshot& snapshot) {
  const int edge = snapshot.free_edge();
  const int first = snapshot.row_top(rows.first);
  const int spare = snapshot.row_top(rows.end) - first - ink_height(*span.in_line.image);
  const int highest = first + (span.keeps_apart ? std::clamp(spare / 2, 0, edge / 2) : -edge);
  const int lowest = first + spare + (span.keeps_apart ? 0 : edge);
  // The upper limit wins where both can't hold. With rows 24 high the edge is 3: for a drawn
  // height of 34 in one row, `lowest` is 7 above the row and `highest` 3 above, so the top stays
  // at 3 above and the rest hangs out below.
  return std::max(std::min(wanted, lowest), highest);
}

FlowItem item_of(ByteRange range, const SizedFormula& formula, int top) {
  const FormulaImage& image = *formula.image;
  const int y = top - formula_margin;
  return {.range = range,
          .formula = formula.formula,
          .image = &image,
          .y = y,
          .width = static_cast<int>(image.width),
          .height = static_cast<int>(image.height),
          .baseline = y + static_cast<int>(image.baseline)};
}

}  // namespace corvel
