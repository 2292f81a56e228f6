#include "headless/terminal/terminal_text.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "headless/terminal/export_screen.h"

namespace headless {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::Flags;
using brindle_terminal::Grid;
using brindle_terminal::Row;
using brindle_terminal::Term;
using brindle_terminal::TermMode;
using parvex::SemanticMark;

bool is_spacer(const Cell& cell) {
  return any(cell.flags & (Flags::WideSpacer | Flags::LeadingWideSpacer));
}

/// The text of a row's cells, one after the other.
class RowText {
 public:
  void append(const Cell& cell, std::u32string_view zero_width) {
    base::append_char(text_, cell.character);
    for (char32_t mark : zero_width) base::append_char(text_, mark);
    if (!base::is_white_space(cell.character) || !zero_width.empty()) visible_ = text_.size();
  }
  std::string take() { return std::move(text_); }
  std::string take_without_end_space() {
    text_.resize(visible_);
    return take();
  }

 private:
  std::string text_;
  size_t visible_ = 0;
};

/// Knows which cells are text and nothing more.
class PlainText {
 public:
  explicit PlainText(const Term& term)
      : colors_(Theme::active(), term.colors()),
        foreground_(TerminalColors(term.colors()).foreground.value_or(Theme::active().foreground)),
        background_(TerminalColors(term.colors()).background.value_or(Theme::active().background)) {
  }

  bool has(const Cell& cell, const brindle_terminal::CellExtra& extra) const {
    Rgb background = shown(cell.background, background_);
    return !any(cell.flags & Flags::Hidden) && !extra.hyperlink && background == background_ &&
           shown(cell.foreground, foreground_) != background && is_plain_char(cell.character) &&
           std::ranges::all_of(extra.zero_width, is_plain_char);
  }

 private:
  Rgb shown(parvex::Color color, Rgb otherwise) const {
    CellColor own = colors_[color];
    return own.is_set() ? own.rgb : otherwise;
  }

  const ColorTable colors_;
  const Rgb foreground_;
  const Rgb background_;
};

}  // namespace

std::string row_text(const Term& term, int row) {
  const Row& cells = term.grid().row(row);
  RowText text;
  for (const Cell& cell : cells.written()) {
    if (!is_spacer(cell)) text.append(cell, cells.extra(cell).zero_width);
  }
  return text.take_without_end_space();
}

std::vector<ChangedRow> take_changed_rows(TerminalState& state) {
  RowChanges changes;
  state.rows().take_pane_changes(changes);
  std::vector<ChangedRow> rows;
  for (int row = 0; row < state.term().lines(); ++row) {
    bool changed = changes.all || (!changes.marks.empty() && changes.marks[row]);
    if (changed) rows.push_back({static_cast<uint16_t>(row), row_text(state.term(), row)});
  }
  return rows;
}

std::optional<HistoryLine> read_history_line(const TerminalState& state, size_t index) {
  const Term& term = state.term();
  const Grid& grid = term.grid();
  if (any(term.mode() & TermMode::AlternateScreen)) return {};
  if (index >= static_cast<size_t>(grid.history_size() - grid.display_offset())) return {};

  constexpr int prompt =
      std::to_underlying(SemanticMark::PromptStart) | std::to_underlying(SemanticMark::InputStart);
  const HistoryLine rejected{.rejected = true};
  const Row& row = grid.row(static_cast<int>(index) - grid.history_size());
  if (row.marker() & prompt) return rejected;
  const PlainText plain(term);
  RowText text;
  size_t characters = 0;
  for (const Cell& cell : row.cells()) {
    if (is_spacer(cell)) continue;
    const brindle_terminal::CellExtra& extra = row.extra(cell);
    characters += 1 + extra.zero_width.size();
    if (characters > most_plain_characters || !plain.has(cell, extra)) return rejected;
    text.append(cell, extra.zero_width);
  }
  // Where the text goes on, the spaces are a part of it.
  return HistoryLine{row.wraps() ? text.take() : text.take_without_end_space(), row.wraps()};
}

std::optional<uint64_t> history_cache_valid(const TerminalState& state,
                                            const ScreenContent& content) {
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
  auto range = std::ranges::lower_bound(invisible, character, {}, &Range::last);
  return range != std::end(invisible) && character >= range->first;
}

bool is_plain_char(char32_t character) {
  if (character >= U' ' && character <= U'~') return true;
  constexpr std::u32string_view joiners = U"\u200C\u200D\u034F\uFFFD";
  return !is_invisible_char(character) && !joiners.contains(character);
}

}  // namespace headless
