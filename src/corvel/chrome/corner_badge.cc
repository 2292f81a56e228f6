/*
 * Shows, tracks and paints a close button that appears as the pointer nears the window's upper
 * right corner. Each paint of the layer registers mouse handlers, which share one State with the
 * copies of the badge. Pointer moves choose the look, a press in the box records an anchor, and
 * the release asks that anchor whether it was a click. Changes of look go through change(), which
 * tells the view to render again; hide() alone sets the fields directly.
 */
#include "corvel/chrome/corner_badge.h"

#include <chrono>
#include <optional>
#include <utility>

#include "corvel/chrome/corner.h"
#include "vantor/elements/canvas.h"
#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::ButtonPress;
using vantor::ButtonRelease;
using vantor::DispatchPhase;
using vantor::MouseButton;
using vantor::Point;
using vantor::PointerLeave;
using vantor::PointerMove;
using vantor::Window;

namespace {

/// How long the pointer has to stay where it may only pass.
constexpr std::chrono::milliseconds arming_delay{100};

// Near means that the pointer is in the zone but not on the box; it paints in the material's
// colours, the later two in red.
enum class Look : uint8_t { Hidden, Near, Hovered, Pressed };

CornerZone zone_of(const Window& window) {
  // In a window 800 wide the box spans 756 to 788 across and 12 to 40 down, and its zone 742 to
  // 800 and 0 to 54.
  return CornerZone::of_window(window.viewport_size().width);
}

void paint_badge(const Bounds& bounds, Look look, const Material& material, Window& window) {
  const bool is_red = look != Look::Near;
  const vantor::Hsla red = vantor::color_from_rgb_hex(look == Look::Pressed ? 0x901C2A : 0xC42B36);
  // The border is one device pixel, so 0.5 wide at a scale of 2.
  window.insert_quad({.bounds = bounds,
                      .corner_radii = vantor::Corners::all(6),
                      .background = is_red ? red : material.selected_fill(),
                      .border_widths = vantor::Edges::all(1 / window.scale_factor()),
                      .border_color = is_red ? red : material.muted_text()});
  const Point center = bounds.center();
  auto cross = vantor::PathBuilder::new_stroke(1.65f);
  for (float side : {-5.0f, 5.0f}) {
    cross.move_to(center + Point{side, -5});
    cross.line_to(center + Point{-side, 5});
  }
  // If the path can't be built, the error is logged and the button stays without its cross.
  base::Result<vantor::Path> path = cross.build();
  vantor::log_error_with_module(path);
  if (path) window.paint_path(std::move(*path), is_red ? vantor::white : material.selected_text());
}

}  // namespace

struct CornerBadge::State : std::enable_shared_from_this<State> {
  Look look = Look::Hidden;
  std::optional<OverlayAnchor> press;
  /// The pointer came along the window's edge, perhaps on its way elsewhere.
  vantor::TaskHandle<void> arming;
  vantor::EntityId view;

  // Every change drops a waiting timer, and any look but Pressed forgets the press. The view is
  // notified only if the look differs from the old one, so plain pointer moves cause no repaint.
  void change(Look next, App& app) {
    arming = {};
    if (next != Look::Pressed) press.reset();
    if (std::exchange(look, next) != next) app.notify(view);
  }
  void show_at(Point pointer, const Window& window, App& app) {
    change(zone_of(window).box.contains(pointer) ? Look::Hovered : Look::Near, app);
  }
  // Measures against the box as it is now: if the window was resized since the press, the box has
  // moved and the release is no click.
  bool is_click(Point pointer, const Window& window) const {
    return press &&
           press->hit(zone_of(window).box, pointer, window.platform_window->drag_threshold());
  }

  void follow(const PointerMove& move, const Window& window, App& app);
  void show_soon(const Window& window, App& app);
  void listen(Window& window);
};

void CornerBadge::State::follow(const PointerMove& move, const Window& window, App& app) {
  const CornerZone zone = zone_of(window);
  // While the left button is held within the drag threshold the badge stays pressed. Beyond it,
  // the next condition hides the badge and so gives up the press.
  if (move.pressed_button == MouseButton::Left && is_click(move.position, window)) return;
  if (move.pressed_button || !corner_zone_contains(zone, move.position))
    return change(Look::Hidden, app);
  // A badge already seen follows at once, as does a pointer on the box or in the margin at its
  // left or below. Only a hidden badge with the pointer in the strip above or at the right has to
  // wait.
  if (look != Look::Hidden || !corner_zone_outside_box(zone, move.position))
    return show_at(move.position, window, app);
  // Further moves in the strip don't restart a running timer, or a pointer that keeps moving would
  // never bring up the badge.
  if (!arming) show_soon(window, app);
}

void CornerBadge::State::show_soon(const Window& window, App& app) {
  // The task holds the state weakly, so a waiting timer doesn't keep it alive. After the delay it
  // looks at the pointer's present place, not at the one that started it.
  arming = app.spawn(
      [weak = weak_from_this(), id = window.id](vantor::AsyncContext cx) -> vantor::Future<void> {
        co_await cx.timer(arming_delay);
        (void)cx.update_window(id, [&](Window& window, App& app) {
          std::shared_ptr<State> state = weak.lock();
          if (!state) return;
          // show_at() leads to change(), which clears `arming`; without this the task would drop
          // its own handle while it runs.
          state->arming.detach();  // it is what runs here
          const Point pointer = window.mouse_position();
          if (window.is_active() && corner_zone_contains(zone_of(window), pointer))
            state->show_at(pointer, window, app);
        });
      });
}

void CornerBadge::State::listen(Window& window) {
  view = window.current_view();
  auto self = shared_from_this();
  window.on_mouse_event<PointerMove>(
      [self](const PointerMove& move, DispatchPhase phase, Window& window, App& app) {
        if (phase == DispatchPhase::Bubble) self->follow(move, window, app);
      });
  window.on_mouse_event<PointerLeave>(
      [self](const PointerLeave&, DispatchPhase phase, Window&, App& app) {
        if (phase == DispatchPhase::Bubble) self->change(Look::Hidden, app);
      });
  window.on_mouse_event<ButtonPress>(
      [self](const ButtonPress& press, DispatchPhase phase, Window& window, App& app) {
        // A hidden badge leaves the press to what lies beneath it.
        if (phase != DispatchPhase::Bubble || self->look == Look::Hidden) return;
        const Bounds box = zone_of(window).box;
        if (press.button != MouseButton::Left || !box.contains(press.position))
          return self->change(Look::Hidden, app);
        // Set before change(), which keeps the anchor only for Pressed.
        self->press = OverlayAnchor{press.position, box};
        self->change(Look::Pressed, app);
        app.stop_propagation();
      });
  window.on_mouse_event<ButtonRelease>(
      [self](const ButtonRelease& release, DispatchPhase phase, Window& window, App& app) {
        if (phase != DispatchPhase::Bubble || release.button != MouseButton::Left || !self->press)
          return;
        // Has to be asked before show_at(), which forgets the press and would turn every release
        // into no click.
        const bool closes = self->is_click(release.position, window);
        self->show_at(release.position, window, app);
        app.stop_propagation();
        if (closes && window.caption_state)
          window.caption_state->carry_out(vantor::CaptionHit::Close);
      });
}

// ---- For the view ----

CornerBadge::CornerBadge() : state_(std::make_shared<State>()) {}

// Doesn't notify the view, as it is called in place of render(), and drops the timer so that it
// can't bring up the badge later.
void CornerBadge::hide() const {
  state_->look = Look::Hidden;
  state_->press.reset();
  state_->arming = {};
}

bool CornerBadge::covers(Point point, const Window& window) const {
  return state_->look != Look::Hidden && zone_of(window).box.contains(point);
}

vantor::AnyElement CornerBadge::render(const Material& material,
                                       const vantor::Window& window) const {
  // The listener is there even while the badge is hidden, or no move could bring it up.
  auto& listener = vantor::canvas([state = state_](const Bounds&, Window& window, App&) {
                     state->listen(window);
                   })
                       .absolute()
                       .inset(0);
  if (state_->look == Look::Hidden) return listener;

  const Bounds box = zone_of(window).box;
  // Look and material are copied, since painting comes after this call has returned.
  auto paint = [look = state_->look, material](const Bounds& bounds, Window& window, App&) {
    paint_badge(bounds, look, material, window);
  };
  return vantor::div().absolute().inset(0).child(listener).child(
      vantor::div()
          .absolute()
          .left(box.left())
          .top(box.top())
          .w(box.size.width)
          .h(box.size.height)
          .occlude()
          .cursor(vantor::CursorStyle::Arrow)
          .child(vantor::canvas(paint).size_full()));
}

}  // namespace corvel
