// What the pointer does on the overlay's panel.
#include <cmath>
#include <string>
#include <utility>

#include "corvel/formulas/view/formula_overlay.h"

namespace corvel {

using vantor::ButtonPress;
using vantor::ButtonRelease;
using vantor::PointerMove;
using vantor::WheelScroll;

static void copy(std::string_view text, vantor::App& app) {
  app.write_to_clipboard(vantor::ClipboardItem::from_text(std::string(text)));
}

void FormulaOverlay::listen(vantor::Window& window) {
  listen_for(&FormulaOverlay::on_press, window);
  listen_for(&FormulaOverlay::on_move, window);
  listen_for(&FormulaOverlay::on_leave, window);
  if (screen_.reader.shows_source) return;
  listen_for(&FormulaOverlay::on_release, window);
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

vantor::DevicePoint FormulaOverlay::place_in_panel(vantor::Point point) const {
  const vantor::Point from_corner =
      (point - bounds_of(*frame_.panel).origin) * layout_.metrics.scale;
  return {static_cast<int>(std::max(from_corner.x, 0.0f)),
          static_cast<int>(std::max(from_corner.y, 0.0f)) + frame_.panel->offset};
}

FormulaOverlay::Taken FormulaOverlay::on_press(const ButtonPress& press, bool is_over,
                                               vantor::App& app) {
  if (!is_over) return Taken::No;
  FormulaReader& reader = screen_.reader;
  const MathBlock& panel = *frame_.panel->block;
  std::optional<Button> pressed;
  for (const PlacedButton& placed : buttons()) {
    if (placed.bounds.contains(press.position)) pressed = placed.button;
  }
  if (reader.shows_source && !pressed) return Taken::No;
  if (press.button != vantor::MouseButton::Left) return Taken::Quietly;
  if (pressed == Button::Source) {
    reader.leave();
    reader.shows_source = !reader.shows_source;
  } else if (pressed == Button::Copy) {
    copy(reader.selected_source_text(panel.text), app);
  } else if (pressed == Button::End) {
    reader.leave();
  } else {
    press_point_ = press.position;
    pointer_ = Pointer::Away;
    const auto [x, y] = place_in_panel(press.position);
    reader.begin_selection(panel, x, y);
  }
  return Taken::WithChange;
}

FormulaOverlay::Taken FormulaOverlay::on_move(const PointerMove& move, bool is_over, vantor::App&) {
  FormulaReader& reader = screen_.reader;
  if (!reader.drag_origin) return follow_pointer(move, is_over);
  if (move.pressed_button != vantor::MouseButton::Left) {
    reader.drag_origin.reset();
    return Taken::Quietly;
  }
  const auto [x, y] = place_in_panel(move.position);
  const std::optional<ByteRange> before = reader.selection;
  reader.extend_selection(*frame_.panel->block, x, y);
  return reader.selection == before ? Taken::Quietly : Taken::WithChange;
}

FormulaOverlay::Taken FormulaOverlay::follow_pointer(const PointerMove& move, bool is_over) {
  Pointer now = Pointer::Away;
  if (is_over && !move.pressed_button)
    now = button_strip().contains(move.position) ? Pointer::AtStrip : Pointer::Over;
  const bool has_changed = std::exchange(pointer_, now) != now;
  if (is_over && !screen_.reader.shows_source)
    return has_changed ? Taken::WithChange : Taken::Quietly;
  return has_changed ? Taken::NoWithChange : Taken::No;
}

FormulaOverlay::Taken FormulaOverlay::on_leave(const vantor::PointerLeave&, bool, vantor::App&) {
  const bool was_there = std::exchange(pointer_, Pointer::Away) != Pointer::Away;
  return was_there ? Taken::NoWithChange : Taken::No;
}

/// What was dragged over is copied, as everywhere in the terminal.
FormulaOverlay::Taken FormulaOverlay::on_release(const ButtonRelease& release, bool is_over,
                                                 vantor::App& app) {
  constexpr float tremble = 2;
  if (!screen_.reader.drag_origin) return is_over ? Taken::Quietly : Taken::No;
  screen_.reader.drag_origin.reset();
  const vantor::Point way = release.position - press_point_;
  if (std::max(std::abs(way.x), std::abs(way.y)) < tremble) return Taken::Quietly;
  if (std::optional<std::string> text = selected_text()) copy(*text, app);
  return Taken::Quietly;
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
    has_moved = screen_.scroll_sideways(*frame_.panel, place_in_panel(wheel.position).y,
                                        static_cast<int>(std::lround(delta.x)));
  } else if (delta.y != 0) {
    has_moved = screen_.scroll(*frame_.panel, static_cast<int>(std::lround(delta.y)));
  }
  if (!has_moved) return Taken::No;
  pointer_ = Pointer::Away;
  return Taken::WithChange;
}

}  // namespace corvel
