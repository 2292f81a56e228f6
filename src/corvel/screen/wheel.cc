/*
 * Decides what a turn of the mouse wheel does in a terminal and makes the bytes for it.
 * wheel_mode() picks the use, and wheel_lines() turns the movement into lines. WheelRemainder
 * saves up fractions until they make a whole line, and wheel_input() repeats one mouse report or
 * arrow key per line.
 */
#include "corvel/screen/wheel.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace corvel {

using brindle_terminal::TermMode;

WheelMode wheel_mode(const headless::TerminalState& terminal, ScreenCellPlace cell) {
  const brindle_terminal::Term& term = terminal.term();
  auto has = [mode = term.mode()](TermMode wanted) { return any(mode & wanted); };
  const bool reports_mouse = has(TermMode::MouseReports) && !terminal.is_mouse_muted();
  if (!reports_mouse && !has(TermMode::AlternateScreen))
    return {.use = WheelMode::Use::ScrollHistory};
  // Checked after the history case, which therefore works outside the grid too.
  if (cell.column >= term.columns() || cell.row >= term.lines())
    return {.use = WheelMode::Use::Nothing};
  if (reports_mouse) return {.use = WheelMode::Use::ReportMouse, .encoding = mouse_encoding(term)};
  if (!has(TermMode::AlternateScroll)) return {.use = WheelMode::Use::Nothing};
  return {.use = WheelMode::Use::ArrowKeys, .application_cursor = has(TermMode::CursorKeys)};
}

std::optional<float> wheel_lines(const vantor::ScrollDelta& delta, const CellMetrics& metrics,
                                 ScreenCellPlace cell) {
  float lines = delta.amount.y;
  if (delta.unit == vantor::ScrollDelta::Unit::Pixels)
    lines /= cell_bounds(metrics, cell).size.height;
  // A cell height of zero gives infinity or NaN, and ends here.
  if (!std::isfinite(lines) || lines == 0) return std::nullopt;
  return lines;
}

int WheelRemainder::take_lines(const WheelMode& mode, float lines) {
  // A fraction saved for mouse reports mustn't count towards arrow keys.
  if (mode_ != mode) left_ = 0;
  mode_ = mode;
  float total = lines + left_;
  if (!std::isfinite(total)) return 0;
  // Two movements of 0.6 give 0 and then 1, with 0.2 left; trunc keeps the sign, so -1.5 gives -1
  // and leaves -0.5.
  float whole = std::trunc(total);
  left_ = total - whole;
  using Limits = std::numeric_limits<int>;
  // Clamped as double, since float can't hold 2147483647 exactly and the cast would overflow.
  return static_cast<int>(std::clamp<double>(whole, Limits::min(), Limits::max()));
}

base::Result<std::string> wheel_input(const WheelMode& mode, int lines, ScreenCellPlace cell,
                                      const vantor::Modifiers& modifiers) {
  constexpr std::size_t most_bytes = 32 << 20;
  bool is_up = lines > 0;
  std::string step;
  switch (mode.use) {
    case WheelMode::Use::ReportMouse:
      step = encode_mouse_event(mode.encoding,
                                is_up ? mouse_button::wheel_up : mouse_button::wheel_down, false,
                                cell, modifiers);
      break;
    case WheelMode::Use::ArrowKeys:
      step = {'\x1b', mode.application_cursor ? 'O' : '[', is_up ? 'A' : 'B'};
      break;
    default: return std::string();
  }
  // Widened first, because the lowest int has no positive counterpart in int.
  auto count = static_cast<std::size_t>(std::abs(static_cast<int64_t>(lines)));
  // Divides instead of multiplying, so the check can't overflow; three-byte arrows may come
  // 11184810 times.
  if (count > most_bytes / step.size()) {
    return base::fail(base::ErrorKind::InvalidData,
                      "Событие прокрутки превышает допустимый размер ввода терминала");
  }
  std::string input;
  input.reserve(count * step.size());
  while (count-- > 0) input += step;
  return input;
}

}  // namespace corvel
