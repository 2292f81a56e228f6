/*
 * Lays a Markdown preview out in rows and answers what is at a place in it. `form_of_line` tells
 * the row table how to wrap each line and, for tables that are too wide, cuts their cells into
 * pieces that are kept beside the rows. `row`, `row_at` and `form` must agree on those pieces, as
 * several rows then show the same line. Offsets are those in the preview's text; `source_of` and
 * `offset_from` translate from and to the Markdown source. Nearly all lookups are binary searches,
 * so the preview's spans have to be sorted.
 */
#include "corvel/reader/preview_document.h"

#include <algorithm>
#include <utility>

#include "corvel/reader/columns.h"
#include "corvel/reader/style_runs.h"

namespace corvel {

using markdown::Align;

/// A table that is wider is cut, and no cell behind it is drawn.
static constexpr size_t widest_table = 512;

// The parameters `file` and `preview` have been moved from by the time `rows_` is made, which is
// why it reads the members instead.
PreviewDocument::PreviewDocument(std::shared_ptr<const FileText> file, const DocumentLayout& layout,
                                 std::shared_ptr<const MarkdownPreview> preview,
                                 const Highlighting& highlighting)
    : Document(std::move(file), ViewMode::Preview, layout),
      preview_(std::move(preview)),
      highlighting_(highlighting),
      rows_(preview_->text, {.is_truncated = this->file->is_truncated(),
                             .form_of_line = [this](Range line) { return form_of_line(line); }}) {}

std::shared_ptr<const Document> PreviewDocument::laid_out(const DocumentLayout& layout) const {
  auto folds = [](const DocumentLayout& layout) {
    return layout.preview ? layout.preview->folds : nullptr;
  };
  // Folding changes the text, so other folds need a new preview, while a mere change of width
  // keeps this one and only makes the rows anew. The pointers are compared, not the sets: an equal
  // set in another place counts as a change.
  if (folds(layout) != folds(this->layout))
    return make_document(file, ViewMode::Preview, layout, highlighting_);
  return std::make_shared<PreviewDocument>(file, layout, preview_, highlighting_);
}

// ---- Rows ----

/// The one of some sorted spans that holds a place; null where none does.
template <class T, class Text>
static const T* find_around(const std::vector<T>& spans, size_t place, Text text) {
  // Finds the first span that ends behind the place and then checks that it has begun. With spans
  // 0–5 and 8–10, place 5 finds the second, which starts too late, so the result is null. The
  // spans must not overlap.
  auto found = std::ranges::upper_bound(spans, place, {},
                                        [&](const T& each) { return std::invoke(text, each).end; });
  return found != spans.end() && std::invoke(text, *found).contains(place) ? &*found : nullptr;
}

const PreviewTable* PreviewDocument::table_at(size_t offset) const {
  return find_around(preview_->tables, offset, &PreviewTable::text);
}

std::span<const PreviewSpan> PreviewDocument::cells_of(const PreviewTable& table,
                                                       Range line) const {
  // A cell belongs to the line in which it starts. Empty cells are found, too, since the borders
  // give each a start of its own.
  auto first = std::ranges::lower_bound(table.cells, line.start, {}, &PreviewSpan::start);
  auto last = std::ranges::lower_bound(first, table.cells.end(), line.end, {}, &PreviewSpan::start);
  return {first, last};
}

LineForm PreviewDocument::form_of_line(Range line) {
  const std::vector<const PreviewCallout*> callouts = preview_->callouts_at(line.start);
  LineForm form{.wrap_columns = layout.wrap_columns};
  // Each callout takes 3 columns: 80 columns within two callouts leave 74. The inner `min` keeps
  // the subtraction from wrapping in very narrow windows, and at least 1 column remains.
  const size_t all = layout.preview ? layout.preview->columns : widest_table;
  // Each callout has a margin.
  const size_t width = std::max<size_t>(all - std::min(all, 3 * callouts.size()), 1);
  if (const PreviewTable* table = table_at(line.start)) {
    size_t limit = std::min(layout.wrap_columns.value_or(widest_table), widest_table);
    if (!callouts.empty()) limit = std::min(limit, width);
    // A table that fits is one row per line and is never wrapped; `form` pads its cells.
    if (table->width <= limit) return {.whole_rows = 1, .whole_columns = table->width};
    return form_of_table_line(*table, line, width);
  }
  if (!callouts.empty()) {
    const bool is_title = line.start < callouts.back()->title_end;
    // In a callout lines wrap at its own width, even if the layout wraps nothing. A title has 4
    // columns less: 74 leave 70, and a width of 3 still leaves 1.
    form.wrap_columns = is_title ? std::max<size_t>(width, 5) - 4 : width;
  }
  form.is_code = find_around(preview_->code, line.start, std::identity()) != nullptr;
  form.is_prose = !form.is_code;
  auto indent =
      std::ranges::lower_bound(preview_->indents, line.start, {}, &MarkdownPreview::Indent::start);
  // The builder notes an indent exactly where its line starts, so only an equal offset belongs to
  // this line.
  if (indent != preview_->indents.end() && indent->start == line.start)
    form.indent = indent->columns;
  return form;
}

// ---- Tables that are too wide ----

size_t PreviewDocument::cut_cell(PreviewSpan cell, size_t columns) {
  const std::string_view text = preview_->text;
  const size_t first = pieces_.size();
  // The loop runs at least once, so an empty cell has one empty piece too. Others rely on this
  // when they take the last piece of a cell.
  size_t at = cell.start;
  do {
    const std::string_view rest = text.substr(at, cell.end - at);
    size_t length = column_to_byte(rest, columns).bytes, next = length;
    if (length < rest.size()) {
      // The byte behind the piece is looked at as well, so a word that just fits isn't broken. At
      // 9 columns "buy fresh milk" gives "buy fresh"; at 8 it gives "buy". The blank itself is in
      // neither piece. A blank at the very front is no place to break, as the piece would be
      // empty.
      const size_t blank = rest.substr(0, length + 1).find_last_of(" \t");
      if (blank != rest.npos && blank > 0) length = blank, next = blank + 1;
    }
    pieces_.push_back({static_cast<uint32_t>(at), static_cast<uint32_t>(at + length)});
    at += next;
  } while (at < cell.end);
  return pieces_.size() - first;
}

LineForm PreviewDocument::form_of_table_line(const PreviewTable& table, Range line, size_t width) {
  const size_t share = width / std::max<size_t>(table.columns.size(), 1);
  // Three columns of each share go to the border: a width of 74 for 3 columns gives shares of 24
  // and cells of 21. However many columns there are, a cell keeps at least 1.
  const size_t columns = std::max<size_t>(share, 4) - 3;
  const PreviewSpan text{static_cast<uint32_t>(line.start), static_cast<uint32_t>(line.end)};
  // Lines, cells and pieces lie in three flat lists. A line stores its first cell and a cell its
  // first piece, and each ends where the next begins. So the line is added before its cells, and
  // lines must come in ascending order for `cut_line_at`.
  cut_lines_.push_back(
      {text, static_cast<uint32_t>(cut_cells_.size()), static_cast<uint32_t>(columns)});
  size_t height = 1;
  for (PreviewSpan cell : cells_of(table, line)) {
    cut_cells_.push_back(static_cast<uint32_t>(pieces_.size()));
    // The line is as high as its cell with the most pieces.
    height = std::max(height, cut_cell(cell, columns));
  }
  return {.whole_rows = height, .whole_columns = std::min(width, widest_table)};
}

const PreviewDocument::CutLine* PreviewDocument::cut_line_at(size_t offset) const {
  auto after = std::ranges::upper_bound(cut_lines_, offset, {},
                                        [](const CutLine& line) { return line.text.start; });
  // The place behind the line is one of it, too.
  return after != cut_lines_.begin() && offset <= after[-1].text.end ? &after[-1] : nullptr;
}

size_t PreviewDocument::cell_count(const CutLine& line) const {
  // Compares addresses and reads the next element, so `line` must be the one in `cut_lines_`,
  // never a copy.
  const bool is_last = &line == &cut_lines_.back();
  return (is_last ? cut_cells_.size() : (&line)[1].first_cell) - line.first_cell;
}

std::span<const PreviewSpan> PreviewDocument::pieces_of(size_t cell) const {
  const size_t first = cut_cells_[cell];
  // `cell` counts through the cells of all cut lines, not just of one.
  const size_t end = cell + 1 < cut_cells_.size() ? cut_cells_[cell + 1] : pieces_.size();
  return std::span(pieces_).subspan(first, end - first);
}

Row PreviewDocument::row(size_t index) const {
  Row row = rows_.row(index);
  // All rows of such a line begin where it does.
  if (const CutLine* line = cut_line_at(row.text.start)) {
    // Each of these rows carries the text of the whole line; which part it shows is told by
    // `form`.
    row.text.end = line->text.end;
  } else if (!row.is_code && rows_.row(index + 1).is_continuation &&
             preview_->text[row.text.end - 1] == ' ') {
    --row.text.end;  // between two words, and under a link it would be seen
  }
  return row;
}

size_t PreviewDocument::row_at(size_t offset) const {
  const size_t index = rows_.row_at(offset);
  const CutLine* line = cut_line_at(offset);
  if (!line) return index;
  const size_t first = *rows_.row_of_line(rows_.row(index).line);
  for (size_t i = 0; i < cell_count(*line); ++i) {
    const std::span<const PreviewSpan> pieces = pieces_of(line->first_cell + i);
    // A border counts for the cell behind it, since it lies beyond the end of the one before.
    if (offset > pieces.back().end) continue;
    // The first piece that ends at or behind the offset. With pieces 10–19 and 20–24, offset 22 is
    // in the second, so one row below the line's first.
    auto piece = std::ranges::lower_bound(pieces, offset, {}, &PreviewSpan::end);
    return first + static_cast<size_t>(piece - pieces.begin());
  }
  // Behind the last cell there is only the border and the line feed.
  return first;
}

// ---- What a row looks like ----

void PreviewDocument::add_styles(const Row& row, std::string_view, StyleRuns& runs) const {
  add_runs_of_row(preview_->runs, row.text, runs);
}

RowForm PreviewDocument::form(size_t index) const {
  const Row row = rows_.row(index);
  const size_t start = row.text.start;
  RowForm form;
  const std::vector<const PreviewCallout*> callouts = preview_->callouts_at(start);
  for (const PreviewCallout* callout : callouts) form.callouts.push_back(callout->accent);
  if (!callouts.empty()) {
    form.is_title = start < callouts.back()->title_end;
    form.names_type = form.is_title && callouts.back()->names_type;
  }
  if (const CutLine* line = cut_line_at(start)) {
    const size_t step = index - *rows_.row_of_line(row.line);
    // No more cells than 512 columns can show, plus one that may be cut: cells of 1 column take 4
    // with their border, which makes 129. A row of a table with thousands of columns thus stays
    // cheap.
    const size_t count = std::min(cell_count(*line), widest_table / (line->cell_columns + 3) + 1);
    for (size_t i = 0; i < count; ++i) {
      const std::span<const PreviewSpan> pieces = pieces_of(line->first_cell + i);
      const PreviewSpan end{pieces.back().end, pieces.back().end};
      // A cell with fewer pieces than the line has rows is blank from there on: an empty piece at
      // its end.
      const PreviewSpan piece = step < pieces.size() ? pieces[step] : end;
      form.cells.push_back({{piece.start, piece.end}, line->cell_columns});
    }
    return form;
  }
  if (const PreviewTable* table = table_at(start)) {
    size_t column = 0;
    for (PreviewSpan cell : cells_of(*table, row.text)) {
      // Read before `column` is moved on below.
      const Align align = table->columns[column];
      const std::string_view text = preview_->text;
      // Never below zero, as the column is as wide as its widest cell.
      const size_t blanks =
          table->widths[column++] - text_columns(text.substr(cell.start, cell.end - cell.start));
      // An odd number of blanks can't be halved: of 5 around a centred cell, 2 go before and 3
      // behind.
      const size_t before = align == Align::Right    ? blanks
                            : align == Align::Center ? blanks / 2
                                                     : 0;
      if (before > 0) form.paddings.push_back({cell.start, before});
      if (blanks > before) form.paddings.push_back({cell.end, blanks - before});
    }
    return form;
  }
  if (row.is_continuation) {
    // Below the first words, which stand behind a bar or marker.
    constexpr size_t marker_columns = 2;
    // As wide as the marker or bar that the first row starts with, so that the words line up. Code
    // is left as it is.
    if (!callouts.empty() && !row.is_code) form.indent = marker_columns;
    return form;
  }
  auto indent =
      std::ranges::lower_bound(preview_->indents, start, {}, &MarkdownPreview::Indent::start);
  if (indent != preview_->indents.end() && indent->start == start) form.indent = indent->columns;
  return form;
}

// ---- Copying ----

std::string PreviewDocument::copy(Range items, Side) const {
  const std::string_view text = preview_->text;
  std::string copied;
  size_t at = items.start;
  // Skips the tables that end at or before the selection.
  auto table = std::ranges::upper_bound(preview_->tables, at, {},
                                        [](const PreviewTable& each) { return each.text.end; });
  for (; table != preview_->tables.end() && table->text.start < items.end; ++table) {
    if (table->text.start > at) {
      copied += text.substr(at, table->text.start - at);
      at = table->text.start;
    }
    const size_t end = std::min<size_t>(table->text.end, items.end);
    // Whether a row of the table ends between what was copied last and the given place.
    auto has_feed = [&](size_t end) { return text.substr(at, end - at).contains('\n'); };
    bool has_cell = false;
    auto cell = std::ranges::lower_bound(table->cells, at, {}, &PreviewSpan::end);
    for (; cell != table->cells.end() && cell->start < end; ++cell) {
      // Of a cell that ends here, nothing is selected.
      if (cell->end == at && cell->start < at) continue;
      const size_t start = std::max<size_t>(cell->start, at);
      // The first and last cell may be selected only in part.
      const size_t last = std::min<size_t>(cell->end, end);
      if (has_feed(start)) {
        // A new row takes a line feed instead of a tab, so the two never come together.
        copied += '\n';
      } else if (has_cell) {
        copied += '\t';
      }
      copied += text.substr(start, last - start);
      at = last;
      has_cell = true;
    }
    // The last row's line feed is copied only if the selection reaches beyond it.
    if (has_feed(end)) copied += '\n';
    at = end;
  }
  copied += text.substr(at, items.end - at);
  return copied;
}

// ---- Places ----

size_t PreviewDocument::source_of(size_t offset) const {
  using Origin = MarkdownPreview::Origin;
  // The last origin that is shown at or before the offset; the result is exact to a line of the
  // source, not to a character. Before the first origin it is 0.
  auto after = std::ranges::upper_bound(preview_->origins, offset, {}, &Origin::shown);
  return after == preview_->origins.begin() ? 0 : after[-1].source;
}

size_t PreviewDocument::offset_from(size_t source) const {
  using Origin = MarkdownPreview::Origin;
  // A source line that isn't shown, such as one in a folded callout, leads to the next one that
  // is, or else to the end of the text.
  auto origin = std::ranges::lower_bound(preview_->origins, source, {}, &Origin::source);
  return origin == preview_->origins.end() ? preview_->text.size() : origin->shown;
}

std::optional<size_t> PreviewDocument::row_of_line(uint64_t line) const {
  const std::string_view source = file->text();
  size_t start = 0;
  for (; line > 1; --line) {
    const size_t feed = source.find('\n', start);
    if (feed == source.npos) return std::nullopt;
    start = feed + 1;
  }
  return row_at(offset_from(start));
}

std::optional<std::string> PreviewDocument::link_at(size_t offset) const {
  // Works because links are stored when they end and don't overlap.
  const PreviewLink* link = find_around(preview_->links, offset, &PreviewLink::text);
  if (!link) return std::nullopt;
  return preview_->targets.substr(link->target.start, link->target.end - link->target.start);
}

std::optional<Range> PreviewDocument::cell_at(size_t offset) const {
  const PreviewTable* table = table_at(offset);
  if (!table) return std::nullopt;
  // Unlike `find_around`, this takes the place right behind a cell as part of it, so an empty cell
  // can be found as well. On a border away from any cell the next one starts too late, and the
  // result is null.
  auto cell = std::ranges::lower_bound(table->cells, offset, {}, &PreviewSpan::end);
  if (cell == table->cells.end() || cell->start > offset) return std::nullopt;
  return Range{cell->start, cell->end};
}

std::optional<size_t> PreviewDocument::fold_at(size_t offset) const {
  const std::vector<const PreviewCallout*> callouts = preview_->callouts_at(offset);
  // Only the title of the innermost callout folds it, not the text below.
  const bool can_fold =
      !callouts.empty() && callouts.back()->can_fold && offset < callouts.back()->title_end;
  // The place in the source is what `Folds` holds, and it stays the same when folding changes the
  // preview's text.
  return can_fold ? std::optional<size_t>(callouts.back()->source) : std::nullopt;
}

std::optional<size_t> PreviewDocument::next_fold(size_t offset) const {
  const std::vector<PreviewCallout>& callouts = preview_->callouts;
  // An offset within a title finds that very callout, if it folds. Behind the last one the result
  // is null; the search doesn't start over at the top.
  auto next = std::ranges::upper_bound(callouts, offset, {}, &PreviewCallout::title_end);
  next = std::find_if(next, callouts.end(), std::mem_fn(&PreviewCallout::can_fold));
  return next == callouts.end() ? std::nullopt : std::optional<size_t>(next->source);
}

std::optional<size_t> PreviewDocument::row_of_anchor(std::string_view name) const {
  std::optional<size_t> offset = preview_->anchors.find(name);
  return offset ? std::optional(row_at(*offset)) : std::nullopt;
}

}  // namespace corvel
