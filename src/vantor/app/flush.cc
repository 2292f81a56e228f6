// The queue of what updates have to tell, and its delivery.
#include <algorithm>

#include "vantor/app/app.h"
#include "vantor/app/effects.h"

namespace vantor {

// ---- Queueing ----

void App::mark_entity_changed(EntityId entity, bool urgent) {
  // An entity that has been released has no slot any more, so a late change to it is ignored.
  detail::EntitySlot* slot = entities_.find(entity);
  if (!slot) return;
  // An entity that no window drew is announced in any case. Otherwise at least one of its windows
  // must be idle: with one window in Paint and one in None, both list the entity, the idle one
  // becomes dirty and the observers hear of it. With both drawing, nothing is queued.
  bool announce = slot->windows.empty();
  for (auto& [window, invalidator] : slot->windows) {
    invalidator->add_entity(entity);
    // A window that is drawing right now takes the change into its next frame by itself.
    if (invalidator->draw_phase != DrawPhase::None) continue;
    invalidator->dirty = true;
    invalidator->urgent |= urgent;
    announce = true;
  }
  // Many changes before the delivery make one notification. The flag falls again in `deliver`.
  if (!announce || slot->notification_queued) return;
  slot->notification_queued = true;
  effects_.push_back({Effect::EntityNotify{entity}});
}

void App::push_event(const AnyEntity& entity, TypeId type, std::shared_ptr<const void> event) {
  // Unlike changes, events are not merged: two pushes reach the subscribers as two calls, in
  // order.
  effects_.push_back({Effect::EntityEvent{entity.entity_id(), type, std::move(event)}});
}

void App::push_global_change(TypeId type) {
  Global& global = globals_[type];
  if (global.change_queued) return;
  global.change_queued = true;
  effects_.push_back({Effect::GlobalChanged{type}});
}

const App::Global* App::find_global(TypeId type) const {
  auto found = globals_.find(type);
  return found == globals_.end() ? nullptr : &found->second;
}

void App::defer(std::move_only_function<void(App&)> callback) {
  effects_.push_back({Effect::Deferred{std::move(callback)}});
}

void App::queue_window_refresh() {
  effects_.push_back({Effect::WindowRefresh{}});
}

// ---- Delivery ----

void App::drain_effects() {
  flushing_ = true;
  while (true) {
    // Destroying one entity can drop the last handle to another, so this repeats until a round
    // finds none. Only then is the end of the queue tested, because release listeners may have
    // queued more effects.
    while (release_dropped_entities()) {
    }
    release_dropped_focus();
    if (next_effect_ == effects_.size()) break;
    // Taken out first: the list grows while the listeners add to it.
    Effect effect = std::move(effects_[next_effect_++]);
    deliver(effect);
  }
  // The list and the index go back together. A stale index would make the next drain skip as many
  // effects as this one delivered.
  effects_.clear();
  next_effect_ = 0;
  flushing_ = false;
}

void App::deliver(Effect& effect) {
  if (auto* notify = std::get_if<Effect::EntityNotify>(&effect.kind)) {
    detail::EntitySlot* slot = entities_.find(notify->entity);
    if (!slot) return;
    // Cleared before the observers run, so that a change one of them makes is queued as a new
    // notification instead of being swallowed.
    slot->notification_queued = false;
    // `notify` holds the list of callbacks itself, so the slot may go away while they run. Nothing
    // here touches it afterwards.
    slot->observers.notify(*this);

  } else if (auto* event = std::get_if<Effect::EntityEvent>(&effect.kind)) {
    detail::EntitySlot* slot = entities_.find(event->entity);
    if (!slot) return;
    auto& all = slot->event_subscribers;
    auto subscribers = std::ranges::find(all, event->type, [](auto& entry) { return entry.first; });
    // The subscribers get a bare pointer. The effect, a local of `drain_effects`, keeps the event
    // alive until they return.
    if (subscribers != all.end()) subscribers->second.notify(event->event.get(), *this);

  } else if (std::holds_alternative<Effect::WindowRefresh>(effect.kind)) {
    for (WindowId id : windows_.ids()) {
      std::unique_ptr<WindowBase>& window = *windows_.find(id);
      if (!window) continue;
      // Set directly and not through `refresh()`, which would pass over a window that is being
      // drawn.
      window->refreshing = true;
      window->invalidator->mark();
    }

  } else if (auto* change = std::get_if<Effect::GlobalChanged>(&effect.kind)) {
    Global& global = globals_[change->type];
    // As with entities, the flag falls first, so an observer that changes the global again causes
    // another round.
    global.change_queued = false;
    global.observers.notify(*this);

  } else if (auto* deferred = std::get_if<Effect::Deferred>(&effect.kind)) {
    deferred->callback(*this);

  } else if (auto* news = std::get_if<Effect::NewEntity>(&effect.kind)) {
    auto& observers = new_entity_observers_[news->entity.entity_type()];
    UpdateScope scope(*this);
    // A window that has closed since then is no reason to keep the news back.
    WindowLoan window(*this, news->window.value_or(WindowId{}));
    // Observers have to be ready for a null window, which they get whenever the loan yields none.
    observers.notify(news->entity, window ? &window->as_window() : nullptr, *this);
  }
}

// ---- What nobody refers to any more ----

bool App::release_dropped_entities() {
  std::vector<EntityId> dropped;
  if (!dropped_entities_->take(dropped)) return false;
  std::vector<detail::EntitySlot> released;
  // All the dropped slots leave the table before the first listener runs. What the listeners do to
  // the table then can't disturb the loop below, which works on its own vector.
  for (EntityId id : dropped) {
    if (std::optional<detail::EntitySlot> slot = entities_.remove(id))
      released.push_back(std::move(*slot));
  }
  for (detail::EntitySlot& slot : released) {
    // Observers and event subscribers go first, the release listeners still see the living value,
    // and the value is destroyed last. A slot without a value skips its listeners.
    slot.observers = {};
    slot.event_subscribers.clear();
    if (slot.value) slot.release_listeners.notify(slot.value.get(), *this);
    slot.value.reset();
  }
  return true;
}

void App::release_dropped_focus() {
  std::vector<FocusId> dropped;
  if (!dropped_focus_->take(dropped)) return;
  for (FocusId id : dropped) {
    focus_table_.remove(id);
    for (WindowId window_id : windows_.ids()) {
      std::unique_ptr<WindowBase>& window = *windows_.find(window_id);
      if (!window || !window->focus_enabled || window->focus_id != id) continue;
      window->focus_id.reset();
      window->refreshing = true;
      // A window that is drawing keeps `refreshing` but isn't marked dirty here.
      if (window->invalidator->draw_phase == DrawPhase::None) window->invalidator->mark();
    }
  }
}

}  // namespace vantor
