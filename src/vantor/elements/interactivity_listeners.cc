// What an element does by itself when it is pressed, dragged, hovered or scrolled.
// What the view wants to hear of it goes to the element's own listeners.
#include <cmath>

#include "vantor/elements/interactivity.h"

namespace vantor {
namespace {

/// A press that moves further than this is a drag.
constexpr float drag_distance = 2;

}  // namespace

// Compares the group's hover with what it was when this ran. The listener never updates
// `was_hovered`, so while the two differ each further move notifies the view again, until a new
// listener takes the new value. Without a group hitbox no listener is added.
void Interactivity::listen_to_group(Window& window) {
  bool was_hovered = window.is_group_hovered(hover_group_);
  std::optional<HitboxId> group = window.group_hitbox(hover_group_);
  if (!group) return;
  window.on_element_event<PointerMove>(*group, [was_hovered, view = window.current_view()](
                                                   const PointerMove&, DispatchPhase phase,
                                                   HitboxId group, Window& window, App& app) {
    if (phase == DispatchPhase::Capture && window.is_hovered(group) != was_hovered)
      app.notify(view);
  });
}

// Needs `hitbox_` to be set. What comes before the test of `state_` works without state; the rest
// keeps press, click and hover there, so that separate listeners see the same values.
void Interactivity::listen_to_pointer(const Bounds& bounds, Window& window, App& app) {
  const HitboxId hitbox = hitbox_->id;
  const EntityId view = window.current_view();

  if (focus_handle) {
    // The innermost element gets the focus, so it keeps those around from taking it.
    window.on_element_event<ButtonPress>(
        hitbox, [handle = *focus_handle](const ButtonPress&, DispatchPhase phase, HitboxId hitbox,
                                         Window& window, App&) {
          // `prevent_default` tells the elements further out that the focus is taken: their
          // listener stops at this same test. `listen_for_look` heeds it too, so the order in
          // which one element's listeners hear a press matters.
          if (phase != DispatchPhase::Bubble || !window.is_hovered(hitbox) ||
              window.default_prevented())
            return;
          window.focus(handle);
          window.prevent_default();
        });
  }

  // The calls are moved into the arena of the same frame whose list holds them.
  Frame& frame = window.next_frame();
  for (const Listener& listener : listeners_)
    frame.listeners.push_back({listener.event, hitbox, listener.call.moved_to(frame.arena)});

  // Drag styles depend on the hover as well, but just while something is dragged.
  if (has_style(StyleCondition::Hover) || (app.active_drag && !drag_styles_.empty())) {
    window.on_element_event<PointerMove>(hitbox, [view, was_hovered = window.is_hovered(hitbox)](
                                                     const PointerMove&, DispatchPhase phase,
                                                     HitboxId hitbox, Window& window, App& app) {
      if (phase == DispatchPhase::Capture && window.is_hovered(hitbox) != was_hovered)
        app.notify(view);
    });
  }

  if (listens_for(type_id<detail::Drop>)) {
    window.on_element_event<ButtonRelease>(hitbox, [](const ButtonRelease&, DispatchPhase phase,
                                                      HitboxId hitbox, Window& window, App& app) {
      // This copy keeps the drag alive for `question` and `drop`, even when `app.active_drag` is
      // cleared meanwhile.
      std::shared_ptr<ActiveDrag> drag = app.active_drag;
      if (phase != DispatchPhase::Bubble || !drag || !window.is_hovered(hitbox)) return;
      // The listeners answer by writing to the object they get: `refused` here, `taken` below. If
      // the drop is refused or not taken, the drag stays active and the release goes on, so an
      // element further out can still take it.
      detail::DropQuestion question{*drag};
      window.tell_element(hitbox, question, app);
      if (question.refused) return;
      detail::Drop drop{*drag};
      window.tell_element(hitbox, drop, app);
      if (!drop.taken) return;
      app.active_drag = nullptr;
      window.refresh();
      app.stop_propagation();
    });
  }
  if (!state_) return;
  // A press whose release was lost would keep `hovered` false and let a move with the button up
  // start a drag. An element that has just a click listener does without this: its next press
  // clears the old one in `listen_for_clicks`.
  if (looks_pressed() || listens_for(type_id<detail::DragStart>) ||
      listens_for(type_id<detail::HoverChange>) || listens_for(type_id<detail::TooltipBuild>))
    listen_for_lost_release(window);
  if (listens_for(type_id<ClickEvent>) || listens_for(type_id<detail::DragStart>))
    listen_for_clicks(bounds, window);

  if (listens_for(type_id<detail::HoverChange>)) {
    // A pending press or a drag counts as not hovered. If the element listens for clicks too, a
    // press on it gives `HoverChange{false}` at the next move, and the first move over it after
    // the release gives `HoverChange{true}`. The new value is stored before the listeners hear of
    // it, so one change is told once.
    auto check = [state = state_](const auto&, DispatchPhase phase, HitboxId hitbox, Window& window,
                                  App& app) {
      if (phase != DispatchPhase::Bubble) return;
      bool hovered = !state->pending_press && !app.active_drag && window.is_hovered(hitbox);
      if (std::exchange(state->hovered, hovered) != hovered)
        window.tell_element(hitbox, detail::HoverChange{hovered}, app);
    };
    window.on_element_event<PointerMove>(hitbox, check);
    window.on_element_event<PointerLeave>(hitbox, check);
  }

  if (listens_for(type_id<detail::TooltipBuild>))
    register_tooltip_mouse_handlers(state_, tooltip_is_hoverable, window);
  if (looks_pressed()) listen_for_look(window);
}

/// The button may be let go where nobody tells the window: over another one, or while the
/// system asks something. The next move shows that it is up, to those who heed moves.
void Interactivity::listen_for_lost_release(Window& window) {
  window.on_element_event<PointerMove>(
      hitbox_->id, [state = state_, view = window.current_view()](
                       const PointerMove& move, DispatchPhase phase, HitboxId, Window&, App& app) {
        // Capture comes before bubble, so the drag and hover listeners find the press gone within
        // this same move.
        if (phase != DispatchPhase::Capture || move.pressed_button) return;
        state->pending_press.reset();
        if (state->end_look()) app.notify(view);
      });
}

/// Listens for the press and the release at once: a quick click is over before the next frame.
void Interactivity::listen_for_look(Window& window) {
  window.on_element_event<ButtonPress>(
      hitbox_->id,
      [state = state_, view = window.current_view(), group = window.group_hitbox(active_group_)](
          const ButtonPress&, DispatchPhase phase, HitboxId hitbox, Window& window, App& app) {
        if (phase != DispatchPhase::Bubble || window.default_prevented()) return;
        // Both are set anew whichever button it was, so a press outside of both hitboxes clears
        // them. Without a group hitbox `group_pressed` is false.
        state->pressed = window.is_hovered(hitbox);
        state->group_pressed = group && window.is_hovered(*group);
        if (state->pressed || state->group_pressed) app.notify(view);
      });
  window.on_element_event<ButtonRelease>(
      hitbox_->id, [state = state_, view = window.current_view()](
                       const ButtonRelease&, DispatchPhase phase, HitboxId, Window&, App& app) {
        // The hitbox isn't tested, as the button may come up anywhere. In the capture phase no
        // element can have stopped the event on its way out yet.
        if (phase == DispatchPhase::Capture && state->end_look()) app.notify(view);
      });
}

// A click takes two steps: `pending_press` lasts from the press to the release, and `click` from
// the capture phase of that release to its bubble phase. Needs both `hitbox_` and `state_`.
void Interactivity::listen_for_clicks(const Bounds& bounds, Window& window) {
  const HitboxId hitbox = hitbox_->id;
  window.on_element_event<ButtonPress>(
      hitbox, [state = state_](const ButtonPress& press, DispatchPhase phase, HitboxId hitbox,
                               Window& window, App&) {
        if (press.button != MouseButton::Left) return;
        // The old press goes on the way in, and the new one is stored on the way out if it is over
        // this element. So a press outside and a release inside make no click.
        if (phase == DispatchPhase::Capture) {
          state->pending_press.reset();  // its release went elsewhere
        } else if (window.is_hovered(hitbox)) {
          state->pending_press = press;
        }
      });

  if (listens_for(type_id<detail::DragStart>)) {
    window.on_element_event<PointerMove>(
        hitbox, [state = state_, origin = bounds.origin, cursor = base_style.mouse_cursor](
                    const PointerMove& move, DispatchPhase phase, HitboxId hitbox, Window& window,
                    App& app) {
          if (phase != DispatchPhase::Bubble || !state->pending_press || app.active_drag) return;
          Point way = move.position - state->pending_press->position;
          // The distance is straight from the press: a way of (2, 0) is 2 long and no drag yet,
          // while (2, 1) is about 2.24 and is one.
          if (std::hypot(way.x, way.y) <= drag_distance) return;
          // The offset is that of the pointer now, not at the press. With the element at (100,
          // 50), a press at (110, 60) and a move to (113, 64), the way is 5 long and the offset
          // (13, 14).
          detail::DragStart start{.offset = move.position - origin, .drag = nullptr};
          window.tell_element(hitbox, start, app);
          // Nobody gave anything to drag. The press stays pending, so the next move asks again and
          // a release can still be a click.
          if (!start.drag) return;
          start.drag->cursor_style = cursor;
          app.active_drag = start.drag;
          // Without this the release that ends the drag would count as a click as well.
          state->pending_press.reset();
          state->end_look();
          window.refresh();
          app.stop_propagation();
        });
  }

  // A press ends with the button wherever that happens, also when somebody else stops the
  // event on its way out.
  window.on_element_event<ButtonRelease>(
      hitbox, [state = state_](const ButtonRelease& release, DispatchPhase phase, HitboxId hitbox,
                               Window& window, App& app) {
        if (release.button != MouseButton::Left) return;
        if (phase == DispatchPhase::Capture) {
          // If somebody stopped the last release before it got to the bubble phase here, its click
          // is still around and must not be told with this one.
          state->click.reset();
          if (state->pending_press && window.is_hovered(hitbox))
            state->click = ClickEvent{ClickEvent::Mouse{*state->pending_press, release}};
          state->pending_press.reset();
        } else if (auto click = std::exchange(state->click, std::nullopt)) {
          // Emptied before the listeners run, so the click can't be told twice.
          window.tell_element(hitbox, *click, app);
        }
      });
}

// Contexts and listeners go into the tree of the next frame and need no hitbox. The click by
// keyboard does, since `tell_element` finds the listeners by it.
void Interactivity::listen_to_keys(const Bounds& bounds, Window& window) {
  Frame& frame = window.next_frame();
  KeyDispatchTree& tree = frame.dispatch_tree;
  if (!key_context.empty()) tree.set_key_context(key_context);
  for (const KeyListener& listener : key_listeners_)
    tree.add_key_listener(listener.moved_to(frame.arena));
  for (const ModifiersListener& listener : modifiers_listeners_)
    tree.add_modifiers_listener(listener.moved_to(frame.arena));
  for (const auto& [action, listener] : action_listeners_)
    tree.add_action_listener(action, listener.moved_to(frame.arena));

  // The focus is tested now, not when the key comes: the listener below trusts that it was added
  // for the focused element.
  if (!hitbox_ || !focus_handle || !window.is_focused(*focus_handle) ||
      !listens_for(type_id<ClickEvent>))
    return;
  window.on_key_event<KeyPress>([hitbox = hitbox_->id, bounds](const KeyPress& press,
                                                               DispatchPhase phase, Window& window,
                                                               App& app) {
    const Keystroke& key = press.keystroke;
    bool is_space = key.key == "space";
    // "enter" and "space" click, the latter with `is_space` set; "ctrl-enter" doesn't, because of
    // its modifier.
    if (phase != DispatchPhase::Bubble || key.modifiers.any() || !(is_space || key.key == "enter"))
      return;
    window.tell_element(hitbox, ClickEvent{ClickEvent::Keyboard{bounds, is_space}}, app);
  });
}

void Interactivity::listen_to_wheel(Window& window) {
  // What the listener needs, copied so that it doesn't refer to the element. The offset alone is
  // shared: writing through it is what scrolls.
  struct Wheel {
    std::shared_ptr<Point> offset;
    Size most;
    EntityId view;
    bool x, y;  // that scroll
    bool concurrent, restricted;
    float line_height;
  };
  Wheel wheel{.offset = scroll_offset_,
              .most = most_scroll_,
              .view = window.current_view(),
              .x = style_.overflow.x == Overflow::Scroll,
              .y = style_.overflow.y == Overflow::Scroll,
              .concurrent = style_.allow_concurrent_scroll,
              .restricted = style_.restrict_scroll_to_axis,
              .line_height =
                  std::round(window.current_text_style().line_height_in_pixels(window.rem_size()))};
  window.on_element_event<WheelScroll>(
      hitbox_->id, [wheel](const WheelScroll& event, DispatchPhase phase, HitboxId hitbox,
                           Window& window, App& app) {
        if (phase != DispatchPhase::Bubble || !window.is_hit(hitbox)) return;
        Point turned = event.delta.in_pixels(wheel.line_height);
        // An axis that doesn't scroll keeps 0 here, whatever the wheel did.
        Point delta;
        // A wheel that turns one way scrolls the other if nothing else does.
        if (wheel.x) delta.x = turned.x != 0 || wheel.restricted || wheel.y ? turned.x : turned.y;
        // If just y scrolls and isn't restricted, a turn of (30, 0) gives a `delta` of (0, 30). If
        // both scroll, each takes its own part and nothing is borrowed.
        if (wheel.y) delta.y = turned.y != 0 || wheel.restricted || wheel.x ? turned.y : turned.x;
        // The larger part wins: (5, -30) becomes (0, -30). When they are equal, x is dropped. That
        // x scrolls needs no test, since `delta.x` would be 0 otherwise.
        if (wheel.y && delta.x != 0 && delta.y != 0 && !wheel.concurrent)
          (std::abs(delta.x) > std::abs(delta.y) ? delta.y : delta.x) = 0;
        Point before = *wheel.offset;
        *wheel.offset = clamp_scroll(before + delta, wheel.most);
        // How far it really went after clamping, which may be less than `delta`. If that is
        // nothing, the view isn't notified and the event goes on.
        Point way = *wheel.offset - before;
        if (way == Point()) return;
        app.notify(wheel.view);
        // What is at its end, or only borrows the turn, lets the element around it scroll too.
        if ((way.x != 0 && turned.x != 0) || (way.y != 0 && turned.y != 0)) app.stop_propagation();
      });
}

}  // namespace vantor
