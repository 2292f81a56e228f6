/*
 * Works out where the title panel and the bands along the edges lie, and turns keys and clicks
 * into changes of the caption. follow() brings the mode up to date at the start of a frame, and
 * listen_to_pointer() then registers listeners with that frame's geometry. A click at the edge
 * takes several events: the press arms it, a move too far disarms it, and the release toggles the
 * panel. Copies of a Shelf and its listeners work on one shared State.
 */
#include "corvel/chrome/shelf.h"

#include <algorithm>
#include <cmath>

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::ButtonPress;
using vantor::ButtonRelease;
using vantor::CaptionMode;
using vantor::DispatchPhase;
using vantor::MouseButton;
using vantor::Point;
using vantor::PointerMove;
using vantor::Window;
using Phase = vantor::OnDemandCaption::Phase;

// ---- Places ----

bool ShelfZone::is_in_band(Point point) const {
  // The far edges don't belong to the window: with a width of 300 and a margin of 8 the right band
  // goes from x 292 to just below 300.
  if (!Bounds{{}, window}.contains(point)) return false;
  auto inside =
      Bounds::from_corners({margin, margin}, {window.width - margin, window.height - bottom_band});
  return !inside.contains(point);
}

ShelfZone shelf_zone_geometry(vantor::Size window, float scale, bool tall) {
  const float margin = snap(8, scale);
  // The lower limit keeps the panel from a negative size in a tiny window. With a margin of 8, a
  // width of 300 leaves 300 - 16 = 284, while 1000 gives the full 376, at x 616.
  auto room = [&](float length, float most) { return std::clamp(length - 2 * margin, 0.0f, most); };
  vantor::Size panel{room(window.width, 376), room(window.height, 40)};
  return {.panel = {{window.width - margin - panel.width, margin}, panel},
          .window = window,
          .margin = margin,
          .bottom_band = tall ? std::min(margin, 4.0f) : margin};
}

SheetInsets shelf_button_metrics(float scale, bool tall) {
  const float side = snap(12, scale);
  SheetInsets insets{.top = side, .side = side, .bottom = side};
  return tall ? insets.with_bottom(36, scale) : insets;
}

// ---- Keys ----

Shelf::HeldKey Shelf::held_key(std::string_view key) {
  if (key == "enter" || key == "return") return Enter;
  if (key == "space") return Space;
  return key == "escape" ? Escape : NoKey;
}

bool Shelf::handle_key(const vantor::KeyPress& press, Window& window) {
  const auto& [modifiers, key, text] = press.keystroke;
  const HeldKey held = held_key(key);
  uint8_t& held_keys = state_->held_keys;
  // NoKey is 0, so keys without a bit never match. This comes before is_shown(), because Enter on
  // a button may have hidden the panel while the key still repeats.
  if (press.is_held && (held_keys & held)) return true;
  // A fresh press ends the mark, as nothing here hears of the release.
  if (!press.is_held) held_keys &= ~held;
  if (!is_shown()) return false;

  window.refresh();
  vantor::OnDemandCaption& caption = state_->caption;
  const bool has_only_shift = modifiers == vantor::Modifiers{.shift = modifiers.shift};
  if (key == "tab" && has_only_shift) {
    constexpr int places = static_cast<int>(Phase::Hidden);
    // Going back adds places - 1, since subtracting could make the remainder negative. With four
    // places Shift+Tab goes from 0 to 3.
    int next = static_cast<int>(caption.phase) + (modifiers.shift ? places - 1 : 1);
    caption.phase = static_cast<Phase>(next % places);
    return true;
  }
  // Ctrl+Tab ends up here, too, and so does Enter together with Shift.
  if (held == NoKey || modifiers.any()) {
    caption.hide();
    return false;
  }
  if (held == Escape) {
    caption.hide();
  } else if (!press.is_held) {
    caption.press_button(caption.phase, window);
  }
  // A repeat of Enter that began before the panel was shown has pressed nothing, so it isn't
  // marked.
  if (held == Escape || !press.is_held) held_keys |= held;
  return true;
}

// ---- The window around it ----

void Shelf::follow(const Material& material, Window& window, vantor::EntityId view) {
  vantor::OnDemandCaption& caption = state_->caption;
  caption.attach(window.caption_state);
  // paint_indicator gives the bounds of the bar again later in the frame, if there is a bar.
  if (caption.state) caption.state->hover({});

  const CaptionMode before = std::exchange(caption.mode, caption_mode(window));
  const bool draws_caption = caption.mode == CaptionMode::Drawn;
  // The platform is told only when the answer changes, not in each frame.
  if (draws_caption != (before == CaptionMode::Drawn))
    window.platform_window->set_caption_frame_style(draws_caption);
  if (!draws_caption) caption.hide();
  caption.update(material, caption.mode);

  // This method runs in each frame, but the observers are registered once and keep the view of
  // that first call.
  if (!state_->observers.empty()) return;
  // The state owns these observers: a shared pointer in them would keep it alive for good.
  auto refresh = [weak = std::weak_ptr(state_), view](Window& window, App& app) {
    std::shared_ptr<State> state = weak.lock();
    if (!state) return false;
    bool changed = state->caption.update(Material::of_window(window), caption_mode(window));
    if (!window.is_active()) changed |= state->caption.dismiss();
    if (changed) app.notify(view);
    return true;
  };
  state_->observers.push_back(window.observe_appearance(refresh));
  state_->observers.push_back(window.observe_activation(refresh));
  state_->observers.push_back(window.observe_bounds(refresh));
}

void Shelf::listen_to_pointer(Window& window) const {
  const vantor::EntityId view = window.current_view();
  const ShelfZone zone = this->zone(window);
  auto change = [view](const std::shared_ptr<State>& state, bool shows, App& app) {
    shows ? state->caption.show() : state->caption.hide();
    app.notify(view);
  };

  window.on_mouse_event<ButtonPress>(
      [=, state = state_, was_shown = is_shown()](const ButtonPress& event, DispatchPhase phase,
                                                  Window& window, App& app) {
        if (phase != DispatchPhase::Bubble) return;
        vantor::CaptionPress& press = *state->caption.press;
        // A new press cancels an earlier one, whatever its button.
        press.armed = false;
        const bool is_in_band = zone.is_in_band(event.position);
        if (is_in_band && event.button == MouseButton::Left && !event.modifiers.any()) {
          // A question in the window wants its answer first.
          press = {!window.has_prompt(), event.position, window.platform_window->drag_threshold()};
          app.stop_propagation();
        } else if (was_shown && (is_in_band || !zone.panel.contains(event.position)) &&
                   state->caption.is_shown()) {
          // The event isn't stopped here, so the content gets the press as well.
          change(state, false, app);
        }
      });

  auto is_near = [](const vantor::CaptionPress& press, Point point) {
    Point way = point - press.place;
    return std::abs(way.x) < press.threshold.width && std::abs(way.y) < press.threshold.height;
  };
  window.on_mouse_event<PointerMove>(
      [state = state_, is_near](const PointerMove& event, DispatchPhase phase, Window&, App&) {
        vantor::CaptionPress& press = *state->caption.press;
        // Once disarmed, a press stays so, even if the pointer comes back.
        if (phase == DispatchPhase::Bubble && press.armed)
          press.armed = event.pressed_button == MouseButton::Left && is_near(press, event.position);
      });
  window.on_mouse_event<ButtonRelease>(
      [=, state = state_](const ButtonRelease& event, DispatchPhase phase, Window&, App& app) {
        vantor::CaptionPress& press = *state->caption.press;
        // The order matters: armed is cleared only by a left release in the bubble phase, and
        // other releases leave it alone.
        if (phase != DispatchPhase::Bubble || event.button != MouseButton::Left ||
            !std::exchange(press.armed, false))
          return;
        if (event.modifiers.any() || !is_near(press, event.position) ||
            !zone.is_in_band(event.position))
          return;
        change(state, !state->caption.is_shown(), app);
        app.stop_propagation();
      });
}

}  // namespace corvel
