#include "corvel/formulas/take_snapshot.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <string_view>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/formulas/scanner.h"
#include "headless/terminal/terminal_text.h"

namespace corvel {
namespace {

using headless::ScreenCell;

// ---- Rows of the view ----

/// Whether a cell is text and nothing more, apart from its characters.
bool is_plain_look(const ScreenCell& cell, const ScreenColors& colors) {
  return !any(cell.flags & brindle_terminal::Flags::Hidden) &&
         colors.background_of(cell) == colors.background &&
         colors.text_of(cell) != colors.background;
}

bool looks_like(const ScreenCell& a, const ScreenCell& b) {
  return a.flags == b.flags && a.foreground == b.foreground && a.background == b.background;
}

/// As `headless::read_history_line` does it, so that a formula stays what it is when it scrolls.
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
  if (!row.wraps) read.text.resize(visible_end);
  return read;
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
void hide_input(std::vector<MathRow>& rows, size_t cursor) {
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
  const uint32_t width = metrics.cols * metrics.cell_width;
  const auto strip = static_cast<uint32_t>(std::ceil(button_strip_width * metrics.scale));
  const Rgb ink = layout.colors.foreground;
  MathSnapshot snapshot{.alt_screen = history.context().alternate_screen,
                        .mouse_mode = history.has_mouse_mode(),
                        .width_px = width > strip ? width - strip : 0,
                        .full_width_px = width,
                        .cell_width = static_cast<float>(metrics.cell_width),
                        .line_height = static_cast<float>(metrics.row_pitch),
                        .base_line = static_cast<float>(layout.base_line),
                        .font_px = metrics.font_size * metrics.scale,
                        .ink = static_cast<uint32_t>(ink.red << 16 | ink.green << 8 | ink.blue)};

  std::vector<MathRow> view;
  for (size_t row = 0; row < content.rows.size(); ++row) {
    const headless::RowMark mark = content.marks[row];
    const bool is_prompt = mark != headless::RowMark::None && mark != headless::RowMark::Bookmark;
    view.push_back(is_prompt ? MathRow{.text = "❯ ", .opaque = true}
                             : read_row(content.rows[row], layout.colors));
  }
  const headless::ScreenCursor& cursor = content.look.cursor;
  if (cursor.is_visible()) hide_input(view, static_cast<size_t>(*cursor.row));

  std::span<const MathRow> above = history.rows();
  const size_t extra =
      std::min(wanted > 0 ? wanted : rows_of_formula_above(view, above), above.size());
  snapshot.extra_rows = extra;
  snapshot.has_more_above = extra < above.size() && !ends_search(above[above.size() - extra - 1]);
  if (cursor.is_visible()) snapshot.cursor_row = static_cast<int>(extra) + *cursor.row;

  snapshot.rows.assign(above.end() - static_cast<std::ptrdiff_t>(extra), above.end());
  std::ranges::move(view, std::back_inserter(snapshot.rows));
  const std::span<MathRow> rows(snapshot.rows);
  // Whether the first of the lines above stands in a code block shows at their end.
  for (CodeFence guess : {CodeFence{}, CodeFence{'`', 3}, CodeFence{'~', 3}}) {
    if (follow_code(rows.first(extra), guess).is_open() == history.fence().is_open()) break;
  }
  follow_code(rows.subspan(extra), snapshot.alt_screen ? CodeFence() : history.fence());
  return snapshot;
}

}  // namespace corvel
