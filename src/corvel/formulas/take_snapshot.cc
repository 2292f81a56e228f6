#include "corvel/formulas/take_snapshot.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/ascii.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/formulas/line_kinds.h"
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

/// Most rows end with blanks that all look like the first of them.
std::span<const ScreenCell> without_tail(const headless::ScreenRow& row) {
  std::span<const ScreenCell> cells = row.cells;
  while (!row.wraps && cells.size() > 1 && cells.back().character == U' ' &&
         cells.back() == cells[cells.size() - 2])
    cells = cells.first(cells.size() - 1);
  return cells;
}

MathRow read_row(const headless::ScreenRow& row, const ScreenColors& colors) {
  const MathRow opaque{.opaque = true};
  MathRow read{.wrapped = row.wraps};
  const std::span<const ScreenCell> cells = without_tail(row);
  read.text.reserve(cells.size());
  size_t characters = 0;
  size_t visible_end = 0;
  const ScreenCell* checked = nullptr;
  for (const ScreenCell& cell : cells) {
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

/// Stands for a row in which somebody typed: it's no text of a program.
MathRow command_row(bool wraps) {
  return {.text = "❯ ", .wrapped = wraps, .opaque = true};
}

// ---- What belongs to all rows ----

/// From the line at which something is typed on there are no formulas. A prompt stays one: as in
/// other rows that can't be read, it's all that is left of them.
void hide_input(std::span<MathRow> rows, size_t cursor) {
  while (cursor > 0 && rows[cursor - 1].wrapped) --cursor;
  const std::string_view text = base::trim(rows[cursor].text);
  constexpr std::string_view signs[] = {"$", ">", "›", "▶", "❯", "➜"};
  const bool has_sign =
      std::ranges::any_of(signs, [&](std::string_view sign) { return text.starts_with(sign); });
  const bool is_prompt = (has_sign && !text.starts_with("$$")) || is_prompt_in_code(text);
  std::ranges::fill(rows.subspan(cursor), MathRow{.opaque = true});
  if (is_prompt) rows[cursor] = command_row(false);
}

/// Nobody knows what a program that fills the screen has left out above it. The first line around
/// code tells whether that ends there or begins: text has blank lines on its side of them.
CodeFence fence_above(std::span<const MathRow> rows) {
  for (size_t row = 0; row < rows.size(); ++row) {
    CodeFence fence;
    if (!fence.take(rows[row].text)) continue;
    const bool is_end = base::trim(rows[row].text).size() == fence.length && row > 0 &&
                        !rows[row - 1].is_blank() && row + 1 < rows.size() &&
                        rows[row + 1].is_blank();
    return is_end ? fence : CodeFence();
  }
  return {};
}

/// Whoever reads back in tmux has "[12/345]" in the upper right corner. It would look like an
/// editor, with the cursor somewhere in the text.
bool tells_how_far_back(const headless::ScreenContent& content) {
  if (content.rows.empty()) return false;
  constexpr size_t longest = 20;
  const std::span<const ScreenCell> cells = content.rows.front().cells;
  std::u32string signs;
  for (const ScreenCell& cell : cells.last(std::min(cells.size(), longest))) {
    if (!base::is_digit(cell.character)) signs += cell.character;
  }
  return signs.ends_with(U"[/]");
}

/// Finds code blocks, and commands that are longer than their row: only the beginning of a line
/// tells what it is. `fence` is the code block that the first one begins in.
void mark_lines(std::span<MathRow> rows, CodeFence fence) {
  for (size_t row = 0; row < rows.size();) {
    const std::string_view text = rows[row].text;
    if (is_prompt_in_code(text)) fence = {};
    const bool is_code = fence.take(text);
    const bool is_command = !is_code && is_prompt_line(text);
    rows[row].is_code = is_code;
    while (rows[row++].wrapped && row < rows.size()) {
      if (is_command) rows[row] = command_row(rows[row].wrapped);
      rows[row].is_code = is_code;
    }
  }
}

}  // namespace

MathSnapshot take_snapshot(const headless::ScreenContent& content, const LinesAround& lines,
                           const FormulaLayout& layout) {
  const CellMetrics& metrics = layout.metrics;
  const size_t view_row = lines.above().size();
  const size_t view_end = view_row + content.rows.size();
  const bool has_alternate_screen = lines.has_alternate_screen();
  const bool is_read_back = has_alternate_screen && tells_how_far_back(content);
  MathSnapshot snapshot{.view_row = view_row,
                        .view_end = view_end,
                        .first_line = lines.first_line(),
                        .alt_screen = has_alternate_screen && !is_read_back,
                        .mouse_mode = lines.has_mouse_mode(),
                        .width_px = metrics.cols * metrics.cell_width,
                        .cell_width = static_cast<float>(metrics.cell_width),
                        .line_height = static_cast<float>(metrics.row_pitch),
                        .base_line = static_cast<float>(layout.base_line),
                        .font_px = metrics.font_size * metrics.scale,
                        .colors = layout.colors};

  std::vector<MathRow>& rows = snapshot.rows;
  rows.reserve(view_end + lines.below().size());
  for (std::span<const headless::ScreenRow> part :
       {std::span(lines.above()), std::span(content.rows), std::span(lines.below())}) {
    for (const headless::ScreenRow& row : part)
      rows.push_back(lines.is_command(rows.size()) ? command_row(row.wraps)
                                                   : read_row(row, layout.colors));
  }
  mark_lines(rows, has_alternate_screen ? fence_above(rows) : lines.fence());
  const headless::ScreenCursor& cursor = content.look.cursor;
  if (cursor.is_visible() && !is_read_back) {
    snapshot.cursor_row = static_cast<int>(view_row) + *cursor.row;
    hide_input(rows, static_cast<size_t>(snapshot.cursor_row));
  }
  return snapshot;
}

}  // namespace corvel
