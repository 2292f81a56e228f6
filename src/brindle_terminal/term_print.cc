// Characters onto the screen. Text comes in runs, and what can be decided for a run is decided
// once for it.
#include <algorithm>
#include <array>

#include "brindle_terminal/cell_run.h"
#include "brindle_terminal/char_width.h"
#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {
namespace {

/// The line-drawing charset has these in place of 0x5F to 0x7E.
constexpr std::u32string_view line_drawing = U" ◆▒␉␌␍␊°±␤␋┘┐┌└┼⎺⎻─⎼⎽├┤┴┬│≤≥π≠£·";
constexpr char32_t first_line_drawing = 0x5F;
static_assert(line_drawing.size() == 0x7F - first_line_drawing);

char32_t to_line_drawing(char32_t character) {
  char32_t index = character - first_line_drawing;
  return index < line_drawing.size() ? line_drawing[index] : character;
}

// In line, because words are short: the call would cost a good part of the time they take.
[[gnu::always_inline]] inline void write(Row& row, int column, const char* text, int count,
                                         Cell look) {
  Cell* cells = row.overwrite(column, column + count);
  row.is_free_from(column + count) ? fill_blocks(cells, text, count, look)
                                   : fill_cells(cells, text, count, look);
}

void write(Row& row, int column, const MeasuredText& text, Cell look) {
  Cell* cells = row.overwrite(column, column + text.columns);
  row.is_free_from(column + text.columns) ? fill_blocks(cells, text, look)
                                          : fill_cells(cells, text, look);
  if (text.columns > text.count) row.note_wide();
}

}  // namespace

// Nearly all text comes in the usual modes and fits into its row.
void Term::print(parvex::AsciiText text) {
  const auto& [line, column] = cursor().point;
  Row& row = grid_.row(line);
  bool is_usual = !cursor().wrap_pending && !draws_lines() && !has_mode(TermMode::Insert) &&
                  !cursor().pen.has_extra() && !row.has_wide();
  if (!is_usual || text.size > static_cast<size_t>(columns() - column)) [[unlikely]]
    return print_parts(text);
  int count = static_cast<int>(text.size);
  write(row, column, text.data, count, cursor().pen.cell);
  advance(count);
}

/// The same in all other cases.
void Term::print_parts(parvex::AsciiText text) {
  if (draws_lines()) return print_line_drawing(text.data, text.size);
  while (text.size > 0) {
    if (cursor().wrap_pending) wrap_line();
    int column = cursor().point.column;
    int part = static_cast<int>(std::min<size_t>(text.size, columns() - column));
    Row& row = prepare(part);
    write(row, column, text.data, part, look_in(row));
    advance(part);
    text.data += part;
    text.size -= part;
  }
}

void Term::print_wide(std::span<const char32_t> characters) {
  draws_lines() ? print_line_drawing(characters.data(), characters.size())
                : print_characters(characters);
}

template <class Character>
void Term::print_line_drawing(const Character* text, size_t size) {
  std::array<char32_t, 128> drawn;
  while (size > 0) {
    size_t part = std::min(size, drawn.size());
    std::transform(text, text + part, drawn.begin(), to_line_drawing);
    print_characters(std::span(drawn).first(part));
    text += part;
    size -= part;
  }
}

/// A few bytes may ask for many characters. After a screenful only the cursor's column can
/// still change.
void Term::repeat(char32_t character, int count) {
  int line = columns() / std::max(char_width(character), 1);
  int screenful = line * lines();
  if (count > screenful) count = screenful + (count - screenful) % line;
  std::array<char32_t, 256> text;
  text.fill(character);
  while (count > 0) {
    int part = std::min(count, static_cast<int>(text.size()));
    print_wide(std::span(text).first(part));
    count -= part;
  }
}

/// Characters of any width, as many at a time as the row has room for.
void Term::print_characters(std::span<const char32_t> text) {
  while (!text.empty()) {
    int width = char_width(text.front());
    if (width > 0) {
      if (cursor().wrap_pending) wrap_line();
      int column = cursor().point.column;
      MeasuredText part = measure(text, columns() - column);
      if (part.count > 0) {
        Row& row = prepare(part.columns);
        write(row, column, part, look_in(row));
        advance(part.columns);
        text = text.subspan(part.count);
        continue;
      }
      if (has_mode(TermMode::LineWrap)) {
        leave_last_column();
        continue;
      }
      cursor().wrap_pending = true;  // there is no place for a wide character
    } else if (width == 0) {
      put_zero_width(text.front());
    }
    text = text.subspan(1);
  }
}

/// A wide character doesn't fit into the last column: it goes to the next line.
void Term::leave_last_column() {
  Cell spacer = cursor().pen.cell;
  spacer.flags |= Flags::LeadingWideSpacer;
  *prepare(1).overwrite(columns() - 1, columns()) = spacer;
  advance(1);
  wrap_line();
}

/// Puts a character of no width on the one before the cursor.
void Term::put_zero_width(char32_t character) {
  int column = cursor().point.column;
  Row& row = grid_.cursor_row();
  if (!cursor().wrap_pending && column > 0) --column;
  if (column > 0 && any(row.at(column).flags & Flags::WideSpacer)) --column;
  row.add_zero_width(column, character);
  damage_.damage_line(cursor().point.line, column, column);
}

/// A cell of this row with the pen's look.
inline Cell Term::look_in(Row& row) {
  const Pen& pen = cursor().pen;
  Cell look = pen.cell;
  if (pen.has_extra()) [[unlikely]]
    look.extra = row.keep_extra(pen);
  return look;
}

/// The cursor's row, ready for `width` new cells at the cursor.
inline Row& Term::prepare(int width) {
  Row& row = grid_.cursor_row();
  if (row.has_wide()) [[unlikely]]
    clear_spacer_above(row);
  if (has_mode(TermMode::Insert)) [[unlikely]]
    row.insert_blanks(cursor().point.column, width, grid_.background());
  return row;
}

/// A wide character at the start of a row may have left a placeholder on the line above,
/// where it didn't fit. When it is overwritten, both go.
void Term::clear_spacer_above(Row& row) {
  const auto& [line, column] = cursor().point;
  if (column > 1 || line == -grid_.history_size() || !any(row.at(0).flags & Flags::Wide)) return;
  grid_.row(line - 1).clear_at_end(Flags::LeadingWideSpacer);
  if (line > 0) damage_.damage_cell({line - 1, columns() - 1});
}

/// The cursor goes behind the cells that were written.
inline void Term::advance(int width) {
  auto& [line, column] = cursor().point;
  damage_.damage_line(line, column, column + width - 1);
  column += width;
  if (column == columns()) {
    --column;
    cursor().wrap_pending = true;
  }
}

void Term::wrap_line() {
  log.trace("Wrapping input");
  if (!has_mode(TermMode::LineWrap)) return;
  grid_.cursor_row().at(cursor().point.column).flags |= Flags::WrappedLine;
  linefeed();
  cursor().point.column = 0;
  cursor().wrap_pending = false;
  damage_.damage_cell(cursor().point);
}

}  // namespace brindle_terminal
