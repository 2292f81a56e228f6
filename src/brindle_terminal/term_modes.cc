// Switches: modes, the two screens, the keyboard protocol, the look of text and cursor.
#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {
namespace {

using parvex::Attribute;
using parvex::CursorStyle;
using parvex::KeyboardModeChange;
using parvex::KeyboardModes;
using parvex::Mode;
using parvex::PrivateMode;

// At this depth push_keyboard_mode() drops the oldest entry, so a program that only pushes can't
// make the stack grow forever.
constexpr size_t max_keyboard_modes = 4096;
/// Every cell may have a link of its own, and the history keeps them.
constexpr size_t max_hyperlink = 8192;

/// Switches that go off when this one goes on.
TermMode excluded_by(PrivateMode mode) {
  switch (mode) {
    // The mouse reports are alternatives. The set returned includes the mode's own bit, so the
    // caller has to clear before it sets.
    case PrivateMode::ReportMouseClicks:
    case PrivateMode::ReportCellMouseMotion:
    case PrivateMode::ReportAllMouseMotion: return TermMode::MouseReports;
    case PrivateMode::Utf8Mouse: return TermMode::SgrMouse;
    case PrivateMode::SgrMouse: return TermMode::Utf8Mouse;
    default: return TermMode::None;
  }
}

/// A link without an id of its own: its cells belong together, and to nobody else.
std::string next_hyperlink_id() {
  // One counter for all terminals of the process, atomic so that two threads don't get the same
  // number. The ids run "0_brindle", "1_brindle" and so on.
  static std::atomic<uint64_t> next{0};
  return fmt::format("{}_brindle", next++);
}

}  // namespace

void Term::set_mode(Mode mode) {
  change_mode(mode, true);
}

void Term::unset_mode(Mode mode) {
  change_mode(mode, false);
  if (mode == Mode::Insert) damage_.damage_fully();
}

void Term::change_mode(Mode mode, bool on) {
  auto bit = switch_of(mode);
  if (!bit)
    return log.debug("Ignoring unknown mode {} in {}", static_cast<int>(mode),
                     on ? "set_mode" : "unset_mode");
  log.trace("{} mode: {}", on ? "Setting" : "Unsetting", static_cast<int>(mode));
  set_switch(*bit, on);
}

void Term::set_private_mode(PrivateMode mode) {
  change_private_mode(mode, true);
}
void Term::unset_private_mode(PrivateMode mode) {
  change_private_mode(mode, false);
}

void Term::change_private_mode(PrivateMode mode, bool on) {
  log.trace("{} private mode: {}", on ? "Setting" : "Unsetting", static_cast<int>(mode));
  switch (mode) {
    case PrivateMode::SwapScreenAndSetRestoreCursor:
      // swap_alt() toggles, so a request for the screen that is already shown must not reach it: a
      // second "set" would lead back to the primary screen.
      if (on != has_mode(TermMode::AlternateScreen)) swap_alt();
      return;
    // Setting and unsetting do the same.
    case PrivateMode::ColumnMode: return clear_for_column_mode();
    case PrivateMode::BlinkingCursor: {
      // Starts from the style in effect, so that the shape survives when only the blinking is
      // changed.
      CursorStyle style = shown_cursor_style();
      style.blinking = on;
      return set_cursor_style(style);
    }
    case PrivateMode::SyncUpdate: return;  // the parser's
    case PrivateMode::Win32Input: win32_input_ = on; return;
    default: break;
  }
  auto bit = switch_of(mode);
  if (!bit) {
    return log.debug("Ignoring unknown mode {} in {}", static_cast<int>(mode),
                     on ? "set_private_mode" : "unset_private_mode");
  }
  // This must come before the switch goes on. For ReportAllMouseMotion the mask is 0x2048, which
  // contains its own 0x40; in the other order the new bit would be lost. Going off clears nothing
  // but the mode's own bit.
  if (on) mode_ &= ~excluded_by(mode);
  set_switch(*bit, on);
  // Only turning origin mode on moves the cursor; turning it off leaves it in place.
  if (on && mode == PrivateMode::Origin) go_to(0, 0);
}

/// The width doesn't change, but programs rely on the rest. Setting up a terminal ("tput init")
/// sends this too: what the user has read stays in the history.
void Term::clear_for_column_mode() {
  // Without a bottom the region is the whole screen. Setting it also takes the cursor home, which
  // clear_screen() doesn't do.
  set_scrolling_region(1, {});
  clear_screen(parvex::ClearScreen::All);
}

void Term::set_keypad_application_mode() {
  log.trace("Setting keypad application mode");
  set_switch(TermMode::KeypadApplication, true);
}

void Term::unset_keypad_application_mode() {
  log.trace("Unsetting keypad application mode");
  set_switch(TermMode::KeypadApplication, false);
}

/// Shows the other screen. The alternate one starts empty, with the cursor where it is.
void Term::swap_alt() {
  if (!has_mode(TermMode::AlternateScreen)) {
    // These three lines run only on the way in, while `grid_` is still the primary one and
    // cursor() refers to it. The alternate grid gets a copy of the cursor, pen and charsets
    // included. On the way back the primary grid returns with the cursor it had.
    inactive_grid_.cursor = cursor();
    grid_.saved_cursor = cursor();
    inactive_grid_.reset_lines(0, lines());
  }
  // Each screen has a keyboard stack of its own. The stacks are swapped first, so that the flags
  // shown next are those of the screen that is about to appear.
  std::swap(keyboard_stack_, inactive_keyboard_stack_);
  show_keyboard_modes(top_keyboard_modes());
  std::swap(grid_, inactive_grid_);
  set_switch(TermMode::AlternateScreen, !has_mode(TermMode::AlternateScreen));
  ++damage_.scroll_generation;
  ++damage_.clear_generation;
  // The selection refers to lines of the screen that goes away.
  selection_.reset();
  damage_.damage_fully();
}

KeyboardModes Term::top_keyboard_modes() const {
  // An empty stack means that no flag is on.
  return keyboard_stack_.empty() ? 0 : keyboard_stack_.back();
}

/// Puts the flags among the modes, where readers look for them.
void Term::show_keyboard_modes(KeyboardModes modes) {
  log.trace("Setting keyboard mode to {}", modes);
  mode_ &= ~TermMode::KeyboardFlags;
  // The mask keeps the five bits from 18 to 22, so larger values can't spill into other modes: 5
  // becomes 0x140000, and of 33 only the 1 is left.
  mode_ |= static_cast<TermMode>(modes << keyboard_shift) & TermMode::KeyboardFlags;
}

void Term::set_keyboard_mode(KeyboardModes modes, KeyboardModeChange change) {
  if (!config_.kitty_keyboard) return;
  // Undoes the shift of show_keyboard_modes(): 0x140000 gives 5 again, and removing 4 from that
  // leaves 1.
  auto old = static_cast<KeyboardModes>(std::to_underlying(mode_ & TermMode::KeyboardFlags) >>
                                        keyboard_shift);
  switch (change) {
    case KeyboardModeChange::Replace: return show_keyboard_modes(modes);
    case KeyboardModeChange::Add: return show_keyboard_modes(old | modes);
    case KeyboardModeChange::Remove: return show_keyboard_modes(old & ~modes);
  }
}

void Term::push_keyboard_mode(KeyboardModes modes) {
  if (!config_.kitty_keyboard) return;
  if (keyboard_stack_.size() >= max_keyboard_modes) keyboard_stack_.erase(keyboard_stack_.begin());
  keyboard_stack_.push_back(modes);
  show_keyboard_modes(modes);
}

void Term::pop_keyboard_modes(int count) {
  if (!config_.kitty_keyboard) return;
  // Popping more than there is empties the stack instead of wrapping below zero. With 1 and 5 on
  // the stack, a count of 1 brings back 1, and a count of 9 shows no flags.
  keyboard_stack_.resize(keyboard_stack_.size() - std::min<size_t>(count, keyboard_stack_.size()));
  show_keyboard_modes(top_keyboard_modes());
}

void Term::set_active_charset(int slot) {
  // The slot belongs to the terminal, the charsets to the cursor: swapping the screens exchanges
  // the charsets but keeps the slot.
  active_charset_ = slot;
}

void Term::configure_charset(int slot, Charset charset) {
  cursor().charsets[slot] = charset;
}

CursorStyle Term::shown_cursor_style() const {
  // The configured style holds until a program chooses one, and again after set_cursor_style() is
  // called with none.
  return cursor_style_.value_or(config_.default_cursor_style);
}

void Term::set_cursor_style(std::optional<CursorStyle> style) {
  log.trace("Setting cursor style");
  cursor_style_ = style;
  // The listener is told on every call, even if the blinking stays as it was.
  listener_->cursor_blinking_change();
}

void Term::set_cursor_shape(parvex::CursorShape shape) {
  CursorStyle style = shown_cursor_style();
  style.shape = shape;
  // Blinking is carried over unchanged, so the listener isn't told. From here on the whole style,
  // not just the shape, overrides the configured one.
  cursor_style_ = style;
}

void Term::terminal_attribute(Attribute attribute) {
  Pen& pen = cursor().pen;
  // Colours change most often. They come before the switch, because the processor foresees a
  // comparison better than a jump to one of many places.
  if (attribute.kind == Attribute::Foreground) {
    pen.cell.foreground = attribute.color;
    return;
  }
  if (attribute.kind == Attribute::Background) {
    pen.cell.background = attribute.color;
    return;
  }
  Flags& flags = pen.cell.flags;
  // A cell has at most one kind of underline, so the old kind is cleared before the new one is
  // set. With Flags::None this just removes it.
  auto underline = [&](Flags kind) { flags = (flags & ~Flags::AnyUnderline) | kind; };
  switch (attribute.kind) {
    case Attribute::Reset:
      // Resets colours and flags together. The hyperlink stays, because only set_hyperlink() ends
      // it.
      pen.cell = {};
      pen.underline_color = Color::none();
      break;
    case Attribute::Bold: flags |= Flags::Bold; break;
    case Attribute::Dim: flags |= Flags::Dim; break;
    case Attribute::Italic: flags |= Flags::Italic; break;
    case Attribute::Underline: underline(Flags::Underline); break;
    case Attribute::DoubleUnderline: underline(Flags::DoubleUnderline); break;
    case Attribute::Undercurl: underline(Flags::Undercurl); break;
    case Attribute::DottedUnderline: underline(Flags::DottedUnderline); break;
    case Attribute::DashedUnderline: underline(Flags::DashedUnderline); break;
    case Attribute::Reverse: flags |= Flags::Reverse; break;
    case Attribute::Hidden: flags |= Flags::Hidden; break;
    case Attribute::Strike: flags |= Flags::Strike; break;
    case Attribute::CancelBold: flags &= ~Flags::Bold; break;
    // One attribute ends both, as bold and dim have no separate way to be cancelled together with
    // CancelBold.
    case Attribute::CancelBoldDim: flags &= ~(Flags::Bold | Flags::Dim); break;
    case Attribute::CancelItalic: flags &= ~Flags::Italic; break;
    case Attribute::CancelUnderline: underline(Flags::None); break;
    case Attribute::CancelReverse: flags &= ~Flags::Reverse; break;
    case Attribute::CancelHidden: flags &= ~Flags::Hidden; break;
    case Attribute::CancelStrike: flags &= ~Flags::Strike; break;
    case Attribute::Foreground:
    case Attribute::Background: break;  // see above
    case Attribute::UnderlineColor: pen.underline_color = attribute.color; break;
    // Blinking text isn't supported: the pen stays as it is.
    case Attribute::BlinkSlow:
    case Attribute::BlinkFast:
    case Attribute::CancelBlink:
      log.debug("Term got unhandled attr: {}", static_cast<int>(attribute.kind));
  }
}

void Term::set_hyperlink(std::string_view id, std::string_view uri) {
  log.trace("Setting hyperlink: {}", uri);
  std::shared_ptr<const Hyperlink>& link = cursor().pen.hyperlink;
  // The old link ends in any case. An empty address closes it, and one that is too long leaves the
  // following text without a link rather than with the previous one.
  link.reset();
  if (uri.empty() || id.size() + uri.size() > max_hyperlink) return;
  // Cells written with this pen share one object. Without an id, two links to the same address get
  // different ids and stay apart.
  link = std::make_shared<const Hyperlink>(id.empty() ? next_hyperlink_id() : std::string(id),
                                           std::string(uri));
}

}  // namespace brindle_terminal
