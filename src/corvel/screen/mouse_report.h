// The mouse for programs that ask for it, as xterm reports it.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "corvel/screen/cell_metrics.h"
#include "headless/terminal/terminal.h"
#include "vantor/values/input_event.h"

namespace corvel {

enum class MouseEncoding : uint8_t { X10, Utf8, Sgr };
MouseEncoding mouse_encoding(const brindle_terminal::Term& term);

enum class MouseReports : uint8_t { Clicks, Drags, Motion };

/// How a program wants to hear of an event. Another one at the release than at the press:
/// the click isn't reported.
struct MouseReportContext {
  MouseEncoding encoding = MouseEncoding::X10;
  MouseReports reports = MouseReports::Clicks;
  vantor::Modifiers modifiers;
  // The screen that the event happened on.
  uint64_t line_origin = 0;
  bool alternate_screen = false;
  int columns = 0;
  int rows = 0;
  friend bool operator==(const MouseReportContext&, const MouseReportContext&) = default;
};

/// None where the program gets no mouse events, the view is scrolled back, or the cell
/// isn't the terminal's.
std::optional<MouseReportContext> mouse_report_context(const headless::TerminalState& terminal,
                                                       ScreenCellPlace cell,
                                                       const vantor::Modifiers& modifiers);

/// xterm's numbers.
namespace mouse_button {
inline constexpr int left = 0, middle = 1, right = 2, wheel_up = 64, wheel_down = 65;
}
std::string encode_mouse_event(MouseEncoding encoding, int button, bool is_release,
                               ScreenCellPlace cell, const vantor::Modifiers& modifiers);
/// The press and the release. None for a button that isn't reported.
std::optional<std::string> encode_mouse_click(const MouseReportContext& context,
                                              vantor::MouseButton button, ScreenCellPlace cell);

}  // namespace corvel
