// Selecting, copying and scrolling.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- Buttons ----

void Corvel::on_press(const vantor::ButtonPress& press, Window& window, Context& cx) {
  gesture_.reset();
  shown_.screen().selecting = false;
  if (!can_select()) return;
  reset_transient_overlays(cx);
  window.focus(focus_);
  gesture_ = press_on_screen(shown_.screen(), metrics_, shown_->terminal(), press, shown_->key());
  if (gesture_) items_.note_press(*gesture_, shown_);
  cx.notify();
}

void Corvel::on_move(const vantor::PointerMove& move, Window& window, Context& cx) {
  if (drag_files(window, cx)) return;
  if (!gesture_) {
    if (!move.pressed_button) check_paths(cx);
    if (mark_item_under_pointer(window)) cx.notify();
    return;
  }
  if (move.pressed_button != gesture_->button) {
    // It was let go where nobody saw it.
    if (discard_selection()) cx.notify();
  } else if (drag_selection_to(*gesture_, shown_.screen(), metrics_, move.position)) {
    cx.notify();
  }
}

void Corvel::on_release(const vantor::ButtonRelease& release, Window& window, Context& cx) {
  if (!gesture_ || release.button != gesture_->button) return;
  SelectionGesture gesture = *std::exchange(gesture_, std::nullopt);
  if (!can_use_terminal()) return;
  ReleaseOutcome outcome = finish_selection_gesture(std::move(gesture), shown_.screen(), metrics_,
                                                    shown_->terminal(), release, shown_->key());
  if (auto* copy = std::get_if<CopyText>(&outcome)) {
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(std::move(copy->text)));
  } else if (auto* item = std::get_if<OpenItem>(&outcome)) {
    open(std::move(*item), window, cx);
  } else if (auto* click = std::get_if<SendClick>(&outcome)) {
    tell_program(std::move(click->bytes));
  }
  cx.notify();
}

// ---- The selection ----

void Corvel::copy_selection(const vantor::KeyPress&, Window&, Context& cx) {
  auto text = selection_text_from_rows(shown_.screen().selection, shown_.screen().content.rows);
  if (!text) text = shown_.formulas()->selected_text();
  if (text) cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(*std::move(text)));
}

bool Corvel::discard_selection() {
  gesture_.reset();
  shown_.screen().selecting = false;
  bool had_selection = shown_.screen().clear_selection();
  return shown_.screen().clear_hover() || had_selection;
}

bool Corvel::can_select() const {
  return is_uncovered() && !typing_.is_pending() && composition_.is_empty();
}

// ---- The wheel ----

void Corvel::on_wheel(const vantor::WheelScroll& wheel, Window&, Context& cx) {
  if (!can_use_terminal() || typing_.is_pending()) return;
  std::optional<ScreenCellPlace> cell = pixel_to_cell(metrics_, wheel.position);
  std::optional<float> moved = cell ? wheel_lines(wheel.delta, metrics_, *cell) : std::nullopt;
  if (!moved) return;

  headless::Terminal& terminal = shown_->terminal();
  WheelMode mode = wheel_mode(*terminal.lock(), *cell);
  int lines = wheel_.take_lines(mode, *moved);
  if (lines == 0) return;
  if (mode.use == WheelMode::Use::ScrollHistory) {
    if (lines > 0) lines += shown_.formulas()->lines_above();
    terminal.lock()->term().scroll_display(lines);
    return sync_screen_from_terminal(ShownPane::Look::Always, cx);
  }
  base::Result<std::string> input = wheel_input(mode, lines, *cell, wheel.modifiers);
  if (!input) {
    show_error(std::move(input.error().text), cx);
  } else if (!input->empty()) {
    tell_program(*std::move(input));
  }
}

void Corvel::scroll_to_live_end(Context& cx) {
  if (!shown_ || shown_.is_at_live_bottom()) return;
  shown_->terminal().scroll_to_bottom();
  sync_screen_from_terminal(ShownPane::Look::Always, cx);
}

}  // namespace corvel
