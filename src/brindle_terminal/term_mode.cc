/*
 * Maps the modes that the parser has recognised to the bits that Term keeps for them, with one
 * overload for private modes and one for the others. Both are plain lookups without state. Term
 * asks them when a mode is set or unset, then switches the bit, or logs and ignores the mode if
 * there is none.
 */
#include "brindle_terminal/term_mode.h"

namespace brindle_terminal {

using parvex::Mode;
using parvex::PrivateMode;

std::optional<TermMode> switch_of(PrivateMode mode) {
  switch (mode) {
    case PrivateMode::CursorKeys: return TermMode::CursorKeys;
    case PrivateMode::Origin: return TermMode::Origin;
    case PrivateMode::LineWrap: return TermMode::LineWrap;
    case PrivateMode::ShowCursor: return TermMode::ShowCursor;
    case PrivateMode::ReportMouseClicks: return TermMode::ReportMouseClicks;
    case PrivateMode::ReportCellMouseMotion: return TermMode::ReportCellMouseMotion;
    case PrivateMode::ReportAllMouseMotion: return TermMode::ReportAllMouseMotion;
    case PrivateMode::ReportFocusInOut: return TermMode::ReportFocusInOut;
    case PrivateMode::Utf8Mouse: return TermMode::Utf8Mouse;
    case PrivateMode::SgrMouse: return TermMode::SgrMouse;
    case PrivateMode::AlternateScroll: return TermMode::AlternateScroll;
    case PrivateMode::UrgencyHints: return TermMode::UrgencyHints;
    // change_private_mode() handles this mode before it looks here, since the grids have to be
    // swapped along with the bit.
    case PrivateMode::SwapScreenAndSetRestoreCursor: return TermMode::AlternateScreen;
    case PrivateMode::BracketedPaste: return TermMode::BracketedPaste;
    default: return {};
  }
}

std::optional<TermMode> switch_of(Mode mode) {
  switch (mode) {
    case Mode::Insert: return TermMode::Insert;
    case Mode::LineFeedNewLine: return TermMode::LineFeedNewLine;
    default: return {};
  }
}

}  // namespace brindle_terminal
