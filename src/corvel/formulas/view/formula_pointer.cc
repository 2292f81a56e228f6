// What the pointer does on the overlay's panel.
#include <cmath>
#include <string>
#include <utility>

#include "corvel/formulas/view/formula_overlay.h"

namespace corvel {

using vantor::ButtonPress;
using vantor::PointerMove;
using vantor::WheelScroll;

// Called at the end of each paint that has a panel. While the source is shown no block is drawn,
// so there is nothing for the wheel to move.
void FormulaOverlay::listen(vantor::Window& window) {
  listen_for(&FormulaOverlay::on_press, window);
  listen_for(&FormulaOverlay::on_move, window);
  listen_for(&FormulaOverlay::on_leave, window);
  if (screen_.shows_source) return;
  listen_for(&FormulaOverlay::on_wheel, window);
}

template <class Event>
void FormulaOverlay::listen_for(Taken (FormulaOverlay::*react)(const Event&, bool, vantor::App&),
                                vantor::Window& window) {
  // Holds the overlay weakly, so a listener doesn't keep it alive. That works only if the overlay
  // is owned by a shared_ptr; otherwise lock() gives null and each event is dropped.
  window.on_mouse_event<Event>([weak = weak_from_this(), view = window.current_view(), react](
                                   const Event& event, vantor::DispatchPhase phase,
                                   vantor::Window& window, vantor::App& app) {
    auto self = weak.lock();
    // The panel may be gone since this listener was added, and the reactions use it without
    // asking.
    if (!self || !self->frame_.panel || phase != vantor::DispatchPhase::Bubble) return;
    const Taken taken = ((*self).*react)(event, window.is_hovered(self->hitbox_), app);
    if (taken == Taken::Quietly || taken == Taken::WithChange) app.stop_propagation();
    if (taken == Taken::NoWithChange || taken == Taken::WithChange) app.notify(view);
  });
}

vantor::DevicePoint FormulaOverlay::place_in(const FormulaPlacement& placed,
                                             vantor::Point point) const {
  // A point left of the block or above it counts as on its edge. The offset is added after that:
  // at a scale of 1.5, a point 10 below the top with an offset of 30 gives 15 + 30 = 45.
  const vantor::Point from_corner = (point - bounds_of(placed).origin) * layout_.metrics.scale;
  return {static_cast<int>(std::max(from_corner.x, 0.0f)),
          static_cast<int>(std::max(from_corner.y, 0.0f)) + placed.offset};
}

const FormulaPlacement* FormulaOverlay::block_at(vantor::Point point) const {
  for (const FormulaPlacement& placed : shown_blocks()) {
    if (bounds_of(placed).contains(point)) return &placed;
  }
  return nullptr;
}

void FormulaOverlay::point_at_text(PointedText& pointed) const {
  const FormulaPlacement* placed = block_at(pointed.point);
  // Away from drawn blocks, what the caller found by the cells stays as it is.
  if (!placed) return;
  const auto [x, y] = place_in(*placed, pointed.point);
  screen_.text_of(*placed->block).point_at(x, y, pointed);
}

/// All but the buttons is the terminal's text, which is marked as everywhere.
FormulaOverlay::Taken FormulaOverlay::on_press(const ButtonPress& press, bool is_over,
                                               vantor::App& app) {
  std::optional<Button> pressed;
  for (const PlacedButton& placed : buttons()) {
    if (placed.bounds.contains(press.position)) pressed = placed.button;
  }
  if (!is_over || !pressed) return Taken::No;
  // Other mouse buttons do nothing here, but they don't reach the text below either.
  if (press.button != vantor::MouseButton::Left) return Taken::Quietly;
  // Null once the terminal is gone. Only switching to the source and back still works then.
  const std::shared_ptr<headless::Terminal> terminal = this->terminal.lock();
  if (pressed == Button::Source) {
    screen_.shows_source = !screen_.shows_source;
  } else if (terminal && pressed == Button::End) {
    terminal->scroll_to_bottom();
  } else if (terminal && pressed == Button::Copy) {
    // What is selected goes first; without a selection it's the source of the panel.
    app.write_to_clipboard(vantor::ClipboardItem::from_text(
        selected_text(*view_, *terminal).value_or(std::string(frame_.panel->source()))));
    return Taken::Quietly;
  }
  return Taken::WithChange;
}

FormulaOverlay::Taken FormulaOverlay::take_pointer(Pointer now) {
  // A new frame is asked for only when the state changes, not with each move, and the event stays
  // free for others.
  return std::exchange(pointer_, now) != now ? Taken::NoWithChange : Taken::No;
}

FormulaOverlay::Taken FormulaOverlay::on_move(const PointerMove& move, bool is_over, vantor::App&) {
  Pointer now = Pointer::Away;
  // With a mouse button held the pointer counts as away, so the buttons don't get in the way while
  // text is being selected.
  if (is_over && !move.pressed_button && bounds_of(*frame_.panel).contains(move.position))
    now = button_strip().contains(move.position) ? Pointer::AtStrip : Pointer::Over;
  return take_pointer(now);
}

FormulaOverlay::Taken FormulaOverlay::on_leave(const vantor::PointerLeave&, bool, vantor::App&) {
  return take_pointer(Pointer::Away);
}

/// Moves a formula that is too wide. All else is the terminal's, which scrolls.
FormulaOverlay::Taken FormulaOverlay::on_wheel(const WheelScroll& wheel, bool is_over,
                                               vantor::App&) {
  if (!is_over) return Taken::No;
  // Comes before the search for a block, so that the wheel hides the buttons wherever it is turned
  // over the text.
  const Taken otherwise = take_pointer(Pointer::Away);
  constexpr float line = 34;
  const vantor::Point delta = wheel.delta.in_pixels(line) * layout_.metrics.scale;
  // Shift makes an upright turn a sideways one, unless the wheel already reports a sideways part.
  // One line at a scale of 1.5 is 34 * 1.5 = 51 device pixels.
  const float sideways = wheel.modifiers.shift && delta.x == 0 ? delta.y : delta.x;
  const FormulaPlacement* placed = block_at(wheel.position);
  if (!placed || sideways == 0) return otherwise;
  const bool has_moved = screen_.move_sideways(*placed->block, place_in(*placed, wheel.position).y,
                                               static_cast<int>(std::lround(sideways)));
  // A formula that can't go further leaves the event to the terminal.
  return has_moved ? Taken::WithChange : otherwise;
}

}  // namespace corvel
