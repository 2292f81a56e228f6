/*
 * Turns rows of the grid into UTF-8, reports which rows have changed, and tells invisible and
 * plain characters from others. Asking for changed rows uses up the pane's record of changes, so
 * each change is reported to one caller only.
 */
#include "headless/terminal/terminal_text.h"

#include <algorithm>
#include <iterator>

#include "base/trim.h"
#include "base/utf8.h"
#include "headless/terminal/export_screen.h"

namespace headless {

std::string row_text(const brindle_terminal::Term& term, int row) {
  using brindle_terminal::Flags;
  const brindle_terminal::Row& cells = term.grid().row(row);
  std::string text;
  // Text is appended with its blanks and cut here at the end, so inner blanks survive: "a  b  "
  // becomes "a  b".
  size_t visible_end = 0;
  for (const brindle_terminal::Cell& cell : cells.written()) {
    // A wide character is stored in one cell and followed by a spacer; skipping spacers gives it
    // once.
    if (any(cell.flags & (Flags::WideSpacer | Flags::LeadingWideSpacer))) continue;
    base::append_char(text, cell.character);
    const std::u32string& marks = cells.extra(cell).zero_width;
    for (char32_t mark : marks) base::append_char(text, mark);
    // A blank that carries combining marks is visible and isn't cut off.
    if (!base::is_white_space(cell.character) || !marks.empty()) visible_end = text.size();
  }
  text.resize(visible_end);
  return text;
}

std::vector<ChangedRow> take_changed_rows(TerminalState& state) {
  RowChanges changes;
  state.rows().take_pane_changes(changes);
  std::vector<ChangedRow> rows;
  for (int row = 0; row < state.term().lines(); ++row) {
    // When everything changed, the marks aren't looked at. Empty marks mean that no row changed
    // and must not be indexed.
    bool changed = changes.all || (!changes.marks.empty() && changes.marks[row]);
    if (changed) rows.push_back({static_cast<uint16_t>(row), row_text(state.term(), row)});
  }
  return rows;
}

std::optional<uint64_t> history_cache_valid(const TerminalState& state,
                                            const ScreenContent& content) {
  // Both are needed: a later export into another content, or a change since this one, makes it
  // stale.
  if (!is_latest_export(state, content) || content.changes != state.changes()) return {};
  return state.line_origin();
}

bool is_invisible_char(char32_t character) {
  struct Range {
    char32_t first;
    char32_t last;
  };
  constexpr Range invisible[] = {
      {0x0, 0x1F},        {0x7F, 0x9F},       {0xAD, 0xAD},       {0x600, 0x605},
      {0x61C, 0x61C},     {0x6DD, 0x6DD},     {0x70F, 0x70F},     {0x890, 0x891},
      {0x8E2, 0x8E2},     {0x115F, 0x1160},   {0x180E, 0x180E},   {0x200B, 0x200B},
      {0x200E, 0x200F},   {0x2028, 0x202E},   {0x2060, 0x206F},   {0x3164, 0x3164},
      {0xFEFF, 0xFEFF},   {0xFFA0, 0xFFA0},   {0xFFF9, 0xFFFB},   {0x110BD, 0x110BD},
      {0x110CD, 0x110CD}, {0x13430, 0x1343F}, {0x1BCA0, 0x1BCA3}, {0x1D173, 0x1D17A},
      {0xE0000, 0xE007F},
  };
  // Finds the first range that doesn't end before the character, which needs the table sorted and
  // without overlaps. For 0x20 that is 0x7F to 0x9F, which starts later, so the answer is no.
  auto range = std::ranges::lower_bound(invisible, character, {}, &Range::last);
  return range != std::end(invisible) && character >= range->first;
}

bool is_plain_char(char32_t character) {
  if (character >= U' ' && character <= U'~') return true;
  // These aren't in the table of invisible characters, yet they don't stand for themselves either.
  constexpr std::u32string_view joiners = U"\u200C\u200D\u034F\uFFFD";
  return !is_invisible_char(character) && !joiners.contains(character);
}

}  // namespace headless
