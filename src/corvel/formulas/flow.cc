#include "corvel/formulas/flow.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/trim.h"
#include "base/unicode/graphemes.h"
#include "corvel/formulas/keep_apart.h"
#include "corvel/formulas/line_flow.h"
#include "corvel/formulas/lines_around.h"
#include "corvel/formulas/scanner.h"

namespace corvel {
namespace {

// ---- Formulas ----

/// The colour of a formula: that of its source, if it has one. None where a part of that is struck
/// out or marked, which has to be seen: diffs of words and searches use the terminal's 16 colours.
std::optional<uint32_t> ink_of(ByteRange span, const JoinedRows& rows) {
  using brindle_terminal::Flags;
  const ScreenColors& colors = rows.snapshot.colors;
  std::optional<Rgb> ink;
  std::optional<int> mark;
  for (auto look = std::ranges::upper_bound(rows.looks, span.start, {}, &TextLook::end);
       look != rows.looks.end() && !span.is_empty(); ++look) {
    const ByteRange part{std::exchange(span.start, look->end), std::min(look->end, span.end)};
    if (base::is_blank(rows.part(part))) continue;
    if (any(look->cell.flags & Flags::Strike)) return std::nullopt;
    Rgb own = colors.text_of(look->cell);
    if (any(look->cell.flags & Flags::Dim)) own = dimmed(own, colors.background);
    ink = ink.value_or(own) == own ? own : colors.foreground;
    const auto [rgb, source, index] = look->cell.foreground;
    const int own_mark = source == headless::ColorSource::Theme && index < 16 ? index : -1;
    if (mark.value_or(own_mark) != own_mark) return std::nullopt;
    mark = own_mark;
  }
  const Rgb color = ink.value_or(colors.foreground);
  return uint32_t{color.red} << 16 | uint32_t{color.green} << 8 | color.blue;
}

/// The rows that a formula shares with no text; none for one within a line.
RowRange own_rows_of(const JoinedRows& rows, const MathSpan& span) {
  if (!span.is_display) return {};
  const ByteRange first = rows.line_at(span.start);
  const ByteRange last = rows.line_at(span.end - 1);
  const bool has_text_before = !base::is_blank(rows.part({first.start, span.start}));
  const bool has_text_behind = !base::is_blank(rows.part({span.end, last.end}));
  return {has_text_before ? rows.row_of(first.end) + 1 : rows.row_of(first.start),
          has_text_behind ? rows.row_of(last.start) : rows.row_of(last.end) + 1};
}

/// A row belongs to a paragraph unless it's blank and begins a line of its own.
bool belongs_to_paragraph(const JoinedRows& rows, size_t row) {
  const MathRow& own = rows.snapshot.rows[row];
  return !base::is_blank(own.text) || own.wrapped ||
         (row > rows.range.first && rows.snapshot.rows[row - 1].wrapped);
}

/// A formula's own rows and the blank ones right above and below them, into which it may reach.
RowRange with_blank_rows(RowRange own, const JoinedRows& rows) {
  if (own.first > rows.range.first && !belongs_to_paragraph(rows, own.first - 1)) --own.first;
  if (own.end < rows.range.end && !belongs_to_paragraph(rows, own.end)) ++own.end;
  return own;
}

/// The largest picture of a formula that has room in its own rows and the blank ones beside them.
const FormulaImage* largest_image(const FormulaImage* image, RowRange own, const JoinedRows& rows) {
  const RowRange around = with_blank_rows(own, rows);
  const int height = rows.snapshot.row_top(around.end) - rows.snapshot.row_top(around.first);
  while (image && ink_height(*image) > height) image = image->low.get();
  return image;
}

std::vector<MathSpan> spans_outside_of_code(const JoinedRows& rows) {
  std::vector<MathSpan> spans;
  auto is_code = [&](size_t row) { return rows.snapshot.rows[row].is_code; };
  for (size_t first = rows.range.first, end = first; first < rows.range.end; first = end) {
    while (end < rows.range.end && is_code(end) == is_code(first)) ++end;
    if (is_code(first)) continue;
    const size_t start = rows.start_of(first);
    for (const MathSpan& span : scan_spans(rows.part({start, rows.start_of(end) - 1})))
      spans.push_back({start + span.start, start + span.end, span.is_display});
  }
  return spans;
}

/// The formulas that have pictures. None at all if there are too many.
std::vector<ShownSpan> shown_spans(FormulaCache& cache, const JoinedRows& rows, Room room,
                                   Formulas& formulas) {
  constexpr size_t most_spans = 1024;
  constexpr uint64_t most_pixels = 8 << 20;
  const MathSnapshot& snapshot = rows.snapshot;
  const std::vector<MathSpan> spans = spans_outside_of_code(rows);
  if (spans.size() > most_spans) return {};

  std::vector<ShownSpan> shown;
  uint64_t pixels = 0;
  for (const MathSpan& span : spans) {
    const std::optional<uint32_t> ink = ink_of({span.start, span.end}, rows);
    if (!ink) continue;
    auto get = [&](bool is_display) {
      FormulaKey key{.source = std::string(rows.part({span.start + 2, span.end - 2})),
                     .font_px = snapshot.font_px,
                     .ink = *ink,
                     .is_display = is_display,
                     .row_height = snapshot.row_height(),
                     .free_edge = snapshot.free_edge()};
      formulas.push_back(cache.get(std::move(key)));
      const std::shared_ptr<const Formula>& formula = formulas.back();
      return SizedFormula{formula, formula->image ? &*formula->image : nullptr};
    };
    ShownSpan next{.range = {span.start, span.end}, .own_rows = own_rows_of(rows, span)};
    const bool is_alone = !next.own_rows.is_empty();
    if (!is_alone && rows.line_at(span.start).end < span.end) continue;
    // Also for one of its own, before it's needed: text may come closer.
    next.in_line = get(false);
    if (is_alone) next.large = get(true);
    const FormulaImage* image = is_alone ? next.large.image : next.in_line.image;
    if (!image) continue;
    pixels += uint64_t{image->width} * image->height;
    if (is_alone && room != Room::Below)
      next.large.image = largest_image(image, next.own_rows, rows);
    shown.push_back(std::move(next));
  }
  if (pixels > most_pixels) shown.clear();
  return shown;
}

// ---- Rows ----

/// The paragraphs around the formulas.
RowRange rows_around(std::span<const ShownSpan> spans, const JoinedRows& rows) {
  RowRange around{rows.row_of(spans.front().range.start),
                  rows.row_of(spans.back().range.end - 1) + 1};
  while (around.first > rows.range.first && belongs_to_paragraph(rows, around.first - 1))
    --around.first;
  while (around.end < rows.range.end && belongs_to_paragraph(rows, around.end)) ++around.end;
  for (const ShownSpan* span : {&spans.front(), &spans.back()}) {
    if (span->own_rows.is_empty()) continue;
    const RowRange own = with_blank_rows(span->own_rows, rows);
    around = {std::min(around.first, own.first), std::max(around.end, own.end)};
  }
  return around;
}

ByteRange lines_in_view(const JoinedRows& rows) {
  auto own = [&](size_t row) { return std::clamp(row, rows.range.first, rows.range.end - 1); };
  return {rows.line_at(rows.start_of(own(rows.snapshot.view_row))).start,
          rows.line_at(rows.start_of(own(rows.snapshot.view_end - 1))).end};
}

/// Fills the rows from top to bottom.
class Flow {
 public:
  Flow(const JoinedRows& rows, std::span<const ShownSpan> spans, Room room)
      : rows_(rows), spans_(spans), room_(room) {}

  std::vector<FlowItem> set(ByteRange text) {
    for (size_t first = 0, end = 0; first < spans_.size(); first = end) {
      end = end_of_group(first);
      for (FlowItem& formula : set_group(spans_.subspan(first, end - first))) {
        set_lines({text.start, formula.range.start});
        text.start = formula.range.end;
        items_.push_back(std::move(formula));
      }
    }
    set_lines(text);
    return std::move(items_);
  }

 private:
  size_t end_of_group(size_t first) const;
  std::vector<FlowItem> set_group(std::span<const ShownSpan> group);
  enum class Size { Large, Small };
  std::optional<FlowItem> set_alone(const ShownSpan& span, Size size);
  std::optional<int> top_of_large(const FormulaImage& image, RowRange own, int wanted) const;
  void set_lines(ByteRange text);
  /// Whether a line is in view, or right beside it: its formulas may take room from those in view.
  bool is_near_view(ByteRange line) const {
    return line.start <= in_view_.end + 1 && line.end + 1 >= in_view_.start;
  }

  const JoinedRows& rows_;
  const MathSnapshot& snapshot_ = rows_.snapshot;
  const std::span<const ShownSpan> spans_;
  const Room room_;
  /// The lines that are seen, also where they begin above the view or end below it.
  const ByteRange in_view_ = lines_in_view(rows_);
  std::vector<FlowItem> items_;
  /// How far down the last large formula reaches, in pixels.
  int ink_end_ = std::numeric_limits<int>::min() / 2;
};

/// Formulas of their own that stand right below each other are a group.
size_t Flow::end_of_group(size_t first) const {
  size_t end = first + 1;
  while (end < spans_.size() && !spans_[end].own_rows.is_empty() &&
         spans_[end].own_rows.first == spans_[end - 1].own_rows.end)
    ++end;
  return end;
}

/// All of them large, or as many as possible small: they are to look alike. Those that have no
/// room stay text. Of a long group nobody knows the other end: it's small.
std::vector<FlowItem> Flow::set_group(std::span<const ShownSpan> group) {
  constexpr size_t most_rows = lines_around_view / 2;
  std::vector<FlowItem> items;
  if (group.back().own_rows.end - group.front().own_rows.first <= most_rows) {
    const int ink_end = ink_end_;
    for (const ShownSpan& span : group) {
      if (auto item = set_alone(span, Size::Large)) items.push_back(*std::move(item));
    }
    if (items.size() == group.size()) return items;
    ink_end_ = ink_end;
    items.clear();
  }
  for (const ShownSpan& span : group) {
    auto item = set_alone(span, Size::Small);
    if (!item) item = set_alone(span, Size::Large);
    if (item) items.push_back(*std::move(item));
  }
  return items;
}

std::optional<FlowItem> Flow::set_alone(const ShownSpan& span, Size size) {
  const SizedFormula& formula = size == Size::Large ? span.large : span.in_line;
  const RowRange own = span.own_rows;
  if (own.is_empty() || !formula.image) return std::nullopt;
  const FormulaImage& image = *formula.image;
  const int wanted =
      (snapshot_.row_top(own.first) + snapshot_.row_top(own.end) - ink_height(image)) / 2;
  const std::optional<int> top = size == Size::Large ? top_of_large(image, own, wanted)
                                                     : top_in_rows(span, own, wanted, snapshot_);
  if (!top) return std::nullopt;
  if (size == Size::Large) ink_end_ = *top + ink_height(image);
  FlowItem item = item_of(span.range, formula, *top);
  item.x = std::max(static_cast<int>(snapshot_.width_px) - item.width, 0) / 2;
  return item;
}

/// As near to `wanted` as there is room in its rows and the blank ones beside them.
std::optional<int> Flow::top_of_large(const FormulaImage& image, RowRange own, int wanted) const {
  const RowRange rows = with_blank_rows(own, rows_);
  const int highest = std::max(snapshot_.row_top(rows.first), ink_end_ + snapshot_.free_edge());
  const int lowest = room_ == Room::Below ? std::numeric_limits<int>::max()
                                          : snapshot_.row_top(rows.end) - ink_height(image);
  if (highest > lowest) return std::nullopt;
  return std::clamp(wanted, highest, lowest);
}

void Flow::set_lines(ByteRange text) {
  auto first_from = [&](size_t start) {
    return std::ranges::lower_bound(spans_, start, {},
                                    [](const ShownSpan& span) { return span.range.start; });
  };
  while (!text.is_empty()) {
    const ByteRange line{text.start, std::min(rows_.line_at(text.start).end, text.end)};
    text.start = line.end + 1;
    if (base::is_blank(rows_.part(line)) || !is_near_view(line)) continue;
    for (FlowItem& item : set_line(rows_, line, {first_from(line.start), first_from(line.end)}))
      items_.push_back(std::move(item));
  }
}

}  // namespace

std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         RowRange rows, Room room, Formulas& formulas) {
  const JoinedRows run(snapshot, rows);
  std::vector<ShownSpan> spans = shown_spans(cache, run, room, formulas);
  if (spans.empty()) return std::nullopt;
  const RowRange own = rows_around(spans, run);
  const ByteRange text{run.start_of(own.first), run.line_at(run.start_of(own.end - 1)).end};
  std::vector<FlowItem> items = Flow(run, spans, room).set(text);
  if (keep_apart(items, spans, snapshot)) items = Flow(run, spans, room).set(text);
  MathBlock block{.text = std::string(run.part(text)),
                  .items = std::move(items),
                  .first_row = own.first,
                  .end_row = own.end};
  if (std::ranges::none_of(block.items, [](auto& item) { return item.formula != nullptr; }))
    return std::nullopt;
  const int top = snapshot.drawn_top(own.first);
  for (FlowItem& item : block.items) {
    item.text = run.part(item.range);
    item.row = run.row_of(item.range.start);
    item.range = {item.range.start - text.start, item.range.end - text.start};
    // It goes with the row that it stands in.
    const auto row = static_cast<size_t>(item.baseline / snapshot.row_height());
    const int down = snapshot.drawn_top(row) - snapshot.row_top(row) - top;
    item.y += down;
    item.baseline += down;
  }
  return block;
}

// ---- Places in an item ----

int x_of(const FlowItem& item, size_t byte) {
  const int64_t before = width_of(std::string_view(item.text).substr(0, byte));
  return static_cast<int>(before * item.width / std::max(width_of(item.text), 1));
}

size_t byte_at(const FlowItem& text, int dx) {
  const std::vector<size_t> edges = base::grapheme_edges(text.text);
  return *std::ranges::min_element(edges, {},
                                   [&](size_t edge) { return std::abs(x_of(text, edge) - dx); });
}

}  // namespace corvel
