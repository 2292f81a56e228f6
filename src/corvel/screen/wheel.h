// What the wheel does over a terminal: it scrolls the history, or becomes input for a
// program that has asked for it.
//
//   WheelMode mode = wheel_mode(*terminal.lock(), cell);
//   int lines = wheel.take_lines(mode, *wheel_lines(event.delta, metrics, cell));
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"
#include "corvel/screen/mouse_report.h"

namespace corvel {

struct WheelMode {
  enum class Use : uint8_t { ScrollHistory, ReportMouse, ArrowKeys, Nothing };
  Use use = Use::ScrollHistory;
  MouseEncoding encoding = MouseEncoding::X10;  // for ReportMouse
  bool application_cursor = false;              // for ArrowKeys
  friend bool operator==(const WheelMode&, const WheelMode&) = default;
};
/// `cell` is where the pointer is: programs hear only of their own cells.
WheelMode wheel_mode(const headless::TerminalState& terminal, ScreenCellPlace cell);

/// Up is positive. None for no movement, or one that is no number.
std::optional<float> wheel_lines(const vantor::ScrollDelta& delta, const CellMetrics& metrics,
                                 ScreenCellPlace cell);

/// Adds up the parts of lines that a touchpad sends.
class WheelRemainder {
 public:
  /// The whole lines; what is left waits for the next event of the same mode.
  int take_lines(const WheelMode& mode, float lines);
  void clear() { *this = {}; }

 private:
  std::optional<WheelMode> mode_;
  float left_ = 0;
};

/// The input for all lines at once; empty where the program gets none. An error with a text
/// for the user when there would be too much of it.
base::Result<std::string> wheel_input(const WheelMode& mode, int lines, ScreenCellPlace cell,
                                      const vantor::Modifiers& modifiers);

}  // namespace corvel
