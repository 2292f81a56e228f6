// Input as it arrives, and the way of pointer events to the elements.
#include <algorithm>
#include <ranges>
#include <utility>

#include "vantor/platform/frame_pacing.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

/// What the pointer drags in from other programs. The system draws it.
struct DraggedFiles {
  AnyElement render(Window&, EntityContext<DraggedFiles>&) { return make_element<EmptyElement>(); }
};

void begin_file_drag(const FileDragging& event, App& app) {
  // Files that another program let go without a word make way for the new ones.
  if (app.active_drag && !app.active_drag->value_as<ExternalPaths>()) return;
  app.active_drag = std::make_shared<ActiveDrag>(
      ActiveDrag{.type = type_id<ExternalPaths>,
                 .value = std::make_shared<const ExternalPaths>(event.files),
                 .view = app.create_entity<DraggedFiles>(),
                 .cursor_offset = event.position});
}

}  // namespace

DispatchOutcome Window::dispatch_input(const InputEvent& event, App& app) {
  frame_pacing.last_input.set(app.now());
  app.propagate_event = true;
  default_prevented_ = false;

  // Files that are dragged over the window are like anything else that is.
  if (auto* files = std::get_if<FileDragging>(&event)) {
    switch (files->phase) {
      case FileDragging::Phase::Enter: begin_file_drag(*files, app); [[fallthrough]];
      case FileDragging::Phase::Over:
        dispatch_pointer_event(
            PointerMove{.position = files->position, .pressed_button = MouseButton::Left}, app);
        break;
      case FileDragging::Phase::Drop:
        activate();
        dispatch_pointer_event(ButtonRelease{.position = files->position}, app);
        break;
      case FileDragging::Phase::Leave:
        app.active_drag = nullptr;
        refresh();
        dispatch_pointer_event(event, app);
        break;
    }
  } else if (std::holds_alternative<KeyPress>(event) || std::holds_alternative<KeyRelease>(event) ||
             std::holds_alternative<ModifierChange>(event)) {
    dispatch_key_event(event, app);
  } else {
    dispatch_pointer_event(event, app);
  }
  return {app.propagate_event, default_prevented_};
}

void Window::dispatch_pointer_event(const InputEvent& event, App& app) {
  std::visit(
      [&]<class E>(const E& pointer) {
        if constexpr (requires { pointer.modifiers; }) modifiers_ = pointer.modifiers;
        if constexpr (requires { pointer.position; } && !std::is_same_v<E, PointerLeave> &&
                      !std::is_same_v<E, FileDragging>) {
          mouse_position_ = pointer.position;
          hovered_ = true;
        }
      },
      event);
  // The button was let go where nobody told the window.
  if (auto* move = std::get_if<PointerMove>(&event);
      move && !move->pressed_button && std::exchange(app.active_drag, nullptr))
    refresh();

  find_hovered(*rendered_frame_);
  if (!(mouse_hit_test_ == last_hit_test_)) update_cursor(app);

  auto [type, data] = std::visit(
      []<class E>(const E& pointer) {
        return std::pair<TypeId, const void*>(type_id<E>, &pointer);
      },
      event);
  auto call = [&](const Listener& listener, DispatchPhase phase) {
    if (listener.event == type) listener.call(data, phase, listener.hitbox, *this, app);
    return app.propagate_event;
  };
  for (const Listener& listener : rendered_frame_->listeners) {
    if (!call(listener, DispatchPhase::Capture)) break;
  }
  if (app.propagate_event) {
    for (const Listener& listener : rendered_frame_->listeners | std::views::reverse) {
      if (!call(listener, DispatchPhase::Bubble)) break;
    }
  }

  if (!app.active_drag) return;
  if (std::holds_alternative<PointerMove>(event)) {
    app.drag_window = id;
    refresh();  // it follows the pointer
  } else if (std::holds_alternative<ButtonRelease>(event)) {
    app.active_drag = nullptr;
    refresh();
  }
}

/// The middle of its device pixel. The edge between two boxes runs along the pixel's own edge,
/// where the last bit of a length would decide whether both are hit, or none.
Point Window::pointer_place() const {
  return mouse_position_ + Point{0.5f, 0.5f} * (1 / scale_factor_);
}

bool Window::is_pointer_within(HitboxId id) const {
  auto box = std::ranges::find(rendered_frame_->hitboxes, id, &Hitbox::id);
  return box != rendered_frame_->hitboxes.end() && box->contains(pointer_place());
}

void Window::tell_element(HitboxId hitbox, TypeId type, const void* event, App& app) {
  for (const Listener& listener : rendered_frame_->listeners) {
    if (listener.event == type && listener.hitbox == hitbox)
      listener.call(event, DispatchPhase::Bubble, hitbox, *this, app);
  }
}

CaptionHit Window::caption_hit() const {
  for (const CaptionRegion& region : rendered_frame_->caption_regions) {
    if (is_hovered(region.hitbox)) return region.hit;
  }
  return CaptionHit::None;
}

}  // namespace vantor
