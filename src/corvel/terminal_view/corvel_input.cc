// Keys, text and pastes on their way to the pane.
#include <algorithm>
#include <utility>

#include "base/utf16.h"
#include "corvel/appearance/appearance_menu.h"
#include "corvel/screen/key_bytes.h"
#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/paste_text.h"
#include "vantor/platform/key_present.h"

namespace corvel {

using vantor::Keystroke;
using vantor::Modifiers;

namespace {

std::optional<ZoomStep> zoom_step(const Keystroke& keystroke) {
  const Modifiers& held = keystroke.modifiers;
  if (!held.control || held.alt || held.function) return std::nullopt;
  if (keystroke.key == "+" || keystroke.key == "=") return ZoomStep::In;
  if (keystroke.key == "-") return ZoomStep::Out;
  if (keystroke.key == "0") return ZoomStep::Reset;
  return std::nullopt;
}

/// Ctrl+Tab goes on to the next pane, with Shift back to the one before.
bool is_pane_switch(const Keystroke& keystroke) {
  const Modifiers& held = keystroke.modifiers;
  return keystroke.key == "tab" && held.control && !held.alt && !held.platform && !held.function;
}

}  // namespace

// ---- Keys ----

void Corvel::on_key_down(const vantor::KeyPress& press, Window& window, Context& cx) {
  typed_at_ = cx.app().now();
  if (!composition_.empty()) return;  // the input method has the keys
  bool has_answered = press.is_held && press.keystroke.key == answered_with_;
  if (!has_answered) answered_with_.clear();
  if (has_answered || handle_shortcut(press, window, cx)) return cx.app().stop_propagation();

  PressedKey key{press.keystroke, press.is_held ? KeyEvent::Repeat : KeyEvent::Press,
                 vantor::last_platform_key(), window.caps_lock()};
  if (bytes_for(key).empty()) return;  // it types text
  cx.app().stop_propagation();
  take_input(std::move(key), cx);
}

std::string Corvel::bytes_for(const PressedKey& key) const {
  KeyModes modes = active_ ? key_modes(active_->terminal().lock()->term()) : KeyModes{};
  modes.caps_lock = key.caps_lock;
  return key_bytes(key.keystroke, key.event, key.key, modes);
}

bool Corvel::handle_shortcut(const vantor::KeyPress& press, Window&, Context& cx) {
  const Keystroke& keystroke = press.keystroke;
  auto once = [&](InputItem item) {
    if (!press.is_held && can_use_terminal()) take_input(std::move(item), cx);
    return true;
  };
  if (is_pane_switch(keystroke)) {
    using enum FarCommand::JumpTo;
    return once(PaneStep{keystroke.modifiers.shift ? Previous : Next});
  }
  if (is_ctrl_shift_n(keystroke)) return once(PaneStep{FarCommand::JumpTo::Waiting});
  // For the list of panes, pausing a tab and the settings, which are still to come. No program
  // may get used to these keys.
  if (is_ctrl_shift_o(keystroke) || is_ctrl_shift_s(keystroke) || is_comma_key(keystroke))
    return true;

  if (std::optional<ZoomStep> step = zoom_step(keystroke)) {
    if (!press.is_held) appearance_set_font_size(*step, cx);
    return true;
  }
  if (is_ctrl_shift_c(keystroke)) {
    copy_selection_shortcut(cx);
    return true;
  }
  return paste_from_clipboard(press, cx);
}

void Corvel::on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx) {
  answered_with_.clear();
  if (paste_latch_.release(release.keystroke.key)) return;
  PressedKey key{release.keystroke, KeyEvent::Release, vantor::last_platform_key(),
                 window.caps_lock()};
  if (!bytes_for(key).empty()) take_input(std::move(key), cx);
}

bool Corvel::paste_from_clipboard(const vantor::KeyPress& press, Context& cx) {
  PasteMatch match = paste_latch_.match_paste(press);
  if (match == PasteMatch::NoMatch) return false;
  // Alt+V is for images, which are still to come.
  if (match != PasteMatch::Paste) return true;
  std::optional<std::string> text = cx.app().read_text_from_clipboard();
  if (text && !text->empty()) take_input(PastedText{*std::move(text)}, cx);
  return true;
}

// ---- In the user's order ----

void Corvel::take_input(InputItem item, Context& cx) {
  if (open_request_.is_pending()) {
    open_request_.queue(std::move(item));
  } else {
    carry_out(std::move(item), cx);
  }
}

void Corvel::replay_queued_input(Context& cx) {
  while (std::optional<InputItem> item = open_request_.take_next()) carry_out(*std::move(item), cx);
}

void Corvel::carry_out(InputItem item, Context& cx) {
  if (!can_use_terminal()) return;
  if (auto* typed = std::get_if<TypedInput>(&item)) {
    on_text_input(std::move(typed->text), cx);
  } else if (auto* key = std::get_if<PressedKey>(&item)) {
    std::string bytes = bytes_for(*key);
    // The pane before wanted a letter as a key, and this one wants it as text.
    bool is_text = bytes.empty() && key->event != KeyEvent::Release;
    on_text_input(is_text ? key->keystroke.key_char.value_or("") : std::move(bytes), cx);
  } else if (auto* pasted = std::get_if<PastedText>(&item)) {
    on_text_input(paste_bytes(pasted->text, active_->terminal().bracketed_paste_mode()), cx);
  } else if (auto* step = std::get_if<PaneStep>(&item)) {
    send_pane_command({FarCommand::Jump{step->to, open_request_.begin(), active_->key()}}, cx);
  } else if (auto* walk = std::get_if<PaneWalk>(&item)) {
    send_pane_command(
        {FarCommand::SwitchSession{walk->steps, open_request_.begin(), active_->key(), {}}}, cx);
  }
}

void Corvel::on_text_input(std::string bytes, Context& cx) {
  if (bytes.empty()) return;
  wheel_.clear();
  active_->glass->note_seen();
  headless::Terminal& terminal = active_->terminal();
  if (terminal.display_offset() != 0) {
    terminal.scroll_to_bottom();
    sync_screen_from_terminal(Sync::Always, cx);
  }
  claim_size();
  vantor::key_present::note_input();
  if (recorder_) recorder_->note_typed(bytes);
  send_pane_command({FarCommand::Input{active_->key(), std::move(bytes)}}, cx);
}

/// Another client may have given the pane a size that hides the line with the caret.
void Corvel::claim_size() {
  if (!sent_size_) return;
  auto terminal = active_->terminal().lock();
  bool fits = terminal->term().columns() == sent_size_->cols &&
              terminal->term().lines() == sent_size_->rows;
  if (!fits) offer_command({FarCommand::Resize{*sent_size_}});
}

// ---- Typed text ----

std::optional<vantor::Utf16Selection> Corvel::selection(Window&, Context&) {
  return vantor::Utf16Selection{};
}

std::optional<vantor::Utf16Range> Corvel::composition(Window&, Context&) {
  if (composition_.empty()) return std::nullopt;
  return vantor::Utf16Range{0, base::to_utf16(composition_).size()};
}

std::optional<std::string> Corvel::text_for_range(vantor::Utf16Range range, Window&, Context&) {
  std::u16string text = base::to_utf16(composition_);
  size_t start = std::min(range.start, text.size());
  size_t end = std::clamp(range.end, start, text.size());
  return base::from_utf16(std::u16string_view(text).substr(start, end - start));
}

void Corvel::insert_text(std::optional<vantor::Utf16Range>, std::string_view text, Window& window,
                         Context& cx) {
  clear_composition(window, cx);
  if (!text.empty()) take_input(TypedInput{std::string(text)}, cx);
}

void Corvel::set_composition(std::optional<vantor::Utf16Range>, std::string_view text,
                             std::optional<vantor::Utf16Range>, Window&, Context& cx) {
  composition_ = text;
  cx.notify();
}

void Corvel::clear_composition(Window&, Context& cx) {
  if (composition_.empty()) return;
  composition_.clear();
  cx.notify();
}

std::optional<vantor::Bounds> Corvel::composition_bounds(vantor::Utf16Range, const vantor::Bounds&,
                                                         Window&, Context&) {
  return caret_cell();
}

std::optional<vantor::Bounds> Corvel::caret_cell() const {
  const headless::ScreenCursor& cursor = view_->content.look.cursor;
  if (!shows_terminal() || !cursor.row) return std::nullopt;
  vantor::Bounds cell = cell_bounds(metrics_, {*cursor.row, cursor.column});
  return cell.is_empty() ? std::nullopt : std::optional(cell);
}

// ---- The window's focus ----

void Corvel::activation_changed(Window& window, Context& cx) {
  bool changed = false;
  if (!window.is_active()) {
    paste_latch_.clear();
    answered_with_.clear();
    changed = discard_selection();
  }
  if (can_use_terminal()) {
    if (window.is_active()) claim_size();
    auto modes = active_->terminal().lock()->term().mode();
    if (any(modes & brindle_terminal::TermMode::ReportFocusInOut))
      send_pane_command(
          {FarCommand::Input{active_->key(), window.is_active() ? "\x1b[I" : "\x1b[O"}}, cx);
  }
  if (changed) cx.notify();
}

}  // namespace corvel
