/*
 * Writes a terminal's state as a byte stream that brings a reading terminal of the same size into
 * the same state. ScreenWriter starts with a full reset and then writes titles, colours, reports,
 * both screens, tab stops, region, modes and keyboard, with the unfinished input at the very end.
 * The order matters, because rows need the settings of a reset terminal and several later
 * sequences move the cursor. One PenWriter follows the reader's pen through all steps. What can't
 * be carried over is added to the notes.
 */
#include "ondrel_vt/serialize_screen.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "base/utf8.h"
#include "ondrel_vt/pen_writer.h"
#include "ondrel_vt/row_writer.h"

namespace ondrel_vt {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::Cursor;
using brindle_terminal::Flags;
using brindle_terminal::Grid;
using brindle_terminal::Point;
using brindle_terminal::Term;
using brindle_terminal::TermMode;

// In octal: a hexadecimal escape would take in what follows.
constexpr std::string_view full_reset = "\033c";
constexpr std::string_view save_cursor = "\0337";
constexpr std::string_view restore_cursor = "\0338";

// Good for one call of `write`, which moves the result out. `pen_` writes into the bytes of
// `screen_`, so `screen_` has to be declared before it.
class ScreenWriter {
 public:
  ScreenWriter(const Term& term, const Shadow& shadow) : term_(term), shadow_(shadow) {}

  SerializedScreen write(int history_limit);

 private:
  // Text from programs, such as titles, has to come in as an argument; braces in it would
  // otherwise be read as part of the format.
  template <class... Args>
  void put(fmt::format_string<Args...> format, Args&&... args) {
    fmt::format_to(std::back_inserter(screen_.bytes), format, std::forward<Args>(args)...);
  }
  void note(ScreenNote what) { screen_.notes.push_back(what); }

  void write_titles();
  void write_title(const brindle_terminal::Title& title);
  void write_colors();
  void write_reports();
  void write_screens(int history_limit);
  void write_grid(const Grid& grid, int first);
  void write_saved_cursor(const Cursor& saved);
  void write_tab_stops();
  void write_last_char();
  void write_cursor(const Grid& grid, bool origin_mode);
  void go_to(Point point, const Cursor& saved, bool origin_mode);
  void restore_saved(const Cursor& saved);
  void write_region();
  void write_modes();
  void write_private_mode(int number, bool on) { put("\x1b[?{}{}", number, on ? 'h' : 'l'); }
  void write_private_mode(int number, TermMode mode) { write_private_mode(number, has(mode)); }
  void write_keyboard_stack(std::span<const parvex::KeyboardModes> stack);
  void write_keyboard();
  void write_cursor_style();
  void write_tail();

  bool has(TermMode mode) const { return any(term_.mode() & mode); }

  const Term& term_;
  const Shadow& shadow_;
  SerializedScreen screen_;
  PenWriter pen_{screen_.bytes};
  // The title the reader has by now, none after the reset.
  brindle_terminal::Title shown_title_;
};

SerializedScreen ScreenWriter::write(int history_limit) {
  const Grid& grid = term_.grid();
  // Only the main screen has a history to write, and it is the inactive one while the alternate
  // screen is shown.
  const Grid& with_history = has(TermMode::AlternateScreen) ? term_.inactive_grid() : grid;
  // A negative limit means no history, and a large one gives as much as there is.
  screen_.history_rows = std::clamp(history_limit, 0, with_history.history_size());
  screen_.rows = grid.lines() + screen_.history_rows;
  screen_.cursor_column = grid.cursor.point.column;
  // Only an estimate, to save the string from growing again and again.
  screen_.bytes.reserve((grid.columns() * 2 + 16) * screen_.rows + 1024);

  screen_.bytes += full_reset;
  write_titles();
  write_colors();
  write_reports();
  write_screens(screen_.history_rows);
  write_tab_stops();
  write_last_char();
  write_region();
  write_modes();
  write_keyboard();
  write_cursor_style();
  write_private_mode(9001, term_.win32_input());
  write_tail();
  return std::move(screen_);
}

void ScreenWriter::write_title(const brindle_terminal::Title& title) {
  if (title == shown_title_) return;
  // The stream can only set an empty title, which isn't quite the same as none.
  if (!title) note(ScreenNote::NoTitle);
  put("\x1b]2;{}\x1b\\", title ? std::string_view(*title) : "");
  shown_title_ = title;
}

void ScreenWriter::write_titles() {
  for (const brindle_terminal::Title& title : term_.title_stack()) {
    write_title(title);
    // Pushes the title just written. The stack goes from bottom to top, and the current title
    // follows without a push.
    put("\x1b[22t");
  }
  write_title(term_.title());
}

void ScreenWriter::write_colors() {
  using parvex::NamedColor;
  // A reset leaves the colours alone, and "all" means the palette.
  put("\x1b]104\x1b\\\x1b]104");
  constexpr int foreground = static_cast<int>(NamedColor::Foreground);
  constexpr int cursor = static_cast<int>(NamedColor::Cursor);
  // Slots beyond the cursor's colour are named one by one in the second 104.
  for (int slot = cursor + 1; slot < static_cast<int>(parvex::color_count); ++slot)
    put(";{}", slot);
  put("\x1b\\\x1b]110\x1b\\\x1b]111\x1b\\\x1b]112\x1b\\");
  for (int slot = 0; slot < static_cast<int>(parvex::color_count); ++slot) {
    const auto& color = term_.colors()[slot];
    if (!color) continue;
    if (slot >= foreground && slot <= cursor) {
      // Commands 10, 11 and 12 set text, background and cursor. The sum relies on these three
      // slots following each other in that order.
      put("\x1b]{}", 10 + slot - foreground);
    } else {
      put("\x1b]4;{}", slot);
    }
    put(";rgb:{:02x}/{:02x}/{:02x}\x1b\\", color->red, color->green, color->blue);
  }
}

void ScreenWriter::write_reports() {
  const ShadowOutput& known = shadow_.output;
  if (!known.host_report.empty()) put("\x1b]{}\x1b\\", known.host_report);
  if (known.directory_report.empty()) return;
  std::string_view report = known.directory_report;
  // Most reports hold the number of their command.
  constexpr std::string_view numbered[] = {"1337;", "633;", "697;"};
  bool has_number =
      std::ranges::any_of(numbered, [&](auto start) { return report.starts_with(start); });
  std::string_view number = has_number ? "" : report.starts_with("9;") ? "9;" : "7;";
  put("\x1b]{}{}\x1b\\", number, report);
}

/// The screen is still blank, so that a space in the last column makes a wrap pending and
/// leaves no trace.
void ScreenWriter::write_saved_cursor(const Cursor& saved) {
  // The space is written before pen and charsets are set, so it leaves a plain blank.
  put("\x1b[{};{}H{}", saved.point.line + 1, saved.point.column + 1, saved.wrap_pending ? " " : "");
  pen_.set(saved.pen);
  pen_.set_charsets(saved.charsets);
  screen_.bytes += save_cursor;
  // Rows begin at the top left with a plain pen, as RowWriter expects.
  pen_.set({});
  pen_.set_charsets({});
  put("\x1b[H");
}

// If this holds for the alternate screen's saved cursor and no keyboard modes are stacked there,
// write_screens spares the detour to that screen.
bool is_fresh(const Cursor& cursor) {
  return cursor.point == Point{} && cursor.pen.cell == Cell{} && !cursor.pen.has_extra() &&
         cursor.charsets == Cursor{}.charsets;
}

void ScreenWriter::write_grid(const Grid& grid, int first) {
  write_saved_cursor(grid.saved_cursor);
  RowWriter rows(screen_.bytes, pen_);
  // History has negative line numbers. With 5 such rows and 24 lines, 29 rows are written, and the
  // first 5 scroll into the reader's history.
  for (int line = first; line < grid.lines(); ++line) rows.write(grid.row(line));
  rows.finish();
  pen_.set({});
}

void ScreenWriter::write_screens(int history_rows) {
  const Grid& other = term_.inactive_grid();
  auto other_keyboard = term_.inactive_keyboard_mode_stack();
  if (has(TermMode::AlternateScreen)) {
    write_grid(other, -history_rows);
    // The main screen's cursor has to be placed before the switch, as it can't be reached
    // afterwards. Origin mode isn't on yet, hence `false`.
    write_cursor(other, false);
    write_keyboard_stack(other_keyboard);
    write_private_mode(1049, true);
    // The pen still has the looks of the main cursor, and erasing would fill the screen with its
    // background.
    pen_.set({});
    pen_.set_charsets({});
    put("\x1b[2J\x1b[H");
    return write_grid(term_.grid(), 0);
  }
  if (!other_keyboard.empty() || !is_fresh(other.saved_cursor)) {
    // The alternate screen is empty whenever it is shown, but it keeps its saved cursor and its
    // keyboard modes.
    write_private_mode(1049, true);
    write_saved_cursor(other.saved_cursor);
    write_keyboard_stack(other_keyboard);
    write_private_mode(1049, false);
  }
  write_grid(term_.grid(), -history_rows);
}

// Must come after the rows, because RowWriter::put_tab counts on the stops that a reset sets at
// every eighth column.
void ScreenWriter::write_tab_stops() {
  put("\x1b[3g");
  for (int column = 0; column < term_.columns(); ++column) {
    if (term_.is_tab_stop(column)) put("\x1b[{}G\x1bH", column + 1);
  }
}

/// The last column of the character that was written before a wrap became pending.
Point last_written(const Grid& grid, const Cursor& cursor) {
  // With a wide character in columns 78 and 79, the cursor waits on the spacer in 79 and the
  // character is in 78.
  auto [line, column] = cursor.point;
  bool is_second_half = any(grid.cell(cursor.point).flags & Flags::WideSpacer);
  return {line, is_second_half ? column - 1 : column};
}

/// Puts the cursor with its pen and charsets in place.
void ScreenWriter::write_cursor(const Grid& grid, bool origin_mode) {
  const Cursor& cursor = grid.cursor;
  const Cursor& saved = grid.saved_cursor;
  if (cursor.point == saved.point && cursor.wrap_pending == saved.wrap_pending) {
    // The only way to a pending wrap in a line that has wrapped already.
    restore_saved(saved);
  } else if (cursor.wrap_pending) {
    // Only writing the last cell brings the cursor into this state.
    Point point = last_written(grid, cursor);
    go_to(point, saved, origin_mode);
    // Cells hold finished characters; a line-drawing charset would translate them once more.
    pen_.set_charsets({});
    pen_.print(grid.row(point.line), grid.cell(point));
  } else {
    go_to(cursor.point, saved, origin_mode);
  }
  // Both ways above may leave the pen of the saved cursor or of a cell.
  pen_.set(cursor.pen);
  pen_.set_charsets(cursor.charsets);
}

/// In origin mode the reading terminal counts lines from the region's top and can name no
/// others, but the saved cursor may be outside.
void ScreenWriter::go_to(Point point, const Cursor& saved, bool origin_mode) {
  int top = origin_mode ? term_.region_top() : 0;
  bool in_reach = !origin_mode || (point.line >= top && point.line < term_.region_bottom());
  if (in_reach) return put("\x1b[{};{}H", point.line - top + 1, point.column + 1);
  restore_saved(saved);
  // Columns can still be reached from the saved cursor, but its line can't be left, so a different
  // one is only noted.
  if (point.line != saved.point.line) note(ScreenNote::CursorLine);
  put("\r");
  if (point.column > 0) put("\x1b[{}C", point.column);
}

void ScreenWriter::restore_saved(const Cursor& saved) {
  screen_.bytes += restore_cursor;
  // Restoring changes the reader's pen and charsets behind PenWriter's back. Without this, `set`
  // would leave out sequences that are needed.
  pen_.assume(saved.pen, saved.charsets);
}

/// Programs can ask for the last character again. It is written on a blank and erased.
void ScreenWriter::write_last_char() {
  std::optional<char32_t> last_char = shadow_tail(shadow_).last_char;
  if (!last_char) return;
  const Grid& grid = term_.grid();
  if (grid.cursor.wrap_pending) {
    // Another character will be written after this one.
    const Cell& cell = grid.cell(last_written(grid, grid.cursor));
    const std::u32string& marks = grid.row(grid.cursor.point.line).extra(cell).zero_width;
    // Marks are printed after the character they stand on, so with marks in the cell the last of
    // them is what a repeat would give.
    if (*last_char != (marks.empty() ? cell.character : marks.back())) {
      note(ScreenNote::LastCharacter);
    }
    return;
  }
  for (int line = grid.lines() - 1; line >= 0; --line) {
    std::span<const Cell> cells = grid.row(line).cells();
    // Three blanks, because the character goes into the middle one: a mark would land on the cell
    // before it, and a wide character reaches into the cell after it. From column 4 on, it is
    // written in 5 and then 4 to 6 are erased. Lines are counted from the top of the screen, so
    // this has to happen before region and origin mode are set.
    auto blanks = std::ranges::search_n(cells, 3, Cell{});
    if (blanks.empty()) continue;
    auto column = static_cast<int>(blanks.begin() - cells.begin());
    pen_.set({});
    pen_.set_charsets({});
    std::string character;
    base::append_char(character, *last_char);
    put("\x1b[{};{}H{}\x1b[{}G\x1b[3X", line + 1, column + 2, character, column + 1);
    return;
  }
  // No line has room for it.
  note(ScreenNote::LastCharacter);
}

void ScreenWriter::write_region() {
  int top = term_.region_top();
  // `bottom` is the line after the region, counted from 0, and thus the last one counted from 1:
  // top 2 and bottom 10 are written as "3;10".
  int bottom = term_.region_bottom();
  // A region of one line is always the last line, and only a larger one can become it.
  put("\x1b[{};{}r", top + 1, bottom - top == 1 ? bottom + 1 : bottom);
}

void ScreenWriter::write_modes() {
  // Setting the region and origin mode both send the cursor home, so it is placed only after them.
  write_private_mode(6, TermMode::Origin);
  write_cursor(term_.grid(), has(TermMode::Origin));
  // Switches to the second charset only now that the last character is printed.
  if (term_.active_charset() == 1) put("\x0e");
  put("\x1b{}", has(TermMode::KeypadApplication) ? '=' : '>');
  write_private_mode(1, TermMode::CursorKeys);
  // Wrapping had to stay on until here, for rows that go on in the next one and for a pending
  // wrap.
  write_private_mode(7, TermMode::LineWrap);
  write_private_mode(25, TermMode::ShowCursor);
  // All are switched off before the ones in use are switched on, so that no "l" comes after an "h"
  // and undoes it.
  put("\x1b[?1000l\x1b[?1002l\x1b[?1003l");
  if (has(TermMode::ReportMouseClicks)) write_private_mode(1000, true);
  if (has(TermMode::ReportCellMouseMotion)) write_private_mode(1002, true);
  if (has(TermMode::ReportAllMouseMotion)) write_private_mode(1003, true);
  write_private_mode(1004, TermMode::ReportFocusInOut);
  put("\x1b[?1005l\x1b[?1006l");
  if (has(TermMode::Utf8Mouse)) write_private_mode(1005, true);
  if (has(TermMode::SgrMouse)) write_private_mode(1006, true);
  write_private_mode(1007, TermMode::AlternateScroll);
  write_private_mode(1042, TermMode::UrgencyHints);
  write_private_mode(2004, TermMode::BracketedPaste);
  // Insert mode would have shifted cells while text was still being written.
  put("\x1b[4{}", has(TermMode::Insert) ? 'h' : 'l');
  put("\x1b[20{}", has(TermMode::LineFeedNewLine) ? 'h' : 'l');
}

void ScreenWriter::write_keyboard_stack(std::span<const parvex::KeyboardModes> stack) {
  // Each ">" pushes, so the last entry ends up on top.
  for (parvex::KeyboardModes modes : stack) put("\x1b[>{}u", modes);
}

void ScreenWriter::write_keyboard() {
  write_keyboard_stack(term_.keyboard_mode_stack());
  auto flags = std::to_underlying(term_.mode() & TermMode::KeyboardFlags);
  // The current flags are set apart from the stack. They sit higher up in the mode bits and are
  // shifted down first; the final 1 replaces all flags instead of adding to them.
  put("\x1b[={};1u", flags >> brindle_terminal::keyboard_shift);
}

void ScreenWriter::write_cursor_style() {
  const auto style = term_.cursor_style();
  // Without a style of the program's own, 0 brings back the default. A style that has no number is
  // noted.
  const std::optional<int> number = style ? parvex::number_of(*style) : 0;
  if (!number) return note(ScreenNote::CursorShape);
  put("\x1b[{} q", *number);
}

void ScreenWriter::write_tail() {
  ShadowTail tail = shadow_tail(shadow_);
  if (tail.c1_pending) note(ScreenNote::UnfinishedControl);
  // Has to stay last, since anything after it could be taken for the rest of an unfinished
  // sequence.
  screen_.bytes += tail.bytes;
}

}  // namespace

std::optional<SerializedScreen> serialize_screen(const Term& term,
                                                 const parvex::Processor& processor,
                                                 const Shadow& shadow, int history_limit) {
  // While a synchronized update is waiting for its end there is no result, so callers must be
  // ready for none.
  if (processor.sync_deadline()) return std::nullopt;
  return ScreenWriter(term, shadow).write(history_limit);
}

}  // namespace ondrel_vt
