// Keys, text and pastes on their way to the pane.
#include <utility>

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

bool is_zoom(const Keystroke& keystroke, const vantor::PlatformKey&) {
  return zoom_step(keystroke).has_value();
}

/// Ctrl+Tab goes on to the next pane, with Shift back to the one before.
bool is_pane_switch(const Keystroke& keystroke, const vantor::PlatformKey&) {
  const Modifiers& held = keystroke.modifiers;
  return keystroke.key == "tab" && held.control && !held.alt && !held.platform && !held.function;
}

}  // namespace

// ---- Keys ----

void Corvel::on_key_down(const vantor::KeyPress& press, Window& window, Context& cx) {
  if (shelf_.handle_key(press, window)) return cx.app().stop_propagation();
  if (answer_drop(press, cx)) return cx.app().stop_propagation();
  if (Layer* layer = front()) {
    Layer::KeyUse use = layer->press(press, *this, window, cx);
    if (use == Layer::KeyUse::Done) cx.app().stop_propagation();
    // The palette goes when the terminal comes that was chosen with this key.
    if (!layer->is_open() || layer == &palette_) message_.keys.note_answer(press);
    if (use != Layer::KeyUse::ForTerminal) return;
  } else {
    message_.keys.typed_for_terminal(press, cx.app().now());
  }
  if (!composition_.is_empty()) return;  // the input method has the keys
  if (press_for_dictation(press, window, cx)) return cx.app().stop_propagation();
  if (message_.keys.is_held_answer(press) || handle_shortcut(press, window, cx))
    return cx.app().stop_propagation();

  PressedKey key{press.keystroke, press.is_held ? KeyEvent::Repeat : KeyEvent::Press,
                 vantor::last_platform_key(), window.caps_lock()};
  if (bytes_for(key).empty()) return;  // it types text
  cx.app().stop_propagation();
  take_input(std::move(key), cx);
}

void Corvel::on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx) {
  bool was_answer = message_.keys.release(release.keystroke.key);
  was_answer |= dictation_.release(release);
  if (paste_latch_.release(release.keystroke.key) || was_answer || front()) return;
  PressedKey key{release.keystroke, KeyEvent::Release, vantor::last_platform_key(),
                 window.caps_lock()};
  if (!bytes_for(key).empty()) take_input(std::move(key), cx);
}

std::string Corvel::bytes_for(const PressedKey& key) const {
  KeyModes modes = shown_ ? key_modes(shown_->terminal().lock()->term()) : KeyModes{};
  modes.caps_lock = key.caps_lock;
  return key_bytes(key.keystroke, key.event, key.key, modes);
}

// ---- Shortcuts ----

bool Corvel::handle_shortcut(const vantor::KeyPress& press, Window& window, Context& cx) {
  struct Shortcut {
    bool (*matches)(const Keystroke&, const vantor::PlatformKey&);
    void (Corvel::*operation)(const vantor::KeyPress&, Window&, Context&);
  };
  static constexpr Shortcut shortcuts[] = {
      {is_pane_switch, &Corvel::switch_pane},
      {is_ctrl_shift_n, &Corvel::go_to_waiting_pane},
      {is_zoom, &Corvel::zoom},
      {is_ctrl_shift_c, &Corvel::copy_selection},
      {is_ctrl_shift_o, &Corvel::find_pane},
      // Pausing a tab.
      {is_ctrl_shift_s, &Corvel::toggle_pause},
      // The sessions and settings.
      {is_comma_key, &Corvel::open_settings},
  };
  for (const Shortcut& shortcut : shortcuts) {
    if (!shortcut.matches(press.keystroke, vantor::last_platform_key())) continue;
    if (!press.is_held) (this->*shortcut.operation)(press, window, cx);
    return true;
  }
  return paste_from_clipboard(press, cx);
}

void Corvel::switch_pane(const vantor::KeyPress& press, Window&, Context& cx) {
  using enum FarCommand::JumpTo;
  take_input(PaneStep{press.keystroke.modifiers.shift ? Previous : Next}, cx);
}

void Corvel::go_to_waiting_pane(const vantor::KeyPress&, Window&, Context& cx) {
  take_input(PaneStep{FarCommand::JumpTo::Waiting}, cx);
}

void Corvel::find_pane(const vantor::KeyPress&, Window&, Context& cx) {
  take_input(PaneSearch{}, cx);
}

void Corvel::zoom(const vantor::KeyPress& press, Window&, Context& cx) {
  appearance_set_font_size(*zoom_step(press.keystroke), cx);
}

std::optional<std::string> Corvel::take_paste(const vantor::KeyPress& press, Context& cx) {
  PasteMatch match = paste_latch_.match_paste(press);
  if (match == PasteMatch::NoMatch) return std::nullopt;
  // Alt+V is for pictures.
  if (match != PasteMatch::Paste) return "";
  return cx.app().read_text_from_clipboard().value_or(std::nullopt).value_or("");
}

// ---- In the user's order ----

void Corvel::take_input(InputItem item, Context& cx) {
  if (request_.must_queue()) {
    request_.note_typing(cx.app().now());
    request_.queue(std::move(item));
    if (front()) cx.notify();  // a message tells what may be lost
  } else {
    carry_out(std::move(item), cx);
  }
}

void Corvel::replay_queued_input(Context& cx) {
  while (std::optional<InputItem> item = request_.take_next()) carry_out(*std::move(item), cx);
}

void Corvel::carry_out(InputItem item, Context& cx) {
  if (jump_.is_open()) {
    // It was opened by what came before this, and isn't meant for the terminal.
    if (auto* typed = std::get_if<TypedInput>(&item)) jump_.type(typed->text);
    if (auto* pasted = std::get_if<PastedText>(&item)) jump_.type(pasted->text);
    return;
  }
  // The palette was opened while the pane was still on its way.
  const bool is_behind_palette = front() == &palette_ && live_pane(shown_, connections_);
  if (!can_use_terminal() && !is_behind_palette) return keep_for_return(std::move(item), cx);
  if (go_over_servers(item, cx)) return;
  if (auto* typed = std::get_if<TypedInput>(&item)) {
    type_into_pane(std::move(typed->text), cx);
  } else if (auto* key = std::get_if<PressedKey>(&item)) {
    std::string bytes = bytes_for(*key);
    // The pane before wanted a letter as a key, and this one wants it as text.
    bool is_text = bytes.empty() && key->event != KeyEvent::Release;
    type_into_pane(is_text ? key->keystroke.key_char.value_or("") : std::move(bytes), cx);
  } else if (auto* pasted = std::get_if<PastedText>(&item)) {
    type_into_pane(paste_bytes(pasted->text, shown_->terminal().bracketed_paste_mode()), cx);
  } else if (auto* picture = std::get_if<PastedPicture>(&item)) {
    insert_picture(std::move(picture->paste), cx);
  } else if (auto* step = std::get_if<PaneStep>(&item)) {
    send({FarCommand::Jump{step->to, request_.begin(), shown_->key()}}, cx);
  } else if (auto* walk = std::get_if<PaneWalk>(&item)) {
    send({FarCommand::SwitchSession{walk->steps, request_.begin(), shown_->key(), {}}}, cx);
  } else if (std::holds_alternative<PaneSearch>(item) && !is_behind_palette) {
    open_jump_list(cx);
  } else if (std::holds_alternative<PauseToggle>(item) &&
             have_several_servers(connections_.slots())) {
    pause_over_servers(cx);
  } else if (std::holds_alternative<PauseToggle>(item)) {
    pause_request_ = request_.begin();
    send({FarCommand::ResumeOrigin{*pause_request_, shown_->key()}}, cx);
  }
}

void Corvel::type_into_pane(std::string bytes, Context& cx) {
  if (bytes.empty()) return;
  wheel_.clear();
  if (notices_.note_typed()) cx.notify();
  resume_before_input(cx);
  shown_->glass->note_seen();
  scroll_to_live_end(cx);
  claim_size();
  vantor::key_present::note_input();
  if (recorder_) recorder_->note_typed(bytes);
  FarCommand command{FarCommand::Input{shown_->key(), std::move(bytes)}};
  if (!send(std::move(command), cx))
    keep_for_return(TypedInput{std::move(std::get<FarCommand::Input>(command.what).bytes)}, cx);
}

/// A connection that has just broken takes nothing more, which its worker is about to tell. The
/// user doesn't know yet, and types on.
void Corvel::keep_for_return(InputItem item, Context& cx) {
  if (front() || !shown_ || shown_->brain->connection->failure()) return;
  request_.begin_return(cx.app().now());
  request_.put_first({std::move(item)});
}

/// Another client may have given the pane a size that hides the line with the caret.
void Corvel::claim_size() {
  const std::optional<headless::PaneSize>& size = connections_.current().sent_size;
  if (!size) return;
  auto terminal = shown_->terminal().lock();
  bool fits = terminal->term().columns() == size->cols && terminal->term().lines() == size->rows;
  if (!fits) connections_.send({FarCommand::Resize{*size}});
}

// ---- Typed text ----

std::optional<vantor::Utf16Selection> Corvel::selection(Window&, Context&) {
  return vantor::Utf16Selection{};
}

std::optional<vantor::Utf16Range> Corvel::composition(Window&, Context&) {
  return composition_.range();
}

std::optional<std::string> Corvel::text_for_range(vantor::Utf16Range range, Window&, Context&) {
  return composition_.text_for_range(range);
}

void Corvel::insert_text(std::optional<vantor::Utf16Range>, std::string_view text, Window& window,
                         Context& cx) {
  clear_composition(window, cx);
  if (text.empty()) return;
  reset_transient_overlays(cx);
  if (Layer* layer = front()) return layer->insert_text(std::string(text), *this, window, cx);
  take_input(TypedInput{std::string(text)}, cx);
}

void Corvel::set_composition(std::optional<vantor::Utf16Range>, std::string_view text,
                             std::optional<vantor::Utf16Range>, Window&, Context& cx) {
  composition_.set(text);
  cx.notify();
}

void Corvel::clear_composition(Window&, Context& cx) {
  if (composition_.clear()) cx.notify();
}

std::optional<vantor::Bounds> Corvel::composition_bounds(vantor::Utf16Range, const vantor::Bounds&,
                                                         Window&, Context&) {
  return front() ? front()->caret() : caret_cell();
}

std::optional<vantor::Bounds> Corvel::caret_cell() const {
  const headless::ScreenCursor& cursor = shown_.screen().content.look.cursor;
  if (!shown_ || !cursor.row) return std::nullopt;
  vantor::Bounds cell = cell_bounds(metrics_, {*cursor.row, cursor.column});
  return cell.is_empty() ? std::nullopt : std::optional(cell);
}

// ---- The window's focus ----

void Corvel::activation_changed(Window& window, Context& cx) {
  bool is_active = window.is_active();
  check_dictation(window, cx);
  // A pane that calls for the user is looked at from now on.
  bool changed = is_active && shown_ && shown_->meta.stamp;
  if (!is_active) {
    paste_latch_.clear();
    dictation_.forget_held_keys();
    give_up_picture();
    message_.keys.release();
    changed = discard_selection();
  } else if (settings_.reload()) {
    palette_news_.tell_settings();
    changed = true;
  }
  if (can_use_terminal()) {
    if (is_active) claim_size();
    auto modes = shown_->terminal().lock()->term().mode();
    if (any(modes & brindle_terminal::TermMode::ReportFocusInOut))
      send({FarCommand::Input{shown_->key(), is_active ? "\x1b[I" : "\x1b[O"}}, cx);
  }
  if (changed) cx.notify();
}

}  // namespace corvel
