/*
 * Turns mouse events into the bytes that a program in the terminal expects. mouse_report_context
 * first decides from the terminal's modes whether the program is told at all, and records the
 * encoding and the screen. encode_mouse_event writes one event in that encoding, and
 * encode_mouse_click joins two of them into a click.
 */
#include "corvel/screen/mouse_report.h"

#include <fmt/format.h>

#include <limits>

#include "base/utf8.h"

namespace corvel {

using brindle_terminal::TermMode;

MouseEncoding mouse_encoding(const brindle_terminal::Term& term) {
  // SGR goes first, so it wins when a program has switched on both.
  if (any(term.mode() & TermMode::SgrMouse)) return MouseEncoding::Sgr;
  return any(term.mode() & TermMode::Utf8Mouse) ? MouseEncoding::Utf8 : MouseEncoding::X10;
}

std::optional<MouseReportContext> mouse_report_context(const headless::TerminalState& terminal,
                                                       ScreenCellPlace cell,
                                                       const vantor::Modifiers& modifiers) {
  const brindle_terminal::Term& term = terminal.term();
  auto has = [mode = term.mode()](TermMode wanted) { return any(mode & wanted); };
  if (!has(TermMode::MouseReports) || terminal.is_mouse_muted()) return std::nullopt;
  if (cell.column >= term.columns() || cell.row >= term.lines()) return std::nullopt;
  // Scrolled back, the cell under the mouse shows history and not the program's screen.
  if (term.grid().display_offset() != 0) return std::nullopt;

  // The widest mode is asked first: with motion and drags both on, the program gets all motion.
  return MouseReportContext{.encoding = mouse_encoding(term),
                            .reports = has(TermMode::ReportAllMouseMotion) ? MouseReports::Motion
                                       : has(TermMode::ReportCellMouseMotion)
                                           ? MouseReports::Drags
                                           : MouseReports::Clicks,
                            .modifiers = modifiers,
                            .line_origin = terminal.line_origin(),
                            .alternate_screen = has(TermMode::AlternateScreen),
                            .columns = term.columns(),
                            .rows = term.lines()};
}

std::string encode_mouse_event(MouseEncoding encoding, int button, bool is_release,
                               ScreenCellPlace cell, const vantor::Modifiers& modifiers) {
  constexpr int any_release = 3;
  bool names_released = encoding == MouseEncoding::Sgr;
  // Only SGR can say which button was let go. The others send 3 for any of them.
  int code = is_release && !names_released ? any_release : button;
  // Modifiers are added to the button: Control with the right one is 2 + 16 = 18.
  code += 4 * modifiers.shift + 8 * modifiers.alt + 16 * modifiers.control;

  if (encoding == MouseEncoding::Sgr) {
    // Places count from 1 here: a left press in column 0, row 4 is "0;1;5M", and its release ends
    // in "m".
    return fmt::format("\x1b[<{};{};{}{}", code, cell.column + 1, cell.row + 1,
                       is_release ? 'm' : 'M');
  }
  // Numbers are sent as the characters that have them, from the space on.
  std::string report = "\x1b[M";
  report += static_cast<char>(code + 32);
  for (int place : {cell.column, cell.row}) {
    if (encoding == MouseEncoding::X10) {
      // One byte ends at 255, which column 222 reaches with 222 + 33. Places further on are all
      // sent as 255.
      report += static_cast<char>(place < 222 ? place + 33 : 255);
    } else {
      // The limit is 2014 + 33 = 2047, the last character that takes two bytes in UTF-8.
      base::append_char(report, place < 2014 ? place + 33 : 2047);
    }
  }
  return report;
}

std::optional<std::string> encode_mouse_click(const MouseReportContext& context,
                                              vantor::MouseButton button, ScreenCellPlace cell) {
  constexpr int most = std::numeric_limits<uint16_t>::max();
  if (cell.column > most || cell.row > most) return std::nullopt;
  int code = 0;
  switch (button) {
    case vantor::MouseButton::Left: code = mouse_button::left; break;
    case vantor::MouseButton::Middle: code = mouse_button::middle; break;
    case vantor::MouseButton::Right: code = mouse_button::right; break;
    default: return std::nullopt;
  }
  // The press has to come first. Both carry the modifiers of the context, so the program sees one
  // consistent click.
  return encode_mouse_event(context.encoding, code, false, cell, context.modifiers) +
         encode_mouse_event(context.encoding, code, true, cell, context.modifiers);
}

}  // namespace corvel
