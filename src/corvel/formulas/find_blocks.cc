/*
 * Cuts the rows of a snapshot into runs at those that are no text of a program, and has
 * layout_math_run() lay out each run. scan_end_row() first finds where input begins, and only rows
 * above it are looked through, from the bottom up. Where that leaves nothing in a full-screen
 * program, find_cursor_block() looks for a single formula above the cursor instead, under much
 * stricter rules.
 */
#include "corvel/formulas/find_blocks.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "base/control_chars.h"
#include "base/trim.h"
#include "corvel/formulas/line_kinds.h"

namespace corvel {
namespace {

bool is_within_limits(const MathSnapshot& snapshot) {
  // A NaN fails both comparisons and is turned away, too.
  auto is_between = [](float value, float least, float most) {
    return value >= least && value <= most;
  };
  constexpr size_t most_rows = 16384;
  constexpr size_t most_bytes = 2 << 20;
  if (!is_between(static_cast<float>(snapshot.width_px), 1, 32768) ||
      !is_between(snapshot.font_px, 2, 256) || !is_between(snapshot.cell_width, 0.5f, 512) ||
      !is_between(snapshot.line_height, 2, 512) || snapshot.rows.empty() ||
      snapshot.rows.size() > most_rows)
    return false;
  size_t bytes = 0;
  for (const MathRow& row : snapshot.rows) bytes += row.text.size();
  return bytes <= most_bytes;
}

bool is_full_screen(const MathSnapshot& snapshot) {
  return snapshot.alt_screen || snapshot.mouse_mode;
}

/// The first row below those that are looked through: where something is typed.
size_t scan_end_row(const MathSnapshot& snapshot) {
  const std::vector<MathRow>& rows = snapshot.rows;
  const bool has_cursor =
      snapshot.cursor_row >= 0 && static_cast<size_t>(snapshot.cursor_row) < rows.size();
  // Without a cursor among the rows, nothing is cut off on its account.
  const size_t cursor = has_cursor ? static_cast<size_t>(snapshot.cursor_row) : rows.size();
  size_t end = cursor;
  if (snapshot.alt_screen || (snapshot.mouse_mode && snapshot.cursor_row >= 0)) {
    // Headings, quotes and examples of a text that it shows look like prompts, too.
    auto is_input = [&](size_t row) {
      const std::string_view text = rows[row].text;
      const bool is_prompt = row == cursor
                                 ? is_prompt_line(text) && !base::trim(text).starts_with("# ")
                                 : is_prompt_in_code(text);
      return is_prompt || begins_input(text);
    };
    // Goes up from the cursor's row to the nearest input. With the cursor in row 20 and a prompt
    // in row 18, the scan ends at 18. Without any input it gives 0, which sends a full-screen
    // program to find_cursor_block(). The last loop then drops a line that wraps into the input,
    // as half of it would be misread.
    size_t row = std::min(cursor + 1, rows.size());
    while (row > 0 && !is_input(row - 1)) --row;
    if (row == 0) return 0;
    end = std::min(end, row - 1);
  }
  while (end > 0 && rows[end - 1].wrapped) --end;
  return end;
}

/// Whether the row is no text of a program: no formula reaches across it.
bool is_excluded_row(const MathSnapshot& snapshot, size_t index) {
  const MathRow& row = snapshot.rows.at(index);
  // These hold for each row; the looks of a prompt or a frame count only where a line begins.
  if (row.opaque || static_cast<int>(index) == snapshot.cursor_row || base::has_control(row.text))
    return true;
  const bool begins_line = index == 0 || !snapshot.rows[index - 1].wrapped;
  if (!begins_line) return false;  // "if n", and "> 5" in the next row
  return (!row.is_code && is_prompt_line(row.text)) ||
         (is_full_screen(snapshot) && (is_frame_line(row.text) || is_agent_tool_line(row.text)));
}

/// In a program that fills the screen: the formula that it has just printed above the place where
/// one types, with enough blank rows below it.
std::optional<MathBlock> find_cursor_block(FormulaCache& cache, const MathSnapshot& snapshot,
                                           Formulas& formulas) {
  const std::vector<MathRow>& rows = snapshot.rows;
  if (snapshot.cursor_row < 1 || static_cast<size_t>(snapshot.cursor_row) > rows.size())
    return std::nullopt;
  size_t blank_rows = 0;
  for (size_t last = static_cast<size_t>(snapshot.cursor_row); last-- > 0;) {
    if (rows[last].is_blank()) {
      ++blank_rows;
      continue;
    }
    // Text right above the cursor has no room below it; the search goes on above the next blank
    // row.
    if (blank_rows == 0) continue;
    std::string_view text = base::trim(rows[last].text);
    std::string_view opener = text.ends_with("\\]") ? "\\[" : text.ends_with("$$") ? "$$" : "";
    std::optional<size_t> first;
    if (!opener.empty() && !rows[last].wrapped && !is_excluded_row(snapshot, last)) {
      // "$$" alone both begins and ends with the opener, and "$$$$" is empty, so there has to be
      // more than four characters.
      if (text.starts_with(opener) && (opener == "\\[" || text.size() > 4)) first = last;
      constexpr size_t most_rows = 16;
      for (size_t row = last; !first && row-- > 0 && last - row <= most_rows;) {
        if (rows[row].wrapped || rows[row].is_blank() || is_excluded_row(snapshot, row)) break;
        if (base::trim(rows[row].text).starts_with(opener)) first = row;
      }
    }
    // No formula, or text right above it. The count begins anew, as blank rows below this text are
    // no room for what stands higher.
    if (!first || (*first > 0 && !rows[*first - 1].is_blank())) {
      blank_rows = 0;
      continue;
    }
    // What stands above could make it a part of something else.
    for (size_t row = 0; row < *first; ++row) {
      if (rows[row].opaque || rows[row].text.find_first_of("`~") != std::string::npos)
        return std::nullopt;
    }
    auto block = layout_math_run(cache, snapshot, {*first, last + 1}, Room::Below, formulas);
    // The formula has to be all of the block; with words beside it, it's left alone.
    if (!block || block->items.size() != 1 || !block->items[0].formula ||
        block->items[0].range != ByteRange{0, block->text.size()})
      return std::nullopt;
    const int height = std::max(snapshot.row_top(last + 1) - snapshot.row_top(*first),
                                ink_height(*block->items[0].image) - snapshot.free_edge());
    // A height of 50 pixels in lines of 20 takes 3 rows, and as many must be blank.
    block->rows_below =
        static_cast<size_t>(std::ceil(static_cast<float>(height) / snapshot.line_height));
    if (block->rows_below > blank_rows) return std::nullopt;
    return block;
  }
  return std::nullopt;
}

}  // namespace

FoundMath find_math_blocks(FormulaCache& cache, const MathSnapshot& snapshot) {
  FoundMath found;
  if (!is_within_limits(snapshot)) return found;
  const size_t end_row = scan_end_row(snapshot);
  if (end_row == 0 && is_full_screen(snapshot)) {
    if (auto block = find_cursor_block(cache, snapshot, found.formulas))
      found.blocks.push_back(*std::move(block));
    return found;
  }
  for (size_t end = end_row; end > 0;) {
    if (is_excluded_row(snapshot, end - 1)) {
      --end;
      continue;
    }
    // With row 4 of 10 excluded, the runs are {5, 10} and then {0, 4}.
    size_t first = end - 1;
    while (first > 0 && !is_excluded_row(snapshot, first - 1)) --first;
    // Also what is near the view, so that it has its pictures when it comes there.
    auto block = layout_math_run(cache, snapshot, {first, end}, Room::OwnRows, found.formulas);
    // Both ranges are half-open: a run that ends where the view begins isn't in it. Its formulas
    // are kept in `found` all the same.
    const bool is_in_view = first < snapshot.view_end && end > snapshot.view_row;
    if (block && is_in_view) found.blocks.push_back(*std::move(block));
    end = first;
  }
  return found;
}

}  // namespace corvel
