// What an update of an entity is given beside the value: the application, and
// ways to tell and to listen that know which entity speaks. Passed by reference,
// never kept: listeners and tasks hold `weak()`.
#pragma once
#include <functional>
#include <utility>

#include "vantor/app/app.h"

namespace vantor {

template <class T>
class EntityContext {
 public:
  EntityContext(App& app, const Entity<T>& entity) : app_(app), entity_(entity) {}
  EntityContext(const EntityContext&) = delete;
  EntityContext& operator=(const EntityContext&) = delete;

  App& app() const { return app_; }
  operator App&() const { return app_; }
  const Entity<T>& entity() const { return entity_; }
  WeakEntity<T> weak() const { return entity_.downgrade(); }
  EntityId entity_id() const { return entity_.entity_id(); }

  /// This entity changed.
  void notify() { app_.notify(entity_id()); }
  template <class E>
  void emit(E event) {
    app_.emit(entity_, std::move(event));
  }

  // These call `f(self, ..., context)` for as long as this entity lives.

  /// f(self, other, context): `other` has changed.
  template <class O, class F>
  Subscription observe(const Entity<O>& other, F f) {
    return app_.observe_entity(
        other, [weak = weak(), other = other.downgrade(), f = std::move(f)](App& app) mutable {
          auto source = other.upgrade();
          return source && call(weak, app, [&](T& self, auto& cx) { f(self, *source, cx); });
        });
  }
  /// f(self, event, context): `other` sent an `E`.
  template <class E, class F>
  Subscription subscribe(const AnyEntity& other, F f) {
    return app_.subscribe_event<E>(
        other, [weak = weak(), f = std::move(f)](const E& event, App& app) mutable {
          return call(weak, app, [&](T& self, auto& cx) { f(self, event, cx); });
        });
  }
  /// f(self, context): the global `G` has changed.
  template <class G, class F>
  Subscription observe_global(F f) {
    return app_.observe_global<G>([weak = weak(), f = std::move(f)](App& app) mutable {
      return call(weak, app, [&](T& self, auto& cx) { f(self, cx); });
    });
  }
  /// f(self, app), when this entity is released.
  template <class F>
  Subscription on_release(F f) {
    return app_.on_release(entity_, std::move(f));
  }

  /// For elements: a function of an event, the window and the application that
  /// calls f(self, event, window, context).
  template <class F>
  auto listener(F f) {
    return [weak = weak(), f = std::move(f)](const auto& event, Window& window, App& app) {
      (void)call(weak, app, [&](T& self, auto& cx) { f(self, event, window, cx); });
    };
  }

  /// For a window's observers: a function that calls f(self, window, context) and tells whether
  /// the entity was alive, so that the window forgets it afterwards.
  template <class F>
  auto observer(F f) {
    return [weak = weak(), f = std::move(f)](Window& window, App& app) {
      return call(weak, app, [&](T& self, auto& cx) { f(self, window, cx); });
    };
  }

  /// Runs the coroutine f(WeakEntity, AsyncContext) on the main thread.
  template <class F>
  auto spawn(F f, std::source_location site = std::source_location::current()) {
    return app_.spawn([weak = weak(), f = std::move(f)](
                          AsyncContext cx) mutable { return f(weak, std::move(cx)); },
                      site);
  }

 private:
  /// Whether the entity was alive.
  template <class F>
  static bool call(const WeakEntity<T>& weak, App& app, F&& f) {
    return weak.update(app, std::forward<F>(f)).has_value();
  }

  App& app_;
  const Entity<T> entity_;
};

}  // namespace vantor
