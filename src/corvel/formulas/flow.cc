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
};

/// Fills line after line.
class Flow {
 public:
  Flow(const MathSnapshot& snapshot, std::vector<size_t> row_starts, uint32_t width,
       MathBlock& block)
      : snapshot_(snapshot),
        row_starts_(std::move(row_starts)),
        width_(static_cast<float>(width)),
        block_(block) {}

  void run(const std::vector<ShownSpan>& spans) {
    edges_ = base::grapheme_edges(block_.text);
    size_t cursor = 0;
    for (const ShownSpan& span : spans) {
      flow_text({cursor, span.range.start});
      place(span);
      cursor = span.range.end;
    }
    flow_text({cursor, block_.text.size()});
    finish_line();
    block_.height = rounded(y_);
  }

 private:
  /// The row of the block that holds a byte of its text.
  size_t row_of(size_t offset) const {
    auto next = std::ranges::upper_bound(row_starts_, offset);
    return static_cast<size_t>(next - row_starts_.begin()) - 1;
  }

  void flow_text(ByteRange range);
  void end_text_line(size_t from, size_t at);
  void push_text_run(ByteRange range);
  void place(const ShownSpan& span);
  void add(FlowItem item, float above, float below);
  void finish_line();

  const MathSnapshot& snapshot_;
  const std::vector<size_t> row_starts_;
  const float width_;
  MathBlock& block_;
  /// Where the characters of the text begin, as people see them.
  std::vector<size_t> edges_;

  float pen_ = 0;
  float y_ = 0;
  // Of the line at hand.
  size_t first_item_ = 0;
  float above_ = 0;
  float below_ = 0;
};

void Flow::add(FlowItem item, float above, float below) {
  item.text = block_.text.substr(item.range.start, item.range.end - item.range.start);
  item.is_plain_cells = !item.formula && is_plain_cell_text(item.text);
  item.row = block_.first_row + row_of(item.range.start);
  above_ = std::max(above_, above);
  below_ = std::max(below_, below);
  block_.items.push_back(std::move(item));
}

/// Until here an item's baseline is its own.
void Flow::finish_line() {
  if (first_item_ == block_.items.size()) return;
  const int baseline = rounded(y_ + above_);
  for (; first_item_ < block_.items.size(); ++first_item_) {
    FlowItem& item = block_.items[first_item_];
    item.y = baseline - item.baseline;
    item.baseline = baseline;
  }
  y_ += above_ + below_;
  pen_ = above_ = below_ = 0;
}

// ---- Formulas ----

void Flow::place(const ShownSpan& span) {
  // Its margins are transparent: they may lie over the lines around.
  constexpr auto margin = static_cast<float>(math::FormulaPicture::margin);
  const FormulaImage& image = *span.formula->image;
  const auto width = static_cast<float>(image.width);
  const auto height = static_cast<float>(image.height) - 2 * margin;
  const auto rows = static_cast<float>(row_of(span.range.end - 1) - row_of(span.range.start) + 1);
  const float space_around = std::max(2.0f, (rows * snapshot_.line_height - height) / 2);
  if (span.is_display) {
    finish_line();
    pen_ = std::floor(std::max(width_ - width, 0.0f) / 2);
    y_ += space_around;
  } else {
    if (pen_ + width > width_) finish_line();
    // Its line is one of text, even where there is none beside it.
    above_ = std::max(above_, snapshot_.base_line);
    below_ = std::max(below_, snapshot_.line_height - snapshot_.base_line);
  }
  const auto above = static_cast<float>(image.baseline) - margin;
  add({.range = span.range,
       .formula = span.formula,
       .x = rounded(pen_),
       .width = static_cast<int>(image.width),
       .height = static_cast<int>(image.height),
       .baseline = static_cast<int>(image.baseline)},
      above, height - above);
  pen_ += width;
  if (span.is_display) {
    finish_line();
    y_ += space_around;
  }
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
       .x = std::max(rounded(pen_ - width), 0),
       .width = static_cast<int>(std::ceil(width)),
       .height = rounded(snapshot_.line_height),
       .baseline = rounded(snapshot_.base_line)},
      snapshot_.base_line, snapshot_.line_height - snapshot_.base_line);
}

void Flow::end_text_line(size_t from, size_t at) {
  push_text_run({from, at});
  const bool is_empty = first_item_ == block_.items.size();
  if (!is_empty) {
    finish_line();
  } else if (at == 0 || block_.text[at - 1] == '\n') {
    // The text below stays in its rows, if what is above left any room for that.
    const auto next_row = static_cast<float>(row_of(at) + 1) * snapshot_.line_height;
    y_ = std::max(y_ + snapshot_.line_height / 2, next_row);
  }
  pen_ = 0;
}

void Flow::flow_text(ByteRange range) {
  size_t run = range.start;
  size_t word = range.start;
  float word_width = 0;
  auto edge = std::ranges::upper_bound(edges_, range.start);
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
      if (is_space || word_width + width > width_ || !has_something_before) {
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

/// With a line feed where a line ends. `starts` gets the places of the rows.
std::string join_rows(std::span<const MathRow> rows, std::vector<size_t>& starts) {
  std::string text;
  for (size_t row = 0; row < rows.size(); ++row) {
    if (row > 0 && !rows[row - 1].wrapped) text += '\n';
    starts.push_back(text.size());
    text += rows[row].text;
  }
  return text;
}

}  // namespace

std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         size_t first, size_t end, uint32_t width,
                                         Formulas& formulas) {
  constexpr size_t most_spans = 1024;
  constexpr uint64_t most_pixels = 8 << 20;
  std::vector<size_t> starts;
  const std::string text = join_rows(std::span(snapshot.rows).subspan(first, end - first), starts);
  const std::vector<MathSpan> spans = scan_spans(text, snapshot.rows[first].fence);
  if (spans.size() > most_spans) return std::nullopt;

  std::vector<ShownSpan> shown;
  uint64_t pixels = 0;
  for (const MathSpan& span : spans) {
    auto formula = cache.get({.source = text.substr(span.start + 2, span.end - span.start - 4),
                              .font_px = snapshot.font_px,
                              .ink = snapshot.ink,
                              .is_display = span.is_display});
    formulas.push_back(formula);
    if (!formula->image) continue;
    pixels += uint64_t{formula->image->width} * formula->image->height;
    shown.push_back({{span.start, span.end}, span.is_display, std::move(formula)});
  }
  if (shown.empty() || pixels > most_pixels) return std::nullopt;

  auto row_at = [&](size_t offset) {
    auto next = std::ranges::upper_bound(starts, offset);
    return first + static_cast<size_t>(next - starts.begin()) - 1;
  };
  MathBlock block{.first_row = row_at(shown.front().range.start),
                  .end_row = row_at(shown.back().range.end - 1) + 1};
  while (block.first_row > first && belongs_to_paragraph(snapshot, block.first_row - 1, first))
    --block.first_row;
  while (block.end_row < end && belongs_to_paragraph(snapshot, block.end_row, first))
    ++block.end_row;

  // From here on places count from the start of the block.
  const size_t start = starts[block.first_row - first];
  const size_t last = block.end_row - 1;
  block.text = text.substr(start, starts[last - first] + snapshot.rows[last].text.size() - start);
  starts.erase(starts.begin(),
               starts.begin() + static_cast<std::ptrdiff_t>(block.first_row - first));
  for (size_t& row_start : starts) row_start -= start;
  for (ShownSpan& span : shown) {
    span.range.start -= start;
    span.range.end -= start;
  }
  Flow(snapshot, std::move(starts), width, block).run(shown);
  return block;
}

// ---- Questions about a block ----

std::optional<ByteRange> source_range_at(const FlowItem& item, int dx) {
  if (dx >= item.width) return std::nullopt;
  if (item.formula) return item.range;
  const int cells = width_of(item.text);
  const int column = static_cast<int>(int64_t{dx} * cells / item.width);
  const std::vector<size_t> edges = base::grapheme_edges(item.text);
  int width = 0;
  for (size_t i = 0; i + 1 < edges.size(); ++i) {
    width += width_of(std::string_view(item.text).substr(edges[i], edges[i + 1] - edges[i]));
    if (width > column)
      return ByteRange{item.range.start + edges[i], item.range.start + edges[i + 1]};
  }
  return std::nullopt;
}

bool is_plain_cell_text(std::string_view text) {
  const std::vector<size_t> edges = base::grapheme_edges(text);
  for (size_t i = 0; i + 1 < edges.size(); ++i) {
    base::DecodedChar character = base::decode_char(text.substr(edges[i]));
    if (character.length != edges[i + 1] - edges[i] ||
        brindle_terminal::char_width(character.code) != 1)
      return false;
  }
  return !text.empty();
}

}  // namespace corvel
