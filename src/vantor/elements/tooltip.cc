/*
 * Leads an element's tooltip through its phases: none, waiting to show, visible, waiting to hide.
 * Pointer moves start the first wait or give it up, and `show` ends it; `check_visible`, asked
 * when the window is about to draw the tooltip, removes a plain one at once and lets a hoverable
 * one wait until `hide`. The phase lives in the element's shared state and owns the task of its
 * timer, so a change of phase also decides what becomes of the timer. `set_tooltip_on_window` has
 * to come first in a frame, as it stores the hitbox that the rest reads.
 */
#include "vantor/elements/tooltip.h"

#include "vantor/elements/interactivity.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

using StatePtr = std::shared_ptr<InteractiveElementState>;
using Visible = ActiveTooltip::Visible;
using WaitingForShow = ActiveTooltip::WaitingForShow;
using WaitingForHide = ActiveTooltip::WaitingForHide;

constexpr Duration delay = 500ms;

/// Calls `f(state, window, app)` after a while, unless its handle or the state is gone.
template <class F>
TaskHandle<void> after_delay(const StatePtr& state, const Window& window, App& app, F f) {
  // The state owns this task through its phase, so the task holds the state weakly; a strong
  // pointer would keep both alive in a circle.
  return app.spawn(
      [weak = std::weak_ptr(state), id = window.id, f](AsyncContext cx) -> Future<void> {
        co_await cx.timer(delay);
        if (StatePtr state = weak.lock())
          (void)cx.update_window(id, [&](Window& window, App& app) { f(state, window, app); });
      });
}

// Goes by where the pointer is now, not by the last move event, because timers ask too. A pending
// press counts as not being there.
bool is_under_pointer(const InteractiveElementState& state, const Window& window) {
  const Hitbox& hitbox = state.tooltip.hitbox;
  return !state.pending_press && window.is_hovered() && hitbox.contains(window.mouse_position());
}

void show(const StatePtr& state, bool hoverable, Window& window, App& app) {
  auto* waiting = std::get_if<WaitingForShow>(&state->tooltip.phase);
  if (!waiting) return;
  waiting->task.detach();  // it is what calls this
  // This destroys the handle, which is why the task was let go before. Clearing the phase ahead of
  // the checks also means that every early return below leaves it ready for the next move to start
  // a new wait.
  state->tooltip.phase = std::monostate();
  if (!is_under_pointer(*state, window)) return;
  detail::TooltipBuild build;
  // The view is built only now that the wait is over; an element that leaves `build.view` empty
  // shows nothing.
  window.tell_element(state->tooltip.hitbox.id, build, app);
  if (!build.view) return;
  // The pointer's place is kept with the view, so later frames draw the tooltip where it came up
  // instead of following the pointer.
  state->tooltip.phase = Visible{{*build.view, window.mouse_position()}, hoverable};
  window.refresh();
}

void hide(const StatePtr& state, Window& window) {
  auto* waiting = std::get_if<WaitingForHide>(&state->tooltip.phase);
  // If the pointer came back in time, the phase is `Visible` again and there is nothing to hide.
  if (!waiting) return;
  waiting->task.detach();
  state->tooltip.phase = std::monostate();
  window.refresh();
}

/// Whether the tooltip is to be drawn at `bounds`.
bool check_visible(const StatePtr& state, const Bounds& bounds, Window& window, App& app) {
  auto& phase = state->tooltip.phase;
  bool hovered = is_under_pointer(*state, window);
  if (auto* visible = std::get_if<Visible>(&phase)) {
    // For a hoverable tooltip, being on it is as good as being on the element.
    hovered |= visible->hoverable && bounds.contains(window.mouse_position());
    if (hovered) return true;
    if (!visible->hoverable) {
      phase = std::monostate();
      return false;
    }
    // The tooltip is copied into the new phase before the assignment destroys the one that
    // `visible` points into. It goes on being drawn while it waits, which gives the pointer time
    // to cross from the element to the tooltip.
    phase = WaitingForHide{visible->tooltip, after_delay(state, window, app,
                                                         [](const StatePtr& state, Window& window,
                                                            App&) { hide(state, window); })};
  } else if (auto* waiting = std::get_if<WaitingForHide>(&phase)) {
    // Going back to `Visible` drops the waiting timer. Only hoverable tooltips get into this wait,
    // hence the `true`.
    if (hovered || bounds.contains(window.mouse_position()))
      phase = Visible{Tooltip(waiting->tooltip), true};
  }
  return !std::holds_alternative<std::monostate>(phase);
}

}  // namespace

void set_tooltip_on_window(const StatePtr& state, const Hitbox& hitbox, Window& window) {
  ActiveTooltip& active = state->tooltip;
  active.hitbox = hitbox;
  // Stays 0 unless a tooltip is handed to the window below; the move handler takes 0 as nothing to
  // check.
  active.id = 0;
  const Tooltip* tooltip = nullptr;
  if (auto* visible = std::get_if<Visible>(&active.phase)) tooltip = &visible->tooltip;
  if (auto* waiting = std::get_if<WaitingForHide>(&active.phase)) tooltip = &waiting->tooltip;
  if (!tooltip) return;
  active.id = window.set_tooltip(tooltip->view, tooltip->mouse_position,
                                 [state](const Bounds& bounds, Window& window, App& app) {
                                   return check_visible(state, bounds, window, app);
                                 });
}

void register_tooltip_mouse_handlers(const StatePtr& state, bool hoverable, Window& window) {
  window.on_mouse_event<PointerMove>(
      [state, hoverable](const PointerMove&, DispatchPhase phase, Window& window, App& app) {
        if (phase != DispatchPhase::Capture) return;
        ActiveTooltip& active = state->tooltip;
        bool hovered = !state->pending_press && window.is_hovered(active.hitbox.id);
        // Further moves over the element find the phase taken and don't start the timer again, so
        // the 500 ms count from the first move onto it.
        if (std::holds_alternative<std::monostate>(active.phase) && hovered) {
          active.phase = WaitingForShow{after_delay(
              state, window, app, [hoverable](const StatePtr& state, Window& window, App& app) {
                show(state, hoverable, window, app);
              })};
        } else if (std::holds_alternative<WaitingForShow>(active.phase) && !hovered) {
          active.phase = std::monostate();
        } else if (active.id != 0) {
          window.refresh();  // which asks `check_visible`
        }
      });

  // Whoever works doesn't need it any more.
  auto dismiss = [state](const auto&, DispatchPhase, Window& window, App&) {
    auto* visible = std::get_if<Visible>(&state->tooltip.phase);
    // A hoverable tooltip stays, since a press or the wheel may be meant for its content.
    if (!visible || visible->hoverable || window.is_tooltip_hovered(state->tooltip.id)) return;
    state->tooltip.phase = std::monostate();
    window.refresh();
  };
  window.on_mouse_event<ButtonPress>(dismiss);
  window.on_mouse_event<WheelScroll>(dismiss);
}

}  // namespace vantor
