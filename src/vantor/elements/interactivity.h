// What a box does besides standing there: it is styled, focused, hovered, pressed,
// clicked, dragged and scrolled, and has a tooltip. Containers and lists have one of
// these and take it along through the phases; interactive.h has the steps that fill it.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <type_traits>

#include "vantor/elements/events.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/elements/tooltip.h"
#include "vantor/window/window.h"

namespace vantor {

/// What an element remembers from frame to frame.
struct InteractiveElementState {
  /// The button is down on the element, or on the one that its group is named after.
  bool pressed = false;
  bool group_pressed = false;
  bool hovered = false;
  /// Where a click or a drag may have begun.
  std::optional<ButtonPress> pending_press;
  /// The click that a release makes, while that is on its way to the listeners.
  std::optional<ClickEvent> click;
  Point scroll_offset;
  std::optional<FocusHandle> focus_handle;
  ActiveTooltip tooltip;

  /// The element looks pressed no longer. Answers whether it did.
  bool end_look() {
    bool did = pressed || group_pressed;
    pressed = group_pressed = false;
    return did;
  }
};

/// When a refinement of the style holds. Those further down win.
enum class StyleCondition : uint8_t {
  InFocus,  // the focus is inside of the element
  Focus,
  GroupHover,
  Hover,
  GroupActive,
  Active,
};

class Interactivity {
 public:
  // ---- What the element is to do ----

  std::optional<ElementId> id;
  StyleRefinement base_style;
  HitboxBehavior hitbox_behavior = HitboxBehavior::Normal;
  /// The part of the window's own title bar that it is.
  std::optional<CaptionHit> window_control;
  KeyContext key_context;
  /// The name by which the elements inside refer to it.
  SharedText group;

  bool focusable = false;
  bool tab_stop = false;
  /// The Tab key finds its children where it stands itself.
  bool tab_group = false;
  std::optional<int64_t> tab_index;
  std::optional<FocusHandle> focus_handle;
  std::optional<ScrollHandle> scroll_handle;
  std::optional<ScrollAnchor> scroll_anchor;
  bool tooltip_is_hoverable = false;

  /// `group` names the element that the conditions of groups look at.
  void add_style(StyleCondition condition, const StyleRefinement& style, SharedText group = {});
  using DragStyle = ArenaFunction<StyleRefinement(const ActiveDrag&, Window&, App&)>;
  /// A style for when something of the type is dragged over the element, or over the group's.
  void add_drag_style(TypeId type, DragStyle style, SharedText group = {});
  /// Without it, whatever is dragged may be dropped.
  ArenaFunction<bool(const ActiveDrag&, Window&, App&)> can_drop;

  /// f(const E&, DispatchPhase, HitboxId, Window&, App&), for pointer events and for those of
  /// events.h.
  template <class E, class F>
  void listen(F f) {
    auto call = [f = std::move(f)](const void* event, DispatchPhase phase, HitboxId hitbox,
                                   Window& window, App& app) {
      f(*static_cast<const E*>(event), phase, hitbox, window, app);
    };
    Arena& arena = element_arena();
    listeners_.push_back(arena,
                         {type_id<E>, HitboxId::None, Listener::Function(arena, std::move(call))});
  }
  void add_key_listener(KeyListener listener);
  void add_modifiers_listener(ModifiersListener listener);
  void add_action_listener(TypeId action, ActionListener listener);

  // ---- The way through a frame ----

  const ElementId* element_id() const { return id ? &*id : nullptr; }
  /// Whether it has to find its state again, though it has no id.
  bool needs_path() const;

  /// Calls `f(style)` for the layout.
  template <class F>
  LayoutId request_layout(const std::optional<ElementPath>& path, Window& window, App& app, F f) {
    begin_layout(path, window, app);
    Scoped text = window.refine_text_style(style_.text);
    return f(std::as_const(style_));
  }

  /// Calls `f(scroll_offset)` to place the content, unless nothing of it is to be seen.
  template <class F>
  void prepaint(const Bounds& bounds, Size content_size, Window& window, F f) {
    if (style_.display == Display::None) return;
    begin_prepaint(bounds, window);
    Scoped text = window.refine_text_style(style_.text);
    Scoped fade = window.fade_to(style_.opacity.value_or(1));
    Scoped clip = window.clip_to(content_mask(bounds, window));
    if (wants_hitbox()) insert_hitbox(bounds, window);
    f(clamp_scroll_position(bounds, content_size, window));
  }

  /// Calls `f()` to paint the content, between the box and its border.
  template <class F>
  void paint(const Bounds& bounds, Window& window, App& app, F f) {
    if (style_.display == Display::None) return;
    find_style_under_pointer(window, app);
    window.paint_box(style_, bounds, [&] {
      Scoped text = window.refine_text_style(style_.text);
      Scoped clip = window.clip_to(content_mask(bounds, window));
      begin_content(bounds, window, app);
      f();
      end_content(window);
    });
  }

  const Style& style() const { return style_; }
  /// Known from prepaint on, for elements that the pointer can find.
  const std::optional<Hitbox>& hitbox() const { return hitbox_; }
  /// Whether it matters how large the content is.
  bool scrolls() const { return scroll_offset_ != nullptr; }
  /// Its border and padding, in pixels.
  Edges rim(const Bounds& bounds, const Window& window) const;
  /// Where a scroll handle is told of the children; null without one.
  std::vector<Bounds>* child_bounds() {
    return scroll_handle ? &scroll_handle->state_->children : nullptr;
  }

 private:
  struct DragOverStyle {
    TypeId type;
    SharedText group;
    DragStyle style;
  };
  struct TypedActionListener {
    TypeId action;
    ActionListener listener;
  };

  bool listens_for(TypeId event) const;
  bool has_style(StyleCondition condition) const {
    return styles_[static_cast<size_t>(condition)] != nullptr;
  }
  bool looks_pressed() const {
    return has_style(StyleCondition::Active) || has_style(StyleCondition::GroupActive);
  }
  bool holds(StyleCondition condition, const Window& window, const App& app) const;
  void compute_style(Window& window, App& app);
  Bounds content_mask(const Bounds& bounds, const Window& window) const {
    return style_.overflow_mask(bounds, window.rem_size()).value_or(window.content_mask());
  }

  void begin_layout(const std::optional<ElementPath>& path, Window& window, App& app);
  void begin_prepaint(const Bounds& bounds, Window& window);
  bool wants_hitbox() const;
  void insert_hitbox(const Bounds& bounds, Window& window);
  Point clamp_scroll_position(const Bounds& bounds, Size content_size, Window& window);
  void find_style_under_pointer(Window& window, App& app);
  void begin_content(const Bounds& bounds, Window& window, App& app);
  void end_content(Window& window);

  // What it does by itself (interactivity_listeners.cc).
  void listen_to_group(Window& window);
  void listen_to_pointer(const Bounds& bounds, Window& window, App& app);
  void listen_for_lost_release(Window& window);
  void listen_for_look(Window& window);
  void listen_for_clicks(const Bounds& bounds, Window& window);
  void listen_to_wheel(Window& window);
  void listen_to_keys(const Bounds& bounds, Window& window);

  // The styles by condition, and the groups that two of the conditions look at.
  std::array<const StyleRefinement*, 6> styles_{};
  SharedText hover_group_;
  SharedText active_group_;
  ArenaList<DragOverStyle> drag_styles_;

  ArenaList<Listener> listeners_;
  ArenaList<KeyListener> key_listeners_;
  ArenaList<ModifiersListener> modifiers_listeners_;
  ArenaList<TypedActionListener> action_listeners_;

  /// The style as the conditions make it now.
  Style style_;
  /// None for an element that has nothing to remember.
  std::shared_ptr<InteractiveElementState> state_;
  std::shared_ptr<Point> scroll_offset_;
  Size most_scroll_;
  std::optional<Hitbox> hitbox_;
};

}  // namespace vantor
