// The templates of app.h. Include that one.
#pragma once
#include <algorithm>

#include "vantor/app/app.h"

namespace vantor {

/// One level of updates. The end of the outermost one delivers the queue.
class UpdateScope {
 public:
  explicit UpdateScope(App& app) : app_(app) { ++app.update_depth_; }
  // Runs however the body is left, so the depth always falls again.
  ~UpdateScope() { app_.end_update(); }
  UpdateScope(const UpdateScope&) = delete;
  UpdateScope& operator=(const UpdateScope&) = delete;

 private:
  App& app_;
};

/// An entity's value while it is updated: nobody else reaches it.
class EntityLease {
 public:
  // Refuses an entity that is being updated, that somebody still reads, or whose value isn't there
  // yet, as during its own construction. The flag is set only after these checks, so a refused
  // lease changes nothing.
  EntityLease(App& app, const detail::EntityToken& token) : slot_(*token.slot) {
    app.mark_accessed(token);
    if (slot_.updating || slot_.readers > 0 || !slot_.value)
      detail::entity_in_use("update", token.type);
    slot_.updating = true;
  }
  ~EntityLease() { slot_.updating = false; }
  EntityLease(const EntityLease&) = delete;
  EntityLease& operator=(const EntityLease&) = delete;

  void* value() const { return slot_.value.get(); }

 private:
  // A reference into the entity's slot: the lease has to end before the slot does.
  detail::EntitySlot& slot_;
};

/// A window while it is updated: taken out of the application, so that a second
/// update of it finds nothing. Gone with its update when it was closed.
class WindowLoan {
 public:
  WindowLoan(App& app, WindowId id);
  ~WindowLoan();
  WindowLoan(const WindowLoan&) = delete;
  WindowLoan& operator=(const WindowLoan&) = delete;

  // False when the id names no window or when the window is already lent to an outer update. Check
  // it before using the operators below, which don't.
  explicit operator bool() const { return window_ != nullptr; }
  WindowBase& operator*() const { return *window_; }
  WindowBase* operator->() const { return window_.get(); }

 private:
  App& app_;
  WindowId id_;
  std::unique_ptr<WindowBase> window_;
};

/// Keeps the system's callbacks out while one of them uses the application.
class AppBorrow {
 public:
  explicit AppBorrow(App& app);
  ~AppBorrow() { app_.borrowed_ = false; }
  AppBorrow(const AppBorrow&) = delete;
  AppBorrow& operator=(const AppBorrow&) = delete;

  // Asks without borrowing, for callers that would rather return an error than run into a borrow
  // or an update in progress.
  static bool possible(const App& app) { return !app.borrowed_ && app.update_depth_ == 0; }

 private:
  App& app_;
};

namespace detail {
/// Calls a function that may give nothing, for a Result.
template <class R, class F>
base::Result<R> succeed(F&& f) {
  // A void call leaves nothing to wrap, so success is an empty result; otherwise the returned
  // value converts to one.
  if constexpr (std::is_void_v<R>) {
    f();
    return {};
  } else {
    return f();
  }
}

base::Error window_not_found();
base::Error root_has_changed();
base::Error app_was_released();
base::Error app_in_use();
}  // namespace detail

// ---- Entities ----

template <class T>
template <class F>
auto Entity<T>::update(App& app, F&& f) const {
  // The scope must come before the lease. Locals end in reverse order, so the entity is free again
  // when the scope delivers the queue, and its observers can read or update it.
  UpdateScope scope(app);
  EntityLease lease(app, *token_);
  EntityContext<T> context(app, *this);
  T& value = *static_cast<T*>(lease.value());
  // The form with a context is preferred: `[](T&, auto& cx)` gets one, `[](T&)` gets the value
  // alone.
  if constexpr (std::is_invocable_v<F, T&, EntityContext<T>&>) {
    return f(value, context);
  } else {
    return f(value);
  }
}

template <class T>
EntityRef<T> Entity<T>::read(App& app) const {
  // Noted before the value is touched, so that a window drawing now is marked when this entity
  // changes.
  app.mark_accessed(*token_);
  return EntityRef<T>(*this);
}

template <class T>
EntityRef<T>::EntityRef(const Entity<T>& entity) : token_(entity.token_), slot_(*token_->slot) {
  // Many readers may overlap, but none may join an update. The count holds off updates for as long
  // as it isn't zero. `slot_` is found through `token_`, which therefore has to be declared first.
  if (slot_.updating || !slot_.value) detail::entity_in_use("read", token_->type);
  ++slot_.readers;
}

template <class T>
template <class F>
auto WeakEntity<T>::update(App& app, F&& f) const {
  // The strong handle keeps the entity alive until the call is over, even if the function drops
  // the others.
  std::optional<Entity<T>> entity = upgrade();
  using R = decltype(entity->update(app, std::forward<F>(f)));
  using Answer = base::Result<R>;
  if (!entity) return Answer(base::fail(base::ErrorKind::NotFound, "entity released"));
  return Answer(detail::succeed<R>([&] { return entity->update(app, std::forward<F>(f)); }));
}

template <class T, class... Args>
Entity<T> App::create_entity(Args&&... args) {
  UpdateScope scope(*this);
  // The handle exists before the value, so that the constructor can use its context to observe
  // others or make listeners. Until the value is stored below, reading or updating this entity is
  // refused.
  Entity<T> entity(reserve_entity(type_id<T>));
  EntityContext<T> context(*this, entity);
  T* value;
  // A constructor that takes the context first wins over one that takes just the arguments.
  if constexpr (std::is_constructible_v<T, EntityContext<T>&, Args...>) {
    value = new T(context, std::forward<Args>(args)...);
  } else {
    value = new T(std::forward<Args>(args)...);
  }
  // The slot doesn't know T, so the value carries a deleter that does. It has to be stored before
  // the entity is finished.
  entity.token_->slot->value = {value, [](void* old) { delete static_cast<T*>(old); }};
  finish_entity(entity);
  return entity;
}

template <class E>
void App::emit(const AnyEntity& entity, E event) {
  // The event moves to the heap as it outlives this call in the queue; its type decides which
  // subscribers get it.
  push_event(entity, type_id<E>, std::make_shared<const E>(std::move(event)));
}

template <class E, class F>
Subscription App::subscribe_event(const AnyEntity& entity, F callback) {
  // The cast back to E holds because the list is picked by the same type id under which `emit`
  // queues the event.
  return activate_later(
      event_subscribers(entity, type_id<E>)
          .insert([callback = std::move(callback)](const void* event, App& app) mutable {
            return callback(*static_cast<const E*>(event), app);
          }));
}

template <class T, class F>
Subscription App::on_release(const Entity<T>& entity, F callback) {
  Subscription subscription = entity.token_->slot->release_listeners.insert(
      [callback = std::move(callback)](void* value, App& app) mutable {
        callback(*static_cast<T*>(value), app);
        return false;
      });
  // Active at once, unlike the other subscriptions: a release later in the same update must reach
  // it.
  subscription.activate();
  return subscription;
}

template <class T, class F>
Subscription App::observe_new(F callback) {
  return activate_later(new_entity_observers_[type_id<T>].insert(
      [callback = std::move(callback)](const AnyEntity& entity, Window* window, App& app) mutable {
        // Observers are filed under T's id, so the downcast finds a T.
        callback(*entity.downcast<T>(), window, app);
        return true;
      }));
}

// ---- Globals ----

template <class T>
void App::set_global(T value) {
  // Inside an update the observers hear of this at its end, so they see the last value that was
  // set.
  push_global_change(type_id<T>);
  globals_[type_id<T>].value = std::make_shared<T>(std::move(value));
}

template <class T>
bool App::has_global() const {
  const Global* global = find_global(type_id<T>);
  // A record can exist without a value: `observe_global` makes one for its observers, and
  // `update_global` empties it for a while.
  return global && global->value;
}

template <class T>
const T& App::global() const {
  const Global* global = find_global(type_id<T>);
  if (!global || !global->value) base::fatal("no state of type {} exists", type_id<T>->name);
  return *static_cast<const T*>(global->value.get());
}

template <class T>
T& App::default_global() {
  // The caller gets a mutable reference, so this counts as a change even when the value is only
  // read.
  push_global_change(type_id<T>);
  Global& global = globals_[type_id<T>];
  if (!global.value) global.value = std::make_shared<T>();
  return *static_cast<T*>(global.value.get());
}

template <class T, class F>
auto App::update_global(F&& f) {
  (void)global<T>();
  UpdateScope scope(*this);
  push_global_change(type_id<T>);
  // Put back at the end, unless somebody has set another one.
  struct Taken {
    Global& global;
    std::shared_ptr<void> value;
    ~Taken() {
      // `taken` ends before `scope`, so the value is back when observers are told. A value set by
      // the function meanwhile stays, and the old one is dropped.
      if (!global.value) global.value = std::move(value);
    }
  };
  Global& global = globals_[type_id<T>];
  // While the function runs the record is empty, so asking for the same global inside it is fatal
  // instead of giving a second reference.
  Taken taken{global, std::exchange(global.value, nullptr)};
  return f(*static_cast<T*>(taken.value.get()), *this);
}

template <class T>
Subscription App::observe_global(std::move_only_function<bool(App&)> callback) {
  Global& global = globals_[type_id<T>];
  // Clearing the mark lets the next change be queued again, after this subscription. Otherwise it
  // would merge with one queued earlier, which the newcomer doesn't hear.
  global.change_queued = false;  // as for entities
  return activate_later(global.observers.insert(std::move(callback)));
}

// ---- Updates, tasks, windows, commands ----

inline void App::end_update() {
  // The depth falls only after delivery. An update made by a callback therefore runs at depth 2
  // and adds to the queue instead of draining it from within.
  if (update_depth_ == 1 && !flushing_) drain_effects();
  --update_depth_;
}

inline void App::mark_accessed(const detail::EntityToken& token) {
  // The epoch stored in the slot makes repeated reads cheap: an entity is listed once per epoch,
  // and not at all outside a frame.
  if (!in_frame_ || token.slot->access_epoch == access_epoch_) return;
  token.slot->access_epoch = access_epoch_;
  accessed_.push_back(token.id);
}

template <class F>
void App::record_accessed(std::vector<EntityId>& entities, F&& f) {
  // If 3 ids are listed and the function reads A, B and A, then A and B are appended and copied
  // out, even if A was among the 3. The result is sorted but not made unique.
  ++access_epoch_;  // what was read before is listed once more
  size_t first = accessed_.size();
  f();
  std::span read = std::span(accessed_).subspan(first);
  entities.insert(entities.end(), read.begin(), read.end());
  std::ranges::sort(entities);
}

template <class F>
auto App::update(F&& f) {
  UpdateScope scope(*this);
  return f(*this);
}

template <class F>
auto App::spawn(F f, std::source_location site) {
  if (quitting_) {
    // This only reports; the task is still handed to the executor.
    base::log(base::LogLevel::Error, "vantor::app", "Can't spawn on main thread after on_app_quit");
  }
  return platform->foreground_executor().spawn(
      [f = std::move(f), context = to_async_context()]() mutable { return f(context); }, site);
}

template <class F>
auto App::update_window(WindowId id, F&& f)
    -> base::Result<std::invoke_result_t<F, Window&, App&>> {
  // As for entities, the window is given back before the scope delivers, so callbacks can reach
  // it.
  UpdateScope scope(*this);
  WindowLoan window(*this, id);
  if (!window) return std::unexpected(detail::window_not_found());
  return detail::succeed<std::invoke_result_t<F, Window&, App&>>(
      [&] { return f(window->as_window(), *this); });
}

template <class V, class F>
auto App::update_root(WindowId id, F&& f)
    -> base::Result<std::invoke_result_t<F, V&, Window&, EntityContext<V>&>> {
  UpdateScope scope(*this);
  WindowLoan window(*this, id);
  if (!window) return std::unexpected(detail::window_not_found());
  // The type is checked at each call, since a window's root can be replaced after its handle was
  // made.
  std::optional<Entity<V>> root = window->root->downcast<V>();
  if (!root) return std::unexpected(detail::root_has_changed());
  return detail::succeed<std::invoke_result_t<F, V&, Window&, EntityContext<V>&>>([&] {
    return root->update(*this, [&](V& view, EntityContext<V>& context) {
      return f(view, window->as_window(), context);
    });
  });
}

template <class F>
void App::broadcast_to_windows(F&& f, Window* current) {
  for (WindowId id : windows_.ids()) {
    // A window that is being updated still has its id here but an empty pointer. Its updater
    // passes it as `current`, so it is reached too.
    std::unique_ptr<WindowBase>* window = windows_.find(id);
    if (window && *window) f((*window)->as_window());
  }
  if (current) f(*current);
}

template <ActionType A, class F>
void App::on_action(F listener) {
  add_action_listener(type_id<A>, [listener = std::move(listener)](const UiAction& action,
                                                                   DispatchPhase phase, App& app) {
    // Listeners are called in both phases; this kind hears only the second.
    if (phase == DispatchPhase::Bubble) listener(action.as<A>(), app);
  });
}

// ---- AsyncContext ----

template <class F>
auto AsyncContext::update(F&& f) const -> base::Result<std::invoke_result_t<F, App&>> {
  // The context holds the application weakly, so a waiting task doesn't keep it alive. The strong
  // pointer does so for this call.
  std::shared_ptr<App> app = app_.lock();
  if (!app) return std::unexpected(detail::app_was_released());
  AppBorrow borrow(*app);
  return detail::succeed<std::invoke_result_t<F, App&>>(
      [&] { return app->update(std::forward<F>(f)); });
}

template <class F>
auto AsyncContext::update_window(WindowId window, F&& f) const
    -> base::Result<std::invoke_result_t<F, Window&, App&>> {
  std::shared_ptr<App> app = app_.lock();
  if (!app) return std::unexpected(detail::app_was_released());
  // A busy application is an error to the caller here, whereas `update` borrows without asking and
  // a conflict ends the process.
  if (!AppBorrow::possible(*app)) return std::unexpected(detail::app_in_use());
  AppBorrow borrow(*app);
  return app->update_window(window, std::forward<F>(f));
}

namespace detail {

/// Makes one result of two, whichever of them failed.
template <class Answer>
Answer flatten(base::Result<Answer>&& answer) {
  // The outer error means that the application or window wasn't reached, the inner one that the
  // entity was gone.
  if (!answer) return std::unexpected(std::move(answer.error()));
  return *std::move(answer);
}

}  // namespace detail

template <class T>
template <class F>
auto WeakEntity<T>::update(const AsyncContext& cx, F&& f) const {
  return detail::flatten(cx.update([&](App& app) { return update(app, std::forward<F>(f)); }));
}

template <class T>
template <class F>
auto WeakEntity<T>::update(const AsyncContext& cx, WindowId window, F&& f) const {
  // The window is taken first and the entity second, so the function holds both at once.
  auto call = [&](Window& window, App& app) {
    return update(app, [&](T& self, EntityContext<T>& cx) { return f(self, window, cx); });
  };
  return detail::flatten(cx.update_window(window, call));
}

}  // namespace vantor
