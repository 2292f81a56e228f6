// What the pointer does on the overlay's panel.
#include <cmath>
#include <string>
#include <utility>

#include "base/trim.h"
#include "corvel/formulas/view/formula_overlay.h"

namespace corvel {

using vantor::ButtonPress;
using vantor::PointerMove;
using vantor::WheelScroll;

void FormulaOverlay::listen(vantor::Window& window) {
  listen_for(&FormulaOverlay::on_press, window);
  listen_for(&FormulaOverlay::on_move, window);
  listen_for(&FormulaOverlay::on_leave, window);
  if (screen_.reader.shows_source) return;
  listen_for(&FormulaOverlay::on_wheel, window);
}

template <class Event>
void FormulaOverlay::listen_for(Taken (FormulaOverlay::*react)(const Event&, bool, vantor::App&),
                                vantor::Window& window) {
  window.on_mouse_event<Event>([weak = weak_from_this(), view = window.current_view(), react](
                                   const Event& event, vantor::DispatchPhase phase,
                                   vantor::Window& window, vantor::App& app) {
    auto self = weak.lock();
    if (!self || !self->frame_.panel || phase != vantor::DispatchPhase::Bubble) return;
    const Taken taken = ((*self).*react)(event, window.is_hovered(self->hitbox_), app);
    if (taken == Taken::Quietly || taken == Taken::WithChange) app.stop_propagation();
    if (taken == Taken::NoWithChange || taken == Taken::WithChange) app.notify(view);
  });
}

vantor::DevicePoint FormulaOverlay::place_in(const FormulaPlacement& placed,
                                             vantor::Point point) const {
  const vantor::Point from_corner = (point - bounds_of(placed).origin) * layout_.metrics.scale;
  return {static_cast<int>(std::max(from_corner.x, 0.0f)),
          static_cast<int>(std::max(from_corner.y, 0.0f)) + placed.offset};
}

void FormulaOverlay::point_at_text(PointedText& pointed) const {
  for (const FormulaPlacement* placed : shown_blocks()) {
    if (!bounds_of(*placed).contains(pointed.point)) continue;
    const auto [x, y] = place_in(*placed, pointed.point);
    screen_.text_of(*placed->block).point_at(x, y, pointed);
  }
}

/// All but the buttons is the terminal's text, which is marked as everywhere.
FormulaOverlay::Taken FormulaOverlay::on_press(const ButtonPress& press, bool is_over,
                                               vantor::App& app) {
  std::optional<Button> pressed;
  for (const PlacedButton& placed : buttons()) {
    if (placed.bounds.contains(press.position)) pressed = placed.button;
  }
  if (!is_over || !pressed) return Taken::No;
  if (press.button != vantor::MouseButton::Left) return Taken::Quietly;
  FormulaReader& reader = screen_.reader;
  if (pressed == Button::Copy) {
    // Blank rows at its edges only have room for formulas.
    const std::string_view panel = base::trim(frame_.panel->block->text);
    app.write_to_clipboard(vantor::ClipboardItem::from_text(
        screen_.selected_text(*view_).value_or(std::string(panel))));
    return Taken::Quietly;
  }
  reader.leave();
  if (pressed == Button::Source) reader.shows_source = !reader.shows_source;
  return Taken::WithChange;
}

FormulaOverlay::Taken FormulaOverlay::on_move(const PointerMove& move, bool is_over, vantor::App&) {
  Pointer now = Pointer::Away;
  if (is_over && !move.pressed_button)
    now = button_strip().contains(move.position) ? Pointer::AtStrip : Pointer::Over;
  return std::exchange(pointer_, now) != now ? Taken::NoWithChange : Taken::No;
}

FormulaOverlay::Taken FormulaOverlay::on_leave(const vantor::PointerLeave&, bool, vantor::App&) {
  const bool was_there = std::exchange(pointer_, Pointer::Away) != Pointer::Away;
  return was_there ? Taken::NoWithChange : Taken::No;
}

/// What can't be moved lets the terminal scroll.
FormulaOverlay::Taken FormulaOverlay::on_wheel(const WheelScroll& wheel, bool is_over,
                                               vantor::App&) {
  if (!is_over) return Taken::No;
  constexpr float line = 34;
  vantor::Point delta = wheel.delta.in_pixels(line) * layout_.metrics.scale;
  if (wheel.modifiers.shift && delta.x == 0) std::swap(delta.x, delta.y);
  bool has_moved = false;
  if (delta.x != 0) {
    has_moved = screen_.scroll_sideways(*frame_.panel, place_in(*frame_.panel, wheel.position).y,
                                        static_cast<int>(std::lround(delta.x)));
  } else if (delta.y != 0) {
    has_moved = screen_.scroll(*frame_.panel, static_cast<int>(std::lround(delta.y)));
  }
  if (!has_moved) return Taken::No;
  pointer_ = Pointer::Away;
  return Taken::WithChange;
}

}  // namespace corvel
