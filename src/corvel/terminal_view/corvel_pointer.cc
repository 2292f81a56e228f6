// Selecting, copying and scrolling.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- Buttons ----

void Corvel::on_press(const vantor::ButtonPress& press, Window& window, Context& cx) {
  gesture_.reset();
  view_->selecting = false;
  if (!can_use_terminal() || open_request_.is_pending() || !composition_.empty()) return;
  window.focus(focus_);
  gesture_ = press_on_screen(*view_, metrics_, active_->terminal(), press, active_->key());
  cx.notify();
}

void Corvel::on_move(const vantor::PointerMove& move, Window&, Context& cx) {
  if (!gesture_) return;
  if (move.pressed_button != gesture_->button) {
    // It was let go where nobody saw it.
    if (discard_selection()) cx.notify();
  } else if (drag_selection_to(*gesture_, *view_, metrics_, move.position)) {
    cx.notify();
  }
}

void Corvel::on_release(const vantor::ButtonRelease& release, Window&, Context& cx) {
  if (!gesture_ || release.button != gesture_->button) return;
  SelectionGesture gesture = *std::exchange(gesture_, std::nullopt);
  if (!can_use_terminal()) return;
  ReleaseOutcome outcome = finish_selection_gesture(std::move(gesture), *view_, metrics_,
                                                    active_->terminal(), release, active_->key());
  if (auto* copy = std::get_if<CopyText>(&outcome)) {
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(std::move(copy->text)));
  } else if (auto* click = std::get_if<SendClick>(&outcome)) {
    send_pane_command({FarCommand::Input{active_->key(), std::move(click->bytes)}}, cx);
  }
  cx.notify();
}

// ---- The selection ----

void Corvel::copy_selection_shortcut(Context& cx) {
  auto text = selection_text_from_rows(view_->selection, view_->content.rows);
  if (text) cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(*std::move(text)));
}

bool Corvel::discard_selection() {
  gesture_.reset();
  view_->selecting = false;
  bool had_selection = view_->clear_selection();
  return view_->clear_hover() || had_selection;
}

// ---- The wheel ----

void Corvel::on_wheel(const vantor::WheelScroll& wheel, Window&, Context& cx) {
  if (!can_use_terminal() || open_request_.is_pending()) return;
  std::optional<ScreenCellPlace> cell = pixel_to_cell(metrics_, wheel.position);
  std::optional<float> moved = cell ? wheel_lines(wheel.delta, metrics_, *cell) : std::nullopt;
  if (!moved) return;

  headless::Terminal& terminal = active_->terminal();
  WheelMode mode = wheel_mode(*terminal.lock(), *cell);
  int lines = wheel_.take_lines(mode, *moved);
  if (lines == 0) return;
  if (mode.use == WheelMode::Use::ScrollHistory) {
    terminal.lock()->term().scroll_display(lines);
    return sync_screen_from_terminal(Sync::Always, cx);
  }
  base::Result<std::string> input = wheel_input(mode, lines, *cell, wheel.modifiers);
  if (!input) {
    show_notice(std::move(input.error().text), cx);
  } else if (!input->empty()) {
    send_pane_command({FarCommand::Input{active_->key(), *std::move(input)}}, cx);
  }
}

}  // namespace corvel
