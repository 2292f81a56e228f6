#include "corvel/formulas/flow.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/trim.h"
#include "base/unicode/graphemes.h"
#include "base/utf8.h"
#include "brindle_terminal/char_width.h"
#include "corvel/formulas/scanner.h"
#include "math/typesetter.h"

namespace corvel {
namespace {

/// In cells.
int width_of(std::string_view text) {
  int width = 0;
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    width += brindle_terminal::char_width(next.code);
    text.remove_prefix(next.length);
  }
  return width;
}

int rounded(float value) {
  return static_cast<int>(std::lround(value));
}

/// A formula that has a picture.
struct ShownSpan {
  ByteRange range;
  bool is_display = false;
  std::shared_ptr<const Formula> formula;
  /// Among all of the block by what they need beyond their rows: 0 has the most.
  size_t rank = 0;
};

/// What is laid out, in whatever way.
struct Paragraph {
  const MathSnapshot& snapshot;
  std::vector<ShownSpan> spans;
  /// Where its rows begin in the text, and its characters as people see them.
  std::vector<size_t> row_starts;
  std::vector<size_t> edges;
  std::vector<TextLook> looks;

  /// The row of the block that holds a byte of its text.
  size_t row_of(size_t offset) const {
    auto next = std::ranges::upper_bound(row_starts, offset);
    return static_cast<size_t>(next - row_starts.begin()) - 1;
  }
  size_t rows_in(ByteRange range) const { return row_of(range.end - 1) - row_of(range.start) + 1; }
};

struct Way {
  /// Lines end between words, or like those of a terminal wherever they are full.
  bool keeps_words = true;
  /// So many of the tallest formulas stay text.
  size_t left_out = 0;
};

// Without the margins of its picture, which are transparent.
float ink_height(const Formula& formula) {
  return static_cast<float>(formula.image->height) - 2 * math::FormulaPicture::margin;
}
float ink_above(const Formula& formula) {
  return static_cast<float>(formula.image->baseline) - math::FormulaPicture::margin;
}

/// Fills line after line.
class Flow {
 public:
  Flow(const Paragraph& paragraph, Way way, MathBlock& block)
      : paragraph_(paragraph), snapshot_(paragraph.snapshot), way_(way), block_(block) {}

  void run() {
    block_.items.clear();
    size_t cursor = 0;
    for (const ShownSpan& span : paragraph_.spans) {
      if (span.rank < way_.left_out) continue;
      flow_text({cursor, span.range.start});
      place(span);
      cursor = span.range.end;
    }
    flow_text({cursor, block_.text.size()});
    finish_line();
    block_.height = rounded(std::max(y_, ink_end_ - edge_));
  }

 private:
  void flow_text(ByteRange range);
  void end_text_line(size_t from, size_t at);
  void push_text_run(ByteRange range);
  void place(const ShownSpan& span);
  void add(FlowItem item, float above, float below);
  void finish_line();
  void finish_line_at(float base_line);

  const Paragraph& paragraph_;
  const MathSnapshot& snapshot_;
  const Way way_;
  MathBlock& block_;
  const float width_ = static_cast<float>(snapshot_.width_px);
  const float edge_ = snapshot_.free_edge();

  float pen_ = 0;
  /// Where the next line's row begins, and what is drawn above it ends.
  float y_ = 0;
  float ink_end_ = -edge_;
  // Of the line at hand: how far it reaches from its base line.
  size_t first_item_ = 0;
  float above_ = 0;
  float below_ = 0;
};

void Flow::add(FlowItem item, float above, float below) {
  item.text = block_.text.substr(item.range.start, item.range.end - item.range.start);
  item.row = block_.first_row + paragraph_.row_of(item.range.start);
  above_ = std::max(above_, above);
  below_ = std::max(below_, below);
  block_.items.push_back(std::move(item));
}

/// Lines are as far apart as rows, unless a formula needs more.
void Flow::finish_line() {
  if (first_item_ == block_.items.size()) return;
  const float base_line = std::max(y_ + snapshot_.base_line, ink_end_ + above_);
  finish_line_at(base_line);
  y_ = base_line - snapshot_.base_line + snapshot_.line_height;
}

/// Until here an item's baseline is its own.
void Flow::finish_line_at(float base_line) {
  const int baseline = rounded(base_line);
  for (; first_item_ < block_.items.size(); ++first_item_) {
    FlowItem& item = block_.items[first_item_];
    item.y = baseline - item.baseline;
    item.baseline = baseline;
  }
  ink_end_ = base_line + below_;
  pen_ = above_ = below_ = 0;
}

// ---- Formulas ----

void Flow::place(const ShownSpan& span) {
  const FormulaImage& image = *span.formula->image;
  const auto width = static_cast<float>(image.width);
  if (span.is_display) {
    finish_line();
    pen_ = std::floor(std::max(width_ - width, 0.0f) / 2);
  } else if (pen_ + width > width_) {
    finish_line();
  }
  const float above = ink_above(*span.formula);
  const float height = ink_height(*span.formula);
  add({.range = span.range,
       .formula = span.formula,
       .x = rounded(pen_),
       .width = static_cast<int>(image.width),
       .height = static_cast<int>(image.height),
       .baseline = static_cast<int>(image.baseline)},
      above, height - above);
  pen_ += width;
  if (!span.is_display) return;
  // In the middle of its rows, or of what taller lines above have left of them.
  const float row = snapshot_.line_height;
  const float own_end = static_cast<float>(paragraph_.row_of(span.range.end - 1) + 1) * row;
  const float end = std::min(y_ + static_cast<float>(paragraph_.rows_in(span.range)) * row,
                             std::max(y_, own_end));
  const float top = std::max((y_ + end - height) / 2, ink_end_ + edge_);
  finish_line_at(top + above);
  y_ = end;
}

// ---- Text ----

/// The pen has moved past it already.
void Flow::push_text_run(ByteRange range) {
  if (range.start >= range.end) return;
  std::string_view text(block_.text);
  const float width =
      static_cast<float>(width_of(text.substr(range.start, range.end - range.start))) *
      snapshot_.cell_width;
  add({.range = range,
       .cells = cells_of(text, range.start, range.end, paragraph_.looks),
       .x = std::max(rounded(pen_ - width), 0),
       .width = static_cast<int>(std::ceil(width)),
       .height = rounded(snapshot_.line_height),
       .baseline = rounded(snapshot_.base_line)},
      snapshot_.base_line - edge_, snapshot_.line_height - snapshot_.base_line - edge_);
}

void Flow::end_text_line(size_t from, size_t at) {
  push_text_run({from, at});
  const bool is_empty = first_item_ == block_.items.size();
  if (!is_empty) {
    finish_line();
  } else if (at == 0 || block_.text[at - 1] == '\n') {
    // The text below stays in its rows, if what is above left any room for that.
    const auto next_row = static_cast<float>(paragraph_.row_of(at) + 1) * snapshot_.line_height;
    y_ = std::max(y_ + snapshot_.line_height / 2, next_row);
  }
  pen_ = 0;
}

void Flow::flow_text(ByteRange range) {
  size_t run = range.start;
  size_t word = range.start;
  float word_width = 0;
  auto edge = std::ranges::upper_bound(paragraph_.edges, range.start);
  for (size_t at = range.start; at < range.end;) {
    const size_t next = std::min(*edge++, range.end);
    std::string_view character = std::string_view(block_.text).substr(at, next - at);
    if (character == "\n") {
      end_text_line(run, at);
      run = word = at = next;
      word_width = 0;
      continue;
    }
    const bool is_space = base::is_white_space(base::decode_char(character).code);
    const float width = static_cast<float>(width_of(character)) * snapshot_.cell_width;
    if (pen_ > 0 && pen_ + width > width_) {
      const bool has_something_before = run < word || pen_ > word_width + 0.5f;
      if (is_space || !way_.keeps_words || word_width + width > width_ || !has_something_before) {
        end_text_line(run, at);
        run = word = at;
        word_width = 0;
      } else {
        // The word begins the next line.
        pen_ -= word_width;
        push_text_run({run, word});
        finish_line();
        pen_ = word_width;
        run = word;
      }
    }
    if (is_space) {
      word = next;
      word_width = 0;
    } else {
      word_width += width;
    }
    pen_ += width;
    at = next;
  }
  push_text_run({run, range.end});
}

// ---- Rows ----

/// A row belongs to a paragraph unless it's blank and begins a line of its own.
bool belongs_to_paragraph(const MathSnapshot& snapshot, size_t row, size_t first) {
  const MathRow& own = snapshot.rows[row];
  return !base::is_blank(own.text) || own.wrapped ||
         (row > first && snapshot.rows[row - 1].wrapped);
}

struct JoinedRows {
  /// With a line feed where a line ends.
  std::string text;
  std::vector<size_t> row_starts;
  std::vector<TextLook> looks;
};
JoinedRows join_rows(std::span<const MathRow> rows) {
  JoinedRows joined;
  for (size_t row = 0; row < rows.size(); ++row) {
    if (row > 0 && !rows[row - 1].wrapped) joined.text += '\n';
    const size_t start = joined.text.size();
    joined.row_starts.push_back(start);
    joined.text += rows[row].text;
    for (const TextLook& look : rows[row].looks)
      joined.looks.push_back({start + look.end, look.cell});
  }
  return joined;
}

/// The colour of a formula: that of its source, if it has one. None where something is struck out,
/// which has to be seen.
std::optional<uint32_t> ink_of(const MathSpan& span, std::span<const TextLook> looks,
                               const ScreenColors& colors) {
  using brindle_terminal::Flags;
  const auto first = std::ranges::upper_bound(looks, span.start, {}, &TextLook::end);
  std::optional<Rgb> ink;
  for (auto look = first; look != looks.end(); ++look) {
    if (any(look->cell.flags & Flags::Strike)) return std::nullopt;
    Rgb own = colors.text_of(look->cell);
    if (any(look->cell.flags & Flags::Dim)) own = dimmed(own, colors.background);
    ink = ink.value_or(own) == own ? own : colors.foreground;
    if (look->end >= span.end) break;
  }
  const Rgb color = ink.value_or(colors.foreground);
  return uint32_t{color.red} << 16 | uint32_t{color.green} << 8 | color.blue;
}

/// The paragraphs around the formulas.
RowRange rows_around(RowRange formulas, RowRange run, const MathSnapshot& snapshot) {
  while (formulas.first > run.first &&
         belongs_to_paragraph(snapshot, formulas.first - 1, run.first))
    --formulas.first;
  while (formulas.end < run.end && belongs_to_paragraph(snapshot, formulas.end, run.first))
    ++formulas.end;
  return formulas;
}

// ---- Height ----

/// Text in the row of a formula of its own needs another one.
int rows_beside(const Paragraph& paragraph, ByteRange formula, std::string_view text) {
  const size_t first = paragraph.row_starts[paragraph.row_of(formula.start)];
  const size_t end = std::min(text.find('\n', formula.end), text.size());
  return !base::is_blank(text.substr(first, formula.start - first)) +
         !base::is_blank(text.substr(formula.end, end - formula.end));
}

void rank_by_height(Paragraph& paragraph, std::string_view text) {
  std::vector<std::pair<float, ShownSpan*>> room;  // what is left in its rows
  for (ShownSpan& span : paragraph.spans) {
    int rows = 1;
    if (span.is_display) {
      rows = static_cast<int>(paragraph.rows_in(span.range)) -
             rows_beside(paragraph, span.range, text);
    }
    room.emplace_back(
        static_cast<float>(rows) * paragraph.snapshot.line_height - ink_height(*span.formula),
        &span);
  }
  std::ranges::stable_sort(room, {}, [](const auto& entry) { return entry.first; });
  for (size_t rank = 0; rank < room.size(); ++rank) room[rank].second->rank = rank;
}

/// Lays it out with as many of its formulas as its rows have room for. False for none.
bool fit_into_rows(Paragraph& paragraph, MathBlock& block) {
  constexpr int rounding = 1;
  const int most = rounding + rounded(static_cast<float>(block.end_row - block.first_row) *
                                      paragraph.snapshot.line_height);
  auto fits = [&](Way way) {
    Flow(paragraph, way, block).run();
    return block.height <= most;
  };
  if (fits({}) || fits({.keeps_words = false})) return true;
  rank_by_height(paragraph, block.text);
  size_t too_few = 0;
  size_t enough = paragraph.spans.size();
  while (enough - too_few > 1) {
    const size_t left_out = (too_few + enough) / 2;
    (fits({.keeps_words = false, .left_out = left_out}) ? enough : too_few) = left_out;
  }
  return enough < paragraph.spans.size() && fits({.keeps_words = false, .left_out = enough});
}

}  // namespace

std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         RowRange rows, Room room, Formulas& formulas) {
  constexpr size_t most_spans = 1024;
  constexpr uint64_t most_pixels = 8 << 20;
  JoinedRows run = join_rows(std::span(snapshot.rows).subspan(rows.first, rows.end - rows.first));
  const std::vector<MathSpan> spans = scan_spans(run.text, snapshot.rows[rows.first].fence);
  if (spans.size() > most_spans) return std::nullopt;

  Paragraph paragraph{.snapshot = snapshot};
  uint64_t pixels = 0;
  for (const MathSpan& span : spans) {
    const std::optional<uint32_t> ink = ink_of(span, run.looks, snapshot.colors);
    if (!ink) continue;
    auto formula = cache.get({.source = run.text.substr(span.start + 2, span.end - span.start - 4),
                              .font_px = snapshot.font_px,
                              .ink = *ink,
                              .is_display = span.is_display});
    formulas.push_back(formula);
    // Only the lowest block can be moved sideways.
    if (!formula->image || (room == Room::OwnRows && formula->image->width > snapshot.width_px))
      continue;
    pixels += uint64_t{formula->image->width} * formula->image->height;
    paragraph.spans.push_back({{span.start, span.end}, span.is_display, std::move(formula)});
  }
  if (paragraph.spans.empty() || pixels > most_pixels) return std::nullopt;

  auto row_at = [&](size_t offset) {
    auto next = std::ranges::upper_bound(run.row_starts, offset);
    return rows.first + static_cast<size_t>(next - run.row_starts.begin()) - 1;
  };
  const RowRange own = rows_around({row_at(paragraph.spans.front().range.start),
                                    row_at(paragraph.spans.back().range.end - 1) + 1},
                                   rows, snapshot);

  // From here on places count from the start of the block.
  const size_t start = run.row_starts[own.first - rows.first];
  const size_t last = own.end - 1;
  const size_t end = run.row_starts[last - rows.first] + snapshot.rows[last].text.size();
  MathBlock block{
      .text = run.text.substr(start, end - start), .first_row = own.first, .end_row = own.end};
  for (size_t row = own.first; row < own.end; ++row)
    paragraph.row_starts.push_back(run.row_starts[row - rows.first] - start);
  for (const TextLook& look : run.looks) {
    if (look.end > start) paragraph.looks.push_back({look.end - start, look.cell});
  }
  for (ShownSpan& span : paragraph.spans) {
    span.range.start -= start;
    span.range.end -= start;
  }
  paragraph.edges = base::grapheme_edges(block.text);

  const bool begins_above =
      own.first < snapshot.extra_rows || (own.first == 0 && snapshot.has_more_above);
  if (room == Room::Below || (room == Room::Scrolled && begins_above)) {
    Flow(paragraph, {}, block).run();
  } else if (!fit_into_rows(paragraph, block)) {
    return std::nullopt;
  }
  return block;
}

// ---- Places in an item ----

int x_of(const FlowItem& item, size_t byte) {
  if (item.formula) return byte > 0 ? item.width : 0;
  const int64_t before = width_of(std::string_view(item.text).substr(0, byte));
  return static_cast<int>(before * item.width / std::max(width_of(item.text), 1));
}

size_t byte_at(const FlowItem& text, int dx) {
  const std::vector<size_t> edges = base::grapheme_edges(text.text);
  return *std::ranges::min_element(edges, {},
                                   [&](size_t edge) { return std::abs(x_of(text, edge) - dx); });
}

}  // namespace corvel
