/*
 * Turns button, movement and wheel events over the shown terminal into a selection, a hover mark
 * and a PointerEffect that the caller carries out. A press may store a gesture, drags feed it and
 * the release consumes it, so drag and release need a press that counted. Places of buttons and
 * movements pass through text_at, while the wheel only needs the cell below it.
 */
#include "corvel/terminal_view/terminal_pointer.h"

namespace corvel {

/// What the user sees at this place: formulas move the text around them.
std::optional<PointedText> TerminalPointer::text_at(vantor::Point place) const {
  std::optional<PointedText> text = pointed_text(metrics_, place);
  if (text) shown_.formulas()->point_at_text(*text);
  return text;
}

// ---- Buttons ----

void TerminalPointer::press(const vantor::ButtonPress& press) {
  // Clears what an earlier press left, so a press that yields no gesture can't leave the old one
  // active.
  let_go();
  gesture_ = press_on_screen(shown_.screen(), text_at(press.position), shown_->terminal(), press,
                             shown_->key());
  if (gesture_) items_.note_press(*gesture_, shown_);
}

std::optional<vantor::MouseButton> TerminalPointer::button() const {
  return gesture_ ? std::optional(gesture_->button) : std::nullopt;
}

bool TerminalPointer::drag(const vantor::PointerMove& move) {
  // The button has come up, and the window heard nothing of it.
  if (move.pressed_button != gesture_->button) return discard_selection();
  return drag_selection_to(*gesture_, shown_.screen(), text_at(move.position));
}

PointerEffect TerminalPointer::release(const vantor::ButtonRelease& release) {
  // The gesture is taken out before it is evaluated, so button() is empty afterwards whatever the
  // outcome.
  ReleaseOutcome outcome = finish_selection_gesture(*std::exchange(gesture_, std::nullopt),
                                                    shown_.screen(), text_at(release.position),
                                                    shown_->terminal(), release, shown_->key());
  return std::visit([](auto& what) -> PointerEffect { return std::move(what); }, outcome);
}

void TerminalPointer::let_go() {
  gesture_.reset();
  shown_.screen().selecting = false;
}

// ---- What is marked ----

bool TerminalPointer::hover(std::optional<vantor::Point> place) {
  const bool is_dragged = gesture_ && gesture_->moved;
  // A gesture that has moved suppresses the mark: hover then gets no character, as if the pointer
  // were elsewhere.
  const std::optional<PointedText> text = place && !is_dragged ? text_at(*place) : std::nullopt;
  return shown_.screen().hover(text ? text->character : std::nullopt);
}

std::optional<std::string> TerminalPointer::selected_text() const {
  return shown_ ? corvel::selected_text(shown_.screen(), shown_->terminal()) : std::nullopt;
}

bool TerminalPointer::discard_selection() {
  let_go();
  // Kept in a variable because both marks must go: with the two calls joined by ||, a cleared
  // selection would skip clear_hover.
  const bool had_selection = shown_.screen().clear_selection();
  return shown_.screen().clear_hover() || had_selection;
}

// ---- The wheel ----

PointerEffect TerminalPointer::turn_wheel(const vantor::WheelScroll& wheel) {
  std::optional<ScreenCellPlace> cell = pixel_to_cell(metrics_, wheel.position);
  std::optional<float> moved = cell ? wheel_lines(wheel.delta, metrics_, *cell) : std::nullopt;
  if (!moved) return {};

  headless::Terminal& terminal = shown_->terminal();
  WheelMode mode = wheel_mode(*terminal.lock(), *cell);
  // Parts of a line add up in wheel_: two turns of 0.5 give 0 and then 1, and a 0 ends the call
  // without effect.
  int lines = wheel_.take_lines(mode, *moved);
  if (lines == 0) return {};
  if (mode.use == WheelMode::Use::ScrollHistory) {
    terminal.lock()->term().scroll_display(lines);
    return ShowHistory{};
  }
  base::Result<std::string> input = wheel_input(mode, lines, *cell, wheel.modifiers);
  if (!input) return TellProblem{std::move(input.error().text)};
  if (input->empty()) return {};
  return SendReport{*std::move(input)};
}

// ---- Its end ----

void TerminalPointer::leave() {
  discard_selection();
  items_.forget(shown_);
}

}  // namespace corvel
