/*
 * Holds a window's state between and during frames: what the platform reports, the focus, an open
 * prompt and the scopes in which elements are drawn. Elements enter hitboxes, focus, tooltips and
 * text fields into next_frame_, while questions about focus and tab order are answered from
 * rendered_frame_. Changes from the platform are stored before their observers are called. While a
 * prompt is open, focus meant for what lies behind it is kept aside until the prompt closes.
 */
#include "vantor/window/window.h"

#include <algorithm>
#include <ranges>

#include "base/fatal.h"
#include "vantor/app/window_tabs.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {

// The parameter is moved into the base class before the members are set, so they read the member
// through `this->` and not the emptied parameter of the same name.
Window::Window(WindowId id, std::unique_ptr<PlatformWindow> platform_window, App& app)
    : WindowBase(std::move(platform_window)),
      id(id),
      text_system(app.text_system),
      viewport_size_(this->platform_window->content_size()),
      scale_factor_(this->platform_window->scale_factor()),
      appearance_(this->platform_window->appearance()),
      active_(this->platform_window->is_active()),
      mouse_position_(this->platform_window->mouse_position()),
      modifiers_(this->platform_window->modifiers()),
      caps_lock_(this->platform_window->capslock()),
      rendered_frame_(std::make_unique<Frame>()),
      next_frame_(std::make_unique<Frame>()),
      atlas_(this->platform_window->sprite_atlas()),
      atlas_generation_(atlas_->generation()) {
  if (auto display = this->platform_window->display()) display_id_ = display->display_id;
  invalidator->mark();
}

Window::~Window() = default;

void Window::set_root(const AnyView& view) {
  root = view.entity;
  root_view_ = view;
  refresh();
}

// ---- What the system tells ----

template <class Set, class F>
static Subscription subscribe(Set& set, F f) {
  Subscription subscription = set.insert(std::move(f));
  subscription.activate();
  return subscription;
}

Subscription Window::observe_activation(Observer f) {
  return subscribe(activation_, std::move(f));
}

Subscription Window::observe_bounds(Observer f) {
  return subscribe(bounds_, std::move(f));
}

Subscription Window::observe_appearance(Observer f) {
  return subscribe(appearances_, std::move(f));
}

Subscription Window::observe_pending_input(Observer f) {
  return subscribe(pending_input_, std::move(f));
}

Subscription Window::observe_focus(
    std::move_only_function<bool(const FocusChange&, Window&, App&)> f) {
  return subscribe(focus_changes_, std::move(f));
}

Subscription Window::observe_focus_lost(Observer f) {
  return subscribe(focus_lost_, std::move(f));
}

void Window::set_appearance_preference(std::optional<WindowAppearance> preference) {
  // Read back from the platform rather than taken from `preference`, which names no appearance
  // when it is empty.
  if (platform_window->set_appearance(preference)) appearance_ = platform_window->appearance();
}

void Window::bounds_changed(App& app) {
  scale_factor_ = platform_window->scale_factor();
  viewport_size_ = platform_window->content_size();
  std::optional<PlatformDisplay> display = platform_window->display();
  display_id_ = display ? std::optional(display->display_id) : std::nullopt;
  refresh();
  bounds_.notify(*this, app);
}

void Window::appearance_changed(App& app) {
  appearance_ = platform_window->appearance();
  refresh();
  appearances_.notify(*this, app);
}

// Also rereads the bounds, so bounds observers run on a change of activation too, after the
// activation's own.
void Window::active_changed(bool active, App& app) {
  active_ = active;
  modifiers_ = platform_window->modifiers();
  caps_lock_ = platform_window->capslock();
  activation_.notify(*this, app);
  bounds_changed(app);
  app.update_global<SystemWindowTabController>([&](SystemWindowTabController& tabs, App& app) {
    Instant now = app.now();
    for (auto& [key, group] : tabs.groups) {
      for (SystemWindowTab& tab : group) {
        if (tab.window.id == id) tab.last_active = now;
      }
    }
  });
}

void Window::hover_changed(bool hovered, App& app) {
  hovered_ = hovered;
  refresh();
  // Whatever was hovered isn't any more, though the pointer moves no further.
  if (!hovered)
    dispatch_input(PointerLeave{.position = mouse_position_, .modifiers = modifiers_}, app);
}

// ---- Frames to come ----

void Window::on_next_frame(FrameSchedule::Callback f) {
  schedule->next_frame_callbacks.push_back(std::move(f));
}

void Window::request_animation_frame() {
  frame_pacing.activity = true;
  // The view is looked up now and not in the callback, since current_view is fatal where no view
  // is being drawn. One call notifies the view once, so a lasting animation has to ask again each
  // time it is drawn.
  on_next_frame([view = current_view()](Window&, App& app) { app.notify(view); });
}

// ---- Focus ----

void Window::focus(const FocusHandle& handle) {
  // Focusing what already has the focus returns early, so keystrokes still pending are kept; a
  // real change drops them below.
  if (!focus_enabled || focus_id == handle.id()) return;
  if (prompt_ && lies_behind_prompt(handle.id())) {
    prompt_->previous_focus = handle;  // it gets the focus later
    return;
  }
  focus_id = handle.id();
  clear_pending_keystrokes();
  refresh();
}

void Window::move_focus(bool forward) {
  const Frame& frame = *rendered_frame_;
  if (auto handle = frame.tab_stops.step(focus_id, forward, frame.front.tab_stop)) focus(*handle);
}

std::optional<FocusHandle> Window::focused(const App& app) const {
  return focus_id ? app.focus_handle(*focus_id) : std::nullopt;
}

// Climbs from `inner` through its parents in the last rendered tree until it meets `outer`.
// Handles without a node there give false, except that a handle contains itself in any case.
bool Window::focus_contains(FocusId outer, FocusId inner) const {
  if (outer == inner) return true;
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  std::optional<DispatchNodeId> target = tree.node_for_focus(outer);
  if (!target) return false;
  for (auto node = tree.node_for_focus(inner); node; node = tree.parent(*node)) {
    if (node == target) return true;
  }
  return false;
}

bool Window::contains_focused(const FocusHandle& handle, const App& app) const {
  return focused(app) && focus_contains(handle.id(), *focus_id);
}

bool Window::is_within_focused(const FocusHandle& handle, const App& app) const {
  return focused(app) && focus_contains(*focus_id, handle.id());
}

// ---- Prompts ----

bool Window::lies_behind_prompt(FocusId focus) const {
  std::optional<DispatchNodeId> node = rendered_frame_->dispatch_tree.node_for_focus(focus);
  DispatchNodeId first = rendered_frame_->front.node;  // 0 while the prompt isn't drawn
  // Nodes are compared by number: with a prompt starting at node 12, node 7 lies behind it and
  // node 12 doesn't. A handle without a node isn't behind either, which lets show_prompt focus
  // keys that haven't been drawn yet.
  return node && (first == 0 || *node < first);
}

void Window::show_prompt(const AnyView& view, const FocusHandle& keys, App& app) {
  // If one prompt replaces another, the focus remembered by the first is carried over, not the
  // focus inside the prompt that goes away.
  std::optional<FocusHandle> previous = prompt_ ? prompt_->previous_focus : focused(app);
  prompt_ = Prompt{view, keys, std::move(previous)};
  drops_held_key_ = true;
  focus(keys);
  refresh();
}

void Window::close_prompt(const AnyEntity& view) {
  // A prompt that was replaced in the meantime can't close its successor.
  if (!prompt_ || !(prompt_->view.entity == view)) return;
  std::optional<FocusHandle> previous = std::move(prompt_->previous_focus);
  // Must come before focus(), which could otherwise find the prompt open and only note the handle
  // for later. `previous` is moved out first because reset() destroys the original.
  prompt_.reset();
  drops_held_key_ = true;
  if (previous) focus(*previous);
  refresh();
}

void Window::keep_focus_in_prompt(App& app) {
  if (!prompt_) return;
  std::optional<FocusId> drawn = rendered_frame_->focus;
  if (drawn && !lies_behind_prompt(*drawn)) return;
  // Focus drawn behind the prompt is remembered for its closing; if the frame drew no focus, the
  // handle remembered earlier stays.
  if (drawn) prompt_->previous_focus = focused(app);
  focus(prompt_->keys);
}

// ---- Scopes ----

Scoped<Bounds> Window::clip_to(const Bounds& bounds) {
  // Intersected with the mask around it, so a nested clip can only shrink what is visible.
  return Scoped(content_mask_, bounds.intersect(content_mask_));
}

Scoped<Point> Window::offset_by(Point offset) {
  return Scoped(element_offset_, element_offset_ + offset);
}

Scoped<const TextStyle*> Window::refine_text_style(
    const std::optional<TextStyleRefinement>& refinement) {
  if (!refinement) return Scoped(text_style_, text_style_);
  // Allocated in the arena because only a pointer is kept, and defer_draw copies that pointer into
  // the frame, where it can outlive this scope.
  TextStyle& refined = *element_arena().alloc(TextStyle(*text_style_));
  refined.refine(*refinement);
  return Scoped<const TextStyle*>(text_style_, &refined);
}

EntityId Window::current_view() const {
  if (!view_) base::fatal("no view is being drawn");
  return view_;
}

std::optional<HitboxId> Window::group_hitbox(const SharedText& group) const {
  // Searched from the back, so the group opened last wins where nested ones share a name.
  for (const auto& [name, hitbox] : groups_ | std::views::reverse) {
    if (name == group) return hitbox;
  }
  return std::nullopt;
}

void Window::open_group(SharedText group, HitboxId hitbox) {
  groups_.emplace_back(std::move(group), hitbox);
}

// ---- What elements enter into the next frame ----

Hitbox Window::insert_hitbox(const Bounds& bounds, HitboxBehavior behavior) {
  return next_frame_->hitboxes.emplace_back(
      Hitbox{HitboxId{next_hitbox_++}, bounds, content_mask_, behavior});
}

void Window::track_focus(const FocusHandle& handle) {
  next_frame_->dispatch_tree.set_focus_id(handle.id());
  // The frame gets a focus only if the focused element was entered into it; keep_focus_in_prompt
  // relies on that.
  if (is_focused(handle)) next_frame_->focus = handle.id();
}

void Window::defer_draw(const AnyElement& element, Point origin, uint64_t priority) {
  // What depends on the current scopes is stored with the element, since they may have ended by
  // the time it is drawn.
  next_frame_->deferred_draws.push_back({.element = element,
                                         .priority = priority,
                                         .origin = origin,
                                         .view = current_view(),
                                         .parent_node = next_frame_->dispatch_tree.current_node(),
                                         .path = path_.path,
                                         .text_style = text_style_});
}

uint64_t Window::set_tooltip(const AnyView& view, Point mouse_position,
                             std::function<bool(const Bounds&, Window&, App&)> is_visible) {
  uint64_t tooltip = next_tooltip_++;
  next_frame_->tooltips.push_back({tooltip, view, mouse_position, std::move(is_visible)});
  return tooltip;
}

bool Window::is_tooltip_hovered(uint64_t tooltip) const {
  return shown_tooltip_ && shown_tooltip_->id == tooltip &&
         shown_tooltip_->bounds.contains(mouse_position_);
}

void Window::handle_input(const FocusHandle& handle, TextTarget field) {
  if (is_focused(handle)) next_frame_->text_targets.push_back(std::move(field));
}

void Window::set_cursor_style(CursorStyle style, std::optional<HitboxId> hitbox) {
  next_frame_->cursors.push_back({hitbox, style});
}

void Window::set_caption_region(CaptionHit hit, const Hitbox& hitbox) {
  // Clipped to the mask, so parts of the hitbox that are cut off don't count as caption.
  next_frame_->caption_regions.push_back(
      {hit, hitbox.id, hitbox.bounds.intersect(hitbox.content_mask)});
}

}  // namespace vantor
