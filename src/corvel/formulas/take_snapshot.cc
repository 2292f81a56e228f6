#include "corvel/formulas/take_snapshot.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/formulas/find_blocks.h"
#include "corvel/formulas/scanner.h"
#include "corvel/screen/row_builder.h"
#include "headless/terminal/terminal_text.h"

namespace corvel {
namespace {

using headless::ScreenCell;

// ---- Rows ----

/// Whether a cell is text and nothing more, apart from its characters.
bool is_plain_look(const ScreenCell& cell, const ScreenColors& colors) {
  return !any(cell.flags & brindle_terminal::Flags::Hidden) &&
         colors.background_of(cell) == colors.background &&
         colors.text_of(cell) != colors.background;
}

/// What only moved the cursor leaves nothing behind.
void cut_text(MathRow& row, size_t end) {
  row.text.resize(end);
  while (row.looks.size() > 1 && row.looks[row.looks.size() - 2].end >= end) row.looks.pop_back();
  if (!row.looks.empty()) row.looks.back().end = end;
}

MathRow read_row(const headless::ScreenRow& row, const ScreenColors& colors) {
  const MathRow opaque{.opaque = true};
  MathRow read{.wrapped = row.wraps};
  size_t characters = 0;
  size_t visible_end = 0;
  const ScreenCell* checked = nullptr;
  for (const ScreenCell& cell : row.cells) {
    if (cell.is_spacer()) continue;
    if (!checked || !looks_like(cell, *checked)) {
      if (!is_plain_look(cell, colors)) return opaque;
      if (checked) read.looks.back().end = read.text.size();
      read.looks.push_back({.cell = look_of(cell)});
      checked = &cell;
    }
    if (++characters > headless::most_plain_characters || !headless::is_plain_char(cell.character))
      return opaque;
    base::append_char(read.text, cell.character);
    if (cell.character != U' ') visible_end = read.text.size();
    if (cell.extra == 0) continue;
    const headless::ScreenExtra& extra = row.extras[cell.extra - 1];
    characters += extra.zero_width.size();
    if (extra.hyperlink || !std::ranges::all_of(extra.zero_width, headless::is_plain_char))
      return opaque;
    for (char32_t mark : extra.zero_width) base::append_char(read.text, mark);
    visible_end = read.text.size();
  }
  cut_text(read, row.wraps ? read.text.size() : visible_end);
  return read;
}

/// Of a row that is no text of a program, because somebody typed in it.
MathRow command_row(bool wraps) {
  return {.text = "❯ ", .wrapped = wraps, .opaque = true};
}

// ---- Where a formula begins above the view ----

bool ends_search(const MathRow& row) {
  std::string_view text = base::trim(row.text);
  return row.opaque || text.empty() || CodeFence().take(text) || is_prompt_line(row.text);
}

/// What closes near the top of the view and doesn't open there; empty where there is nothing.
std::string_view unopened_delimiter(std::span<const MathRow> rows) {
  bool has_opener = false;
  for (const MathRow& row : rows) {
    if (ends_search(row)) return {};
    std::string_view text = base::trim(row.text);
    const size_t opener = text.find("\\[");
    const size_t closer = text.find("\\]");
    if (closer != std::string_view::npos)
      return opener == std::string_view::npos || opener > closer ? "\\[" : "";
    if (opener != std::string_view::npos) return {};
    if (text == "$$") return has_opener ? "" : "$$";
    has_opener |= text.starts_with("$$");
  }
  return {};
}

/// How many rows above the view belong to a formula that ends in it.
size_t rows_of_formula_above(std::span<const MathRow> view, std::span<const MathRow> above) {
  constexpr size_t most_rows = 16;
  const std::string_view opener = unopened_delimiter(view.first(std::min(view.size(), most_rows)));
  if (opener.empty()) return 0;
  for (size_t count = 1; count <= std::min(above.size(), most_rows); ++count) {
    const MathRow& row = above[above.size() - count];
    std::string_view text = base::trim(row.text);
    if (ends_search(row) || text.contains("\\]")) return 0;
    if (opener == "\\[" && text.contains(opener)) return count;
    if (opener == "$$" && text == opener) {
      const bool begins_paragraph =
          count == above.size() || above[above.size() - count - 1].is_blank();
      return begins_paragraph ? count : 0;
    }
  }
  return 0;
}

// ---- What belongs to all rows ----

/// From the line at which something is typed on there are no formulas. A prompt stays one: as in
/// other rows that can't be read, it's all that is left of them.
void hide_input(std::span<MathRow> rows, size_t cursor) {
  while (cursor > 0 && rows[cursor - 1].wrapped) --cursor;
  std::string_view text = base::trim(rows[cursor].text);
  std::string glyph;
  for (std::string_view sign : {"$", ">", "›", "▶", "❯", "➜"}) {
    if (text.starts_with(sign) && !text.starts_with("$$")) glyph = std::string(sign) + " ";
  }
  if (glyph.empty() && is_prompt_in_code(rows[cursor].text)) glyph = "$ ";
  for (size_t row = cursor; row < rows.size(); ++row) rows[row] = {.opaque = true};
  rows[cursor].text = std::move(glyph);
}

/// A command that is longer than its row goes on in the next ones.
void hide_commands(std::span<MathRow> rows) {
  for (size_t row = 1; row < rows.size(); ++row) {
    if (rows[row - 1].wrapped && is_prompt(rows[row - 1]))
      rows[row] = command_row(rows[row].wrapped);
  }
}

/// Tells each row the code block that it begins in, and gives the one behind the last.
CodeFence follow_code(std::span<MathRow> rows, CodeFence fence) {
  for (MathRow& row : rows) {
    if (is_prompt_in_code(row.text)) fence = {};
    row.fence = fence;
    fence.take(row.text);
  }
  return fence;
}

}  // namespace

MathSnapshot take_snapshot(const headless::ScreenContent& content, const HistoryAbove& history,
                           const FormulaLayout& layout, size_t wanted) {
  const CellMetrics& metrics = layout.metrics;
  MathSnapshot snapshot{.alt_screen = history.context().alternate_screen,
                        .mouse_mode = history.has_mouse_mode(),
                        .width_px = metrics.cols * metrics.cell_width,
                        .cell_width = static_cast<float>(metrics.cell_width),
                        .line_height = static_cast<float>(metrics.row_pitch),
                        .base_line = static_cast<float>(layout.base_line),
                        .font_px = metrics.font_size * metrics.scale,
                        .colors = layout.colors};

  std::vector<MathRow>& rows = snapshot.rows;
  size_t line = history.count() - history.lines().size();
  auto add = [&](const headless::ScreenRow& row) {
    rows.push_back(history.is_command(line++) ? command_row(row.wraps)
                                              : read_row(row, layout.colors));
  };
  std::ranges::for_each(history.lines(), add);
  const size_t view_row = rows.size();
  std::ranges::for_each(content.rows, add);

  const std::span<MathRow> above = std::span(rows).first(view_row);
  const std::span<MathRow> view = std::span(rows).subspan(view_row);
  // Whether the first of the lines above stands in a code block shows at their end.
  for (CodeFence guess : {CodeFence{}, CodeFence{'`', 3}, CodeFence{'~', 3}}) {
    if (follow_code(above, guess).is_open() == history.fence().is_open()) break;
  }
  follow_code(view, snapshot.alt_screen ? CodeFence() : history.fence());
  hide_commands(rows);
  const headless::ScreenCursor& cursor = content.look.cursor;
  if (cursor.is_visible()) hide_input(rows, view_row + static_cast<size_t>(*cursor.row));

  const size_t extra =
      std::min(wanted > 0 ? wanted : rows_of_formula_above(view, above), above.size());
  snapshot.extra_rows = extra;
  snapshot.shows_extra_rows = wanted > 0;
  snapshot.has_more_above = extra < above.size() && !ends_search(above[above.size() - extra - 1]);
  if (cursor.is_visible()) snapshot.cursor_row = static_cast<int>(extra) + *cursor.row;
  rows.erase(rows.begin(), rows.end() - static_cast<std::ptrdiff_t>(extra + view.size()));
  return snapshot;
}

}  // namespace corvel
