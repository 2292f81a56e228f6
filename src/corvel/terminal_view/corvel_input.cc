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

struct Corvel::Shortcut {
  bool (*matches)(const Keystroke&, const vantor::PlatformKey&);
  void (Corvel::*operation)(const vantor::KeyPress&, Window&, Context&);
  /// The key leads to another terminal, also from one that is lost.
  bool leads_on = false;
};

const Corvel::Shortcut* Corvel::find_shortcut(const Keystroke& keystroke) {
  static constexpr Shortcut shortcuts[] = {
      {is_pane_switch, &Corvel::switch_pane, true},
      {is_ctrl_shift_n, &Corvel::go_to_waiting_pane, true},
      {is_zoom, &Corvel::zoom},
      {is_ctrl_shift_c, &Corvel::copy_selection},
      {is_ctrl_shift_o, &Corvel::find_pane, true},
      // Pausing a tab.
      {is_ctrl_shift_s, &Corvel::toggle_pause},
      // The sessions and settings.
      {is_comma_key, &Corvel::open_settings, true},
  };
  for (const Shortcut& shortcut : shortcuts)
    if (shortcut.matches(keystroke, vantor::last_platform_key())) return &shortcut;
  return nullptr;
}

bool Corvel::is_for_terminal(const vantor::KeyPress& press) const {
  const Layer* layer = front();
  if (!layer || typing_.is_interrupted()) return true;
  if (layer != &message_) return false;
  // An Escape amid typing is for the program, such as an editor.
  if (message_.is_waiting()) return press.keystroke.key != "escape" || !typing_.follows_pause();
  const Shortcut* shortcut = find_shortcut(press.keystroke);
  return shortcut && shortcut->leads_on;
}

void Corvel::on_key_down(const vantor::KeyPress& press, Window& window, Context& cx) {
  typing_.press(press);
  text_follows_ = false;
  if (shelf_.handle_key(press, window)) return cx.app().stop_propagation();
  if (drop_.answer(press, *this, cx) || picture_.answer(press, *this, cx) ||
      call_off_late_terminal(press, window, cx) || (press.is_held && typing_.is_key_stray()))
    return cx.app().stop_propagation();
  Layer* layer = front();
  if (!is_for_terminal(press)) {
    Layer::KeyUse use = layer->press(press, *this, window, cx);
    if (front() != layer) typing_.turn();
    text_follows_ = use == Layer::KeyUse::Typing;
    if (use == Layer::KeyUse::Done) cx.app().stop_propagation();
    if (use != Layer::KeyUse::ForTerminal) return;
  }
  // The input method has the keys. Those with Ctrl or Alt have come back from it.
  const bool is_chord = press.keystroke.modifiers.control || press.keystroke.modifiers.alt;
  if (!composition_.is_empty() && !is_chord) {
    text_follows_ = true;
    return;
  }
  if (dictation_.press(press, *this, window, cx)) return cx.app().stop_propagation();
  if (handle_shortcut(press, window, cx)) return cx.app().stop_propagation();

  PressedKey key{press.keystroke, press.is_held ? KeyEvent::Repeat : KeyEvent::Press,
                 vantor::last_platform_key(), window.caps_lock()};
  text_follows_ = bytes_for(key).empty();
  if (text_follows_) return;
  cx.app().stop_propagation();
  take_input(std::move(key), cx);
}

/// Escape calls off a terminal that is late, once the status bar offers that. Before, and amid
/// typing, it is for the program.
bool Corvel::call_off_late_terminal(const vantor::KeyPress& press, Window& window, Context& cx) {
  const bool calls_off = press.keystroke.key == "escape" && !press.keystroke.modifiers.any() &&
                         typing_.follows_pause() && !front() &&
                         typing_.late_terminal(cx.app().now());
  if (!calls_off) return false;
  if (!typing_.awaits_another()) {
    lose_input({}, cx);  // Ctrl+Tab, say, waits for a terminal that was lost
  } else if (can_go_back()) {
    go_back_to_terminal(window, cx);
  } else {
    typing_.call_off();
    open_palette(window, cx);
  }
  return true;
}

void Corvel::on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx) {
  const bool is_stray = dictation_.release(release) || typing_.is_key_stray();
  if (paste_latch_.release(release.keystroke.key) || is_stray || front()) return;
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
  const Shortcut* shortcut = find_shortcut(press.keystroke);
  if (!shortcut) return paste_from_clipboard(press, cx);
  if (!press.is_held) (this->*shortcut->operation)(press, window, cx);
  return true;
}

void Corvel::switch_pane(const vantor::KeyPress& press, Window&, Context& cx) {
  using enum FarCommand::JumpTo;
  take_step(PaneStep{press.keystroke.modifiers.shift ? Previous : Next}, cx);
}

void Corvel::go_to_waiting_pane(const vantor::KeyPress&, Window&, Context& cx) {
  take_step(PaneStep{FarCommand::JumpTo::Waiting}, cx);
}

void Corvel::find_pane(const vantor::KeyPress&, Window&, Context& cx) {
  take_step(PaneSearch{}, cx);
}

void Corvel::zoom(const vantor::KeyPress& press, Window&, Context& cx) {
  appearance_set_font_size(*zoom_step(press.keystroke), cx);
}

std::optional<std::string> Corvel::take_paste(const vantor::KeyPress& press, Context& cx) {
  PasteMatch match = paste_latch_.match_paste(press);
  if (match == PasteMatch::NoMatch) return std::nullopt;
  // Alt+V pastes pictures, which a list has no use for.
  if (match != PasteMatch::Paste) return "";
  return cx.app().read_text_from_clipboard().value_or(std::nullopt).value_or("");
}

// ---- In the user's order ----

void Corvel::take_input(InputItem item, Context& cx) {
  if (!is_release(item) && dictation_.drops_input()) return;
  // With this key the notice of lost input may come, stand out or go.
  if (typing_.has_lost() || front()) cx.notify();
  if (auto now = typing_.take(std::move(item), cx.app().now()))
    return carry_out(*std::move(now), cx);
  if (typing_.has_lost()) cx.notify();
}

void Corvel::take_step(InputItem step, Context& cx) {
  if (typing_.drops_step(front() != nullptr)) return cx.notify();
  const bool is_lost = front() == &message_ && !shown_.is_live();
  if ((typing_.awaits_return() || is_lost) && leave_lost_terminal(step, cx)) return;
  // Whoever has read that a terminal is late may look for another one.
  const bool is_late = typing_.follows_pause() && typing_.late_terminal(cx.app().now());
  if (is_late && std::holds_alternative<PaneSearch>(step)) {
    typing_.turn();
    return open_jump_list(cx);
  }
  if (auto now = typing_.take_step(std::move(step), cx.app().now()))
    return carry_out(*std::move(now), cx);
  status_.expect_late(cx);
}

/// Leads on to another server, if one is connected: nobody has to wait for a lost terminal.
bool Corvel::leave_lost_terminal(const InputItem& step, Context& cx) {
  if (!connections_.find_other()) return false;
  if (std::holds_alternative<PaneSearch>(step)) {
    typing_.turn();
    open_jump_list(cx);  // Escape leads back to what tells of the loss
    return true;
  }
  std::optional<ServerPane> next = next_.after(step);
  if (!next || next->server == connections_.current().id) return false;
  // Right after the connection broke the user may not know of it. They mean the next terminal of
  // this machine, so the step must not lead to another machine.
  if (typing_.has_list_changed()) {
    typing_.lose_step();
    cx.notify();
    return true;
  }
  close_layers();
  choose_pane(*std::move(next), cx);
  return true;
}

void Corvel::replay_queued_input(Context& cx) {
  // A list that the user has opened meanwhile isn't what they typed for.
  const bool had_list = jump_.is_open();
  while (std::optional<InputItem> item = typing_.take_next())
    had_list || !jump_.is_open() ? carry_out(*std::move(item), cx) : type_into_list(*item, cx);
}

/// The item was typed for the list of panes, which has opened only now. Enter chooses what is found
/// alone, and what follows goes there. Among several, nobody has seen what it would choose, so it
/// and the rest are lost.
void Corvel::type_into_list(const InputItem& item, Context& cx) {
  if (auto* typed = std::get_if<TypedInput>(&item)) return jump_.type(typed->text);
  if (auto* pasted = std::get_if<PastedText>(&item)) return jump_.type(pasted->text);
  auto* key = std::get_if<PressedKey>(&item);
  if (!key || key->event == KeyEvent::Release) return;
  const vantor::Modifiers& held = key->keystroke.modifiers;
  if (held.control || held.alt || held.platform) return;
  if (key->keystroke.key == "backspace") return jump_.erase();
  if (key->event == KeyEvent::Repeat) return;
  if (key->keystroke.key == "escape") return jump_.close();
  if (key->keystroke.key != "enter") return;
  jump_.list_known_panes();  // the worker's answer comes later
  if (const std::optional<JumpKey> found = jump_.only_match()) {
    jump_.close();
    ServerPane pane{found->connection, found->pane_id};
    if (pane != next_.here()) open_pane_of(std::move(pane), cx);
    return;
  }
  lose_input({}, cx);
  typing_.interrupt(Typing::By::List);
}

void Corvel::carry_out(InputItem item, Context& cx) {
  // The terminal may have come behind a list that the user has opened meanwhile. What they had
  // typed for it still goes there.
  const bool is_there = front() ? shown_.is_live() : can_type_into_pane();
  if (!is_there) return keep_for_return(std::move(item), cx);
  if (std::optional<ServerPane> next = next_.after_over_servers(item)) {
    if (next != next_.here()) open_pane_of(*std::move(next), cx);
    return;
  }
  if (auto* typed = std::get_if<TypedInput>(&item)) {
    type_into_pane(std::move(typed->text), cx);
  } else if (auto* key = std::get_if<PressedKey>(&item)) {
    std::string bytes = bytes_for(*key);
    // Some programs want a letter as a key, and others as text. The key may have waited, and be for
    // another program than when it was pressed.
    bool is_text = bytes.empty() && key->event != KeyEvent::Release;
    type_into_pane(is_text ? key->keystroke.key_char.value_or("") : std::move(bytes), cx);
  } else if (auto* pasted = std::get_if<PastedText>(&item)) {
    const bool is_bracketed = shown_->terminal().bracketed_paste_mode();
    // Nothing was printed there yet: its shell is only starting, and would run each line.
    const bool is_starting = !is_bracketed && shown_->glass->progress().applied == 0;
    if (is_starting && pasted->text.find_first_of("\r\n") != std::string::npos)
      return lose_input("Оболочка ещё не была готова", cx);
    type_into_pane(paste_bytes(pasted->text, is_bracketed), cx);
  } else if (auto* picture = std::get_if<PastedPicture>(&item)) {
    picture_.begin(std::move(picture->paste), cx);
    status_.expect_late(cx);
  } else if (auto* step = std::get_if<PaneStep>(&item)) {
    send({FarCommand::Jump{step->to, begin_choice(next_.after(item), cx), shown_->key()}}, cx);
  } else if (auto* walk = std::get_if<PaneWalk>(&item)) {
    const uint64_t number = begin_choice(next_.after(item), cx);
    send({FarCommand::SwitchSession{walk->steps, number, shown_->key(), {}}}, cx);
  } else if (std::holds_alternative<PaneSearch>(item) && !front()) {
    open_jump_list(cx);
  } else if (std::holds_alternative<PauseToggle>(item) &&
             have_several_servers(connections_.slots())) {
    pause_over_servers(cx);
  } else if (std::holds_alternative<PauseToggle>(item)) {
    pause_request_ = begin_choice({}, cx);
    send({FarCommand::ResumeOrigin{*pause_request_, shown_->key()}}, cx);
  }
}

void Corvel::type_into_pane(std::string bytes, Context& cx) {
  if (bytes.empty()) return;
  pointer_.forget_wheel();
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
  if (!shown_ || shown_->brain->connection->is_open()) return lose_input({}, cx);
  typing_.begin_return(connections_.current().id, cx.app().now());
  std::vector<InputItem> first;
  first.push_back(std::move(item));
  typing_.put_first(std::move(first), cx.app().now());
}

void Corvel::lose_input(std::string why, Context& cx) {
  typing_.lose({std::move(why)});
  cx.notify();
}

void Corvel::lose_input_in(const PaneKey& pane, std::string why, Context& cx) {
  typing_.lose_in(pane, {std::move(why)});
  cx.notify();
}

/// Reports the pointer or the focus to the program, if it can hear of them now.
void Corvel::tell_program(std::string report) {
  if (can_type_into_pane())
    connections_.send({FarCommand::Report{shown_->key(), std::move(report)}});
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
  drop_.reset(*this, cx);
  // An input method also types without a key, as when the user clicks on one of its words. That
  // counts as a key.
  if (!std::exchange(text_follows_, false)) typing_.press({.pressed_at = cx.app().now()});
  typing_.note_text();
  if (is_for_terminal({})) return take_input(TypedInput{std::string(text)}, cx);
  if (Layer* layer = front()) layer->insert_text(std::string(text), *this, window, cx);
}

void Corvel::set_composition(std::optional<vantor::Utf16Range>, std::string_view text,
                             std::optional<vantor::Utf16Range>, Window&, Context& cx) {
  typing_.press({.pressed_at = cx.app().now()});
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

void Corvel::note_sight(const Window& window, Context& cx) {
  const Sight::At in_view = !window.is_active() ? Sight::At::Nothing
                            : front()           ? Sight::At::Front
                                                : Sight::At::Terminal;
  typing_.see(in_view, cx.app().now());
}

void Corvel::activation_changed(Window& window, Context& cx) {
  bool is_active = window.is_active();
  check_errands(window, cx);
  // A pane that calls for the user is looked at from now on.
  bool changed = is_active && shown_ && shown_->meta.stamp;
  if (!is_active) {
    paste_latch_.clear();
    for (Errand* errand : errands_) errand->lose_keyboard(cx);
    changed = pointer_.discard_selection();
  } else if (settings_.reload()) {
    palette_news_.tell_settings();
    changed = true;
  }
  note_sight(window, cx);
  if (can_type_into_pane()) {
    if (is_active) {
      claim_size();
      memory_.save_again();
    }
    auto modes = shown_->terminal().lock()->term().mode();
    if (any(modes & brindle_terminal::TermMode::ReportFocusInOut))
      tell_program(is_active ? "\x1b[I" : "\x1b[O");
  }
  if (changed) cx.notify();
}

}  // namespace corvel
