/*
 * Takes a box through the phases of a frame. The steps of the header fill its lists first; layout
 * then finds what is remembered and makes the style, prepaint places the hitbox and limits the
 * scrolling, and paint makes the style anew and sets the listeners to work. The phases must run in
 * that order, as each reads what the one before has left in the style, the state, the scroll
 * offset and the hitbox.
 */
#include "vantor/elements/interactivity.h"

#include <algorithm>
#include <cmath>

namespace vantor {

// ---- What the element is to do ----

void Interactivity::add_style(StyleCondition condition, const StyleRefinement& style,
                              SharedText group) {
  // There is one slot for each condition, so a second style for the same one replaces the first
  // and isn't merged with it. An empty slot means that no such style was given.
  styles_[static_cast<size_t>(condition)] = &*element_arena().alloc(style);
  if (condition == StyleCondition::GroupHover) hover_group_ = std::move(group);
  if (condition == StyleCondition::GroupActive) active_group_ = std::move(group);
}

void Interactivity::add_drag_style(TypeId type, DragStyle style, SharedText group) {
  // Unlike the styles by condition, these add up: `compute_style` goes through the whole list and
  // applies whatever fits the type and the group.
  drag_styles_.push_back(element_arena(), {type, std::move(group), style});
}

void Interactivity::add_key_listener(KeyListener listener) {
  key_listeners_.push_back(element_arena(), listener);
}

void Interactivity::add_modifiers_listener(ModifiersListener listener) {
  modifiers_listeners_.push_back(element_arena(), listener);
}

void Interactivity::add_action_listener(TypeId action, ActionListener listener) {
  action_listeners_.push_back(element_arena(), {action, listener});
}

bool Interactivity::listens_for(TypeId event) const {
  for (const Listener& listener : listeners_) {
    if (listener.event == event) return true;
  }
  return false;
}

bool Interactivity::needs_path() const {
  // A click, a drag, a change of hovering and a tooltip each span more than one frame, so what was
  // begun must be found again.
  return listens_for(type_id<ClickEvent>) || listens_for(type_id<detail::DragStart>) ||
         listens_for(type_id<detail::HoverChange>) || listens_for(type_id<detail::TooltipBuild>);
}

// ---- Style ----

bool Interactivity::holds(StyleCondition condition, const Window& window, const App& app) const {
  // The hitbox is there from prepaint on, so at layout nothing counts as hovered. Nor does it
  // during a drag, when `drag_over` styles take the place of the hover styles.
  bool can_hover = hitbox_ && !app.active_drag;
  switch (condition) {
    case StyleCondition::InFocus:
      return focus_handle && window.contains_focused(*focus_handle, app);
    case StyleCondition::Focus: return focus_handle && window.is_focused(*focus_handle);
    case StyleCondition::GroupHover: return can_hover && window.is_group_hovered(hover_group_);
    case StyleCondition::Hover: return can_hover && window.is_hovered(hitbox_->id);
    case StyleCondition::GroupActive: return state_ && state_->group_pressed;
    case StyleCondition::Active: return state_ && state_->pressed;
  }
  return false;
}

void Interactivity::compute_style(Window& window, App& app) {
  // Runs at layout and perhaps again at paint, so it begins from nothing; otherwise a condition
  // that holds no longer would leave its style behind.
  style_ = Style();
  style_.refine(base_style);
  auto refine_when = [&](StyleCondition condition) {
    const StyleRefinement* style = styles_[static_cast<size_t>(condition)];
    if (style && holds(condition, window, app)) style_.refine(*style);
  };
  refine_when(StyleCondition::InFocus);
  refine_when(StyleCondition::Focus);
  refine_when(StyleCondition::GroupHover);
  refine_when(StyleCondition::Hover);
  if (std::shared_ptr<ActiveDrag> drag = app.active_drag; drag && hitbox_) {
    if (!can_drop || can_drop(*drag, window, app)) {
      for (const DragOverStyle& over : drag_styles_) {
        bool hovered = over.group.empty() ? window.is_hovered(hitbox_->id)
                                          : window.is_group_hovered(over.group);
        if (over.type == drag->type && hovered) style_.refine(over.style(*drag, window, app));
      }
    }
    // The drag's cursor replaces the element's own, even where the drop is refused.
    style_.mouse_cursor = drag->cursor_style;
  }
  refine_when(StyleCondition::GroupActive);
  refine_when(StyleCondition::Active);
}

// ---- Layout ----

void Interactivity::begin_layout(const std::optional<ElementPath>& path, Window& window, App& app) {
  auto scroll = [](const std::optional<Overflow>& overflow) {
    return overflow == Overflow::Scroll;
  };
  bool scrolls = scroll(base_style.overflow.x) || scroll(base_style.overflow.y);
  // Without a name it would hand the focus to its neighbour when a row comes above.
  bool has_own_focus = focusable && !focus_handle && id;
  // An element with a scroll handle keeps its offset there, so scrolling alone then needs no
  // state.
  bool remembers = needs_path() || looks_pressed() || has_own_focus || (scrolls && !scroll_handle);
  using State = std::shared_ptr<InteractiveElementState>;
  if (path && remembers) {
    // The same pointer is kept by the window and by the element, so whatever changes in the state
    // during this frame is found in the next.
    state_ = window.element_states.access<State>(*path, [](std::optional<State> last) {
      State state = last ? std::move(*last) : std::make_shared<InteractiveElementState>();
      return std::pair(state, state);
    });
  }
  // The press has become a drag, so it may no longer end as a click or look pressed.
  if (state_ && app.active_drag) {
    state_->pending_press.reset();
    state_->end_look();
  }
  if (has_own_focus) {
    // The handle is made once and stays in the state; a new one in each frame would lose the
    // focus.
    if (!state_->focus_handle) state_->focus_handle = app.new_focus_handle();
    focus_handle = state_->focus_handle;
    focus_handle->set_tab_stop(tab_stop);
    if (tab_index) focus_handle->set_tab_index(*tab_index);
  } else if (focus_handle && tab_stop) {
    focus_handle->set_tab_stop(true).set_tab_index(*tab_index);
  }
  if (scroll_handle) {
    // Shares ownership of the whole state but points at the offset inside of it, so the offset
    // lives as long as it is held here.
    scroll_offset_ = {scroll_handle->state_, &scroll_handle->state_->offset};
  } else if (scrolls && state_) {
    scroll_offset_ = {state_, &state_->scroll_offset};
  }
  compute_style(window, app);
}

// ---- Prepaint ----

void Interactivity::begin_prepaint(const Bounds& bounds, Window& window) {
  // Taking the offset away gives the place as if nothing were scrolled: at y = 40 with an offset
  // of -100 it is 140.
  if (scroll_anchor)
    *scroll_anchor->bounds = {bounds.origin - scroll_anchor->handle.offset(), bounds.size};
  if (scroll_handle) {
    ScrollHandle::State& scroll = *scroll_handle->state_;
    scroll.bounds = bounds;
    scroll.overflow = style_.overflow;
    scroll_handle->carry_out_request();
  }
  if (focus_handle) window.track_focus(*focus_handle);
}

bool Interactivity::wants_hitbox() const {
  auto styled = [](const StyleRefinement* style) { return style != nullptr; };
  // Asks whether a style was given, not whether it holds: hovering can't hold before there is a
  // hitbox.
  return hitbox_behavior != HitboxBehavior::Normal || window_control || style_.mouse_cursor ||
         !group.empty() || scroll_offset_ || focus_handle || !listeners_.empty() ||
         !drag_styles_.empty() || std::ranges::any_of(styles_, styled);
}

void Interactivity::insert_hitbox(const Bounds& bounds, Window& window) {
  hitbox_ = window.insert_hitbox(bounds, hitbox_behavior);
  if (!state_) return;
  if (listens_for(type_id<detail::TooltipBuild>)) {
    set_tooltip_on_window(state_, *hitbox_, window);
  } else {
    state_->tooltip = {};
  }
}

Edges Interactivity::rim(const Bounds& bounds, const Window& window) const {
  Edges padding = in_pixels(style_.padding, window.rem_size(), bounds.size);
  Edges border = in_pixels(style_.border_widths, window.rem_size());
  return {padding.top + border.top, padding.right + border.right, padding.bottom + border.bottom,
          padding.left + border.left};
}

Point Interactivity::clamp_scroll_position(const Bounds& bounds, Size content_size,
                                           Window& window) {
  if (!scroll_offset_) return {};
  const Edges rim = this->rim(bounds, window);
  // What is hardly a pixel isn't worth scrolling.
  auto room = [](float length) { return std::max(0.0f, std::round(length * 100) / 100); };
  // Content 300 high with a rim of 10 above and below, in a box of 200, leaves 120 to scroll. An
  // excess of 0.004 is rounded to 0.
  most_scroll_ = {room(content_size.width + rim.left + rim.right - bounds.size.width),
                  room(content_size.height + rim.top + rim.bottom - bounds.size.height)};
  *scroll_offset_ = clamp_scroll(*scroll_offset_, most_scroll_);
  if (scroll_handle) {
    ScrollHandle::State& scroll = *scroll_handle->state_;
    // The request is used up here, once the height of this frame is known. The offset is the one
    // that `scroll_offset_` points at, so the return below gives the new value.
    if (std::exchange(scroll.to_bottom, false)) scroll.offset.y = -most_scroll_.height;
    scroll.max_offset = most_scroll_;
  }
  return *scroll_offset_;
}

// ---- Paint ----

void Interactivity::find_style_under_pointer(Window& window, App& app) {
  // Only now can hovering be judged. A hover style that changes the size comes too late for this
  // frame's layout.
  if (has_style(StyleCondition::Hover) || has_style(StyleCondition::GroupHover) ||
      (hitbox_ && app.active_drag))
    compute_style(window, app);
  if (has_style(StyleCondition::GroupHover)) listen_to_group(window);
}

void Interactivity::begin_content(const Bounds& bounds, Window& window, App& app) {
  // Goes in before its group is begun, so the element is itself no member of the group.
  if (focus_handle) window.next_frame().tab_stops.insert(*focus_handle);
  if (tab_group) window.next_frame().tab_stops.begin_group(tab_index.value_or(0));
  if (hitbox_) {
    if (app.active_drag) {
      if (app.active_drag->cursor_style) window.set_cursor_style(*app.active_drag->cursor_style);
    } else if (style_.mouse_cursor) {
      window.set_cursor_style(*style_.mouse_cursor, hitbox_->id);
    }
    if (!group.empty()) window.open_group(group, hitbox_->id);
    if (window_control) window.set_caption_region(*window_control, *hitbox_);
    listen_to_pointer(bounds, window, app);
    if (scroll_offset_) listen_to_wheel(window);
  }
  // Stands outside of the check above, as keys need no hitbox.
  listen_to_keys(bounds, window);
}

void Interactivity::end_content(Window& window) {
  // The conditions mirror those of `begin_content`, so that whatever was opened is closed, and
  // nothing else.
  if (hitbox_ && !group.empty()) window.close_group();
  if (tab_group) window.next_frame().tab_stops.end_group();
}

}  // namespace vantor
