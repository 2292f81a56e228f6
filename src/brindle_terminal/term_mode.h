// The switches of a terminal that programs set. The values are relied on outside.
#pragma once
#include <cstdint>
#include <optional>

#include "brindle_terminal/bit_set.h"
#include "parvex/handler.h"

namespace brindle_terminal {

enum class TermMode : uint32_t {
  None = 0,
  ShowCursor = 0x1,
  CursorKeys = 0x2,
  KeypadApplication = 0x4,
  ReportMouseClicks = 0x8,
  BracketedPaste = 0x10,
  SgrMouse = 0x20,
  ReportAllMouseMotion = 0x40,
  LineWrap = 0x80,
  LineFeedNewLine = 0x100,
  Origin = 0x200,
  Insert = 0x400,
  ReportFocusInOut = 0x800,
  AlternateScreen = 0x1000,
  ReportCellMouseMotion = 0x2000,
  Utf8Mouse = 0x4000,
  AlternateScroll = 0x8000,
  /// Set by the user and not by programs; survives a full reset.
  Vi = 0x10000,
  UrgencyHints = 0x20000,
  /// The five flags of the keyboard protocol, from `keyboard_shift` on.
  KeyboardFlags = 0x7C0000,

  MouseReports = ReportMouseClicks | ReportCellMouseMotion | ReportAllMouseMotion,
  Initial = ShowCursor | LineWrap | AlternateScroll | UrgencyHints,
};
template <>
inline constexpr bool is_bit_set<TermMode> = true;

inline constexpr int keyboard_shift = 18;

/// The switch behind a mode's number; none where there is none, or more than a switch.
std::optional<TermMode> switch_of(parvex::PrivateMode mode);
std::optional<TermMode> switch_of(parvex::Mode mode);

}  // namespace brindle_terminal
