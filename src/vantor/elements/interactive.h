// The steps by which an element is told what to do with input. Listeners come from
// `cx.listener(...)`, or are functions of the event, the window and the application:
//
//   div().on_click(cx.listener([](Counter& self, const ClickEvent&, Window&, auto& cx) { ... }))
//
// Presses, moves and keys go from the innermost element outwards, until a listener
// calls `app.stop_propagation()`.
#pragma once
#include <memory>
#include <type_traits>
#include <utility>

#include "vantor/elements/interactivity.h"
#include "vantor/elements/styled.h"

namespace vantor {

template <class Self>
class Interactive : public Styled<Self> {
 public:
  /// The name by which the element finds its state in the next frame: the focus, a press that is no
  /// click yet, how far it is scrolled. Unique among its siblings. An element without one is known
  /// by its place, so rows that come and go are named after their data, `id({"row", row.id})`;
  /// or else what was begun in one ends in its neighbour.
  Self& id(ElementId id) {
    return with([&](auto& own) { own.id = std::move(id); });
  }

  // ---- How it looks while something holds ----

  Self& hover(const StyleRefinement& style) { return when(StyleCondition::Hover, style); }
  /// How it looks while the button is down on it. Needs an id, or a listener.
  Self& active(const StyleRefinement& style) { return when(StyleCondition::Active, style); }
  Self& focus(const StyleRefinement& style) { return when(StyleCondition::Focus, style); }
  /// How it looks while the focus is on it or inside of it.
  Self& in_focus(const StyleRefinement& style) { return when(StyleCondition::InFocus, style); }
  /// Gives the element a name that those inside of it can look at.
  Self& group(SharedText name) {
    return with([&](auto& own) { own.group = std::move(name); });
  }
  Self& group_hover(SharedText group, const StyleRefinement& style) {
    return when(StyleCondition::GroupHover, style, std::move(group));
  }
  Self& group_active(SharedText group, const StyleRefinement& style) {
    return when(StyleCondition::GroupActive, style, std::move(group));
  }

  // ---- Keyboard ----

  /// Takes the focus at a press. The handle is the view's.
  Self& track_focus(const FocusHandle& handle) {
    return with([&](auto& own) {
      own.focusable = true;
      own.focus_handle = handle;
    });
  }
  /// Takes the focus at a press, with a handle of its own. Needs an id.
  Self& focusable() {
    return with([](auto& own) { own.focusable = true; });
  }
  /// The Tab key finds it, in the order of the indices. Needs an id, or `track_focus`.
  Self& tab_index(int64_t index) {
    return with([&](auto& own) {
      own.focusable = own.tab_stop = true;
      own.tab_index = index;
    });
  }
  /// The Tab key finds those inside of it where it stands itself.
  Self& tab_group(int64_t index = 0) {
    return with([&](auto& own) {
      own.tab_group = true;
      own.tab_index = index;
    });
  }
  /// Which key bindings hold while the focus is inside.
  Self& key_context(KeyContext context) {
    return with([&](auto& own) { own.key_context = std::move(context); });
  }
  template <class F>
  Self& on_key_down(F f) {
    return on_key<KeyPress>(DispatchPhase::Bubble, std::move(f));
  }
  /// Hears of the key before the elements inside of it do.
  template <class F>
  Self& capture_key_down(F f) {
    return on_key<KeyPress>(DispatchPhase::Capture, std::move(f));
  }
  template <class F>
  Self& on_key_up(F f) {
    return on_key<KeyRelease>(DispatchPhase::Bubble, std::move(f));
  }
  template <class F>
  Self& on_modifiers_changed(F f) {
    return with([&](auto& own) {
      own.add_modifiers_listener(ModifiersListener(element_arena(), std::move(f)));
    });
  }
  template <ActionType A, class F>
  Self& on_action(F f) {
    return with([&](auto& own) {
      own.add_action_listener(
          type_id<A>, ActionListener(element_arena(),
                                     [f = std::move(f)](const UiAction& action, DispatchPhase phase,
                                                        Window& window, App& app) {
                                       if (phase == DispatchPhase::Bubble) {
                                         f(action.as<A>(), window, app);
                                       }
                                     }));
    });
  }

  // ---- Pointer ----

  template <class F>  // f(const ClickEvent&, Window&, App&)
  Self& on_click(F f) {
    return on_element<ClickEvent>(std::move(f));
  }
  template <class F>
  Self& on_mouse_down(MouseButton button, F f) {
    return on_button<ButtonPress>(button, std::move(f));
  }
  template <class F>
  Self& on_mouse_up(MouseButton button, F f) {
    return on_button<ButtonRelease>(button, std::move(f));
  }
  /// A press anywhere else in the window. What lies in front of its box belongs to it. A submenu
  /// that stands beside its menu doesn't: there a box around both listens.
  template <class F>
  Self& on_mouse_down_out(F f) {
    return on_any<ButtonPress>([f = std::move(f)](const ButtonPress& press, DispatchPhase phase,
                                                  HitboxId hitbox, Window& window, App& app) {
      if (phase == DispatchPhase::Capture && !window.is_pointer_within(hitbox))
        f(press, window, app);
    });
  }
  template <class F>
  Self& on_mouse_move(F f) {
    return on_hovered<PointerMove>(std::move(f));
  }
  template <class F>
  Self& on_scroll_wheel(F f) {
    return on_hovered<WheelScroll>(std::move(f));
  }
  /// Every event of the kind, wherever the pointer is and in both phases:
  /// f(const E&, DispatchPhase, HitboxId, Window&, App&).
  template <class E, class F>
  Self& on_any(F f) {
    return with([&](auto& own) { own.template listen<E>(std::move(f)); });
  }
  /// f(const bool&, Window&, App&), when the pointer comes and when it goes.
  template <class F>
  Self& on_hover(F f) {
    return on_element<detail::HoverChange>(
        [f = std::move(f)](const detail::HoverChange& change, Window& window, App& app) {
          f(change.hovered, window, app);
        });
  }
  /// Nothing beneath it is found by the pointer.
  Self& occlude() {
    return with([](auto& own) { own.hitbox_behavior = HitboxBehavior::BlockMouse; });
  }
  /// What lies beneath it can be scrolled, but not hovered.
  Self& block_hover() {
    return with([](auto& own) { own.hitbox_behavior = HitboxBehavior::BlockHover; });
  }
  /// It is a part of the window's own title bar.
  Self& window_control(CaptionHit hit) {
    return with([&](auto& own) { own.window_control = hit; });
  }

  /// It can be dragged away. `build(value, Window&, App&)` makes the view under the pointer.
  template <class T, class F>
  Self& on_drag(T value, F build) {
    return on_element<detail::DragStart>(
        [value = std::make_shared<const T>(std::move(value)), build = std::move(build)](
            const detail::DragStart& start, Window& window, App& app) {
          start.drag = std::make_shared<ActiveDrag>(ActiveDrag{.type = type_id<T>,
                                                               .value = value,
                                                               .view = build(*value, window, app),
                                                               .cursor_offset = start.offset});
        });
  }
  /// f(const T&, Window&, App&). Files from other programs are `ExternalPaths`.
  template <class T, class F>
  Self& on_drop(F f) {
    return on_element<detail::Drop>(
        [f = std::move(f)](const detail::Drop& drop, Window& window, App& app) {
          const T* value = drop.drag.value_as<T>();
          if (!value) return;
          drop.taken = true;
          f(*value, window, app);
        });
  }
  /// Before `on_drop`: f(const ActiveDrag&, Window&, App&) says whether it may be dropped here.
  template <class F>
  Self& can_drop(F f) {
    return with([&](auto& own) {
      own.can_drop = {element_arena(), f};
      own.template listen<detail::DropQuestion>(
          [f](const detail::DropQuestion& drop, DispatchPhase, HitboxId, Window& window, App& app) {
            drop.refused = !f(drop.drag, window, app);
          });
    });
  }
  /// f(const T&) gives the style while a `T` is dragged over it.
  template <class T, class F>
  Self& drag_over(F f, SharedText group = {}) {
    return with([&](auto& own) {
      own.add_drag_style(
          type_id<T>,
          {element_arena(),
           [f = std::move(f)](const ActiveDrag& drag, Window&, App&) -> StyleRefinement {
             return f(*drag.value_as<T>());
           }},
          std::move(group));
    });
  }

  /// `build(Window&, App&)` makes the view.
  template <class F>
  Self& tooltip(F build) {
    return on_element<detail::TooltipBuild>(
        [build = std::move(build)](const detail::TooltipBuild& tooltip, Window& window, App& app) {
          tooltip.view = build(window, app);
        });
  }
  /// A tooltip that the pointer may move onto.
  template <class F>
  Self& hoverable_tooltip(F build) {
    return tooltip(std::move(build)).with([](auto& own) { own.tooltip_is_hoverable = true; });
  }

  // ---- Scrolling ----

  /// Needs an id, or `track_scroll`.
  Self& overflow_scroll() {
    return this->overflow_x(Overflow::Scroll).overflow_y(Overflow::Scroll);
  }
  Self& track_scroll(const ScrollHandle& handle) {
    return with([&](auto& own) { own.scroll_handle = handle; });
  }
  Self& anchor_scroll(const ScrollAnchor& anchor) {
    return with([&](auto& own) { own.scroll_anchor = anchor; });
  }

  StyleRefinement& base_style() { return interactivity_.base_style; }

 protected:
  Interactivity interactivity_;

 private:
  template <class>
  friend class Interactive;

  template <class F>
  Self& with(F&& f) {
    f(interactivity_);
    return static_cast<Self&>(*this);
  }
  Self& when(StyleCondition condition, const StyleRefinement& style, SharedText group = {}) {
    interactivity_.add_style(condition, style, std::move(group));
    return static_cast<Self&>(*this);
  }
  template <class E, class F>
  Self& on_element(F f) {
    return on_any<E>([f = std::move(f)](const E& event, DispatchPhase, HitboxId, Window& window,
                                        App& app) { f(event, window, app); });
  }
  /// f(const E&, bool hovered, Window&, App&)
  template <class E, class F>
  Self& on_pointer(DispatchPhase wanted, F f) {
    return on_any<E>([wanted, f = std::move(f)](const E& event, DispatchPhase phase,
                                                HitboxId hitbox, Window& window, App& app) {
      if (phase == wanted) f(event, window.is_hovered(hitbox), window, app);
    });
  }
  template <class E, class F>
  Self& on_hovered(F f) {
    return on_pointer<E>(DispatchPhase::Bubble, [f = std::move(f)](const E& event, bool hovered,
                                                                   Window& window, App& app) {
      if (hovered) f(event, window, app);
    });
  }
  template <class E, class F>
  Self& on_button(MouseButton button, F f) {
    return on_hovered<E>([button, f = std::move(f)](const E& event, Window& window, App& app) {
      if (event.button == button) f(event, window, app);
    });
  }
  template <class E, class F>
  Self& on_key(DispatchPhase wanted, F f) {
    return with([&](auto& own) {
      own.add_key_listener(KeyListener(
          element_arena(), [wanted, f = std::move(f)](const InputEvent& event, DispatchPhase phase,
                                                      Window& window, App& app) {
            auto* key = std::get_if<E>(&event);
            if (key && phase == wanted) f(*key, window, app);
          }));
    });
  }
};

}  // namespace vantor
