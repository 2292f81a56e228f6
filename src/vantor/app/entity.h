// Entities: the models and views of the application. Each is a value that the
// application keeps; code holds handles and asks for the value when it needs it.
//
//   Entity<Counter> counter = app.create_entity<Counter>();
//   counter.update(app, [](Counter& self, EntityContext<Counter>& cx) {
//     ++self.count;
//     cx.notify();
//   });
//   int count = counter.read(app)->count;
//
// A value lives until the flush after its last `Entity` is gone. Listeners and
// tasks hold a `WeakEntity`, so that they keep nothing alive. Any thread may copy
// and drop handles; values belong to the main thread.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/result.h"
#include "vantor/app/subscriptions.h"
#include "vantor/values/ids.h"
#include "vantor/values/slot_map.h"
#include "vantor/values/type_id.h"

namespace vantor {

class App;
class AsyncContext;
template <class T>
class Entity;
template <class T>
class WeakEntity;
template <class T>
class EntityContext;
struct WindowInvalidator;

namespace detail {

/// The ids of what nobody refers to any more, until the next flush takes them.
template <class Id>
class DroppedIds {
 public:
  void push(Id id) {
    std::lock_guard lock(lock_);
    ids_.push_back(id);
    any_.store(true, std::memory_order_release);
  }
  /// Swaps the list into `taken`, which must be empty. False when there are none.
  bool take(std::vector<Id>& taken) {
    if (!any_.load(std::memory_order_acquire)) return false;
    std::lock_guard lock(lock_);
    taken.swap(ids_);
    any_.store(false, std::memory_order_release);
    return true;
  }

 private:
  std::atomic<bool> any_ = false;
  std::mutex lock_;
  std::vector<Id> ids_;
};

/// One entity as the application keeps it.
struct EntitySlot {
  std::unique_ptr<void, void (*)(void*)> value{nullptr, [](void*) {}};
  bool updating = false;
  int readers = 0;
  bool notification_queued = false;
  uint64_t access_epoch = 0;
  /// The windows that drew it in their last frame.
  std::vector<std::pair<WindowId, std::shared_ptr<WindowInvalidator>>> windows;

  SubscriberSet<App&> observers;
  std::vector<std::pair<TypeId, SubscriberSet<const void*, App&>>> event_subscribers;
  SubscriberSet<void*, App&> release_listeners;
};

/// What the handles of an entity share. The last one to go leaves the id to the next flush.
struct EntityToken {
  EntityToken(EntityId id, TypeId type, EntitySlot* slot,
              std::shared_ptr<DroppedIds<EntityId>> dropped)
      : id(id), type(type), slot(slot), dropped(std::move(dropped)) {}
  ~EntityToken() { dropped->push(id); }
  EntityToken(const EntityToken&) = delete;
  EntityToken& operator=(const EntityToken&) = delete;

  const EntityId id;
  const TypeId type;
  EntitySlot* const slot;  // lives at least as long as the token and the application
  const std::shared_ptr<DroppedIds<EntityId>> dropped;
};

}  // namespace detail

/// A counted handle to an entity of any type.
class AnyEntity {
 public:
  explicit AnyEntity(std::shared_ptr<detail::EntityToken> token) : token_(std::move(token)) {}

  EntityId entity_id() const { return token_->id; }
  TypeId entity_type() const { return token_->type; }
  /// None where the entity has another type.
  template <class T>
  std::optional<Entity<T>> downcast() const;

  friend bool operator==(const AnyEntity& a, const AnyEntity& b) { return a.token_ == b.token_; }

 protected:
  friend class App;
  friend class AnyWeakEntity;
  std::shared_ptr<detail::EntityToken> token_;
};

std::string debug_text(const AnyEntity& entity);

class AnyWeakEntity {
 public:
  AnyWeakEntity() = default;
  AnyWeakEntity(const AnyEntity& entity) : token_(entity.token_) {}

  /// None once the last strong handle is gone, even before the value is.
  std::optional<AnyEntity> upgrade() const {
    auto token = token_.lock();
    return token ? std::optional(AnyEntity(std::move(token))) : std::nullopt;
  }

 protected:
  std::weak_ptr<detail::EntityToken> token_;
};

/// An entity's value while it is read. Nobody can update it meanwhile.
template <class T>
class EntityRef {
 public:
  explicit EntityRef(const Entity<T>& entity);
  EntityRef(const EntityRef&) = delete;
  EntityRef& operator=(const EntityRef&) = delete;
  ~EntityRef() { --slot_.readers; }

  const T& operator*() const { return *static_cast<const T*>(slot_.value.get()); }
  const T* operator->() const { return &**this; }

 private:
  std::shared_ptr<detail::EntityToken> token_;
  detail::EntitySlot& slot_;
};

template <class T>
class Entity : public AnyEntity {
 public:
  /// Calls `f(value)` or `f(value, context)` and gives back its result. What it
  /// queued is delivered once the outermost update has ended.
  template <class F>
  auto update(App& app, F&& f) const;
  EntityRef<T> read(App& app) const;
  WeakEntity<T> downgrade() const { return WeakEntity<T>(*this); }

 private:
  friend class App;
  friend class AnyEntity;
  friend class WeakEntity<T>;
  friend class EntityRef<T>;
  explicit Entity(std::shared_ptr<detail::EntityToken> token) : AnyEntity(std::move(token)) {}
};

template <class T>
class WeakEntity : public AnyWeakEntity {
 public:
  WeakEntity() = default;
  WeakEntity(const Entity<T>& entity) : AnyWeakEntity(entity) {}

  std::optional<Entity<T>> upgrade() const {
    auto token = this->token_.lock();
    return token ? std::optional(Entity<T>(std::move(token))) : std::nullopt;
  }
  /// Like `Entity::update`, or the error "entity released".
  template <class F>
  auto update(App& app, F&& f) const;
  /// The way back from a task. The application may be gone, too.
  template <class F>
  auto update(const AsyncContext& cx, F&& f) const;
  /// Calls `f(value, window, context)`. The window may be gone, too.
  template <class F>
  auto update(const AsyncContext& cx, WindowId window, F&& f) const;
};

namespace detail {
[[noreturn]] void entity_in_use(const char* operation, TypeId type);
}

template <class T>
std::optional<Entity<T>> AnyEntity::downcast() const {
  if (entity_type() != type_id<T>) return std::nullopt;
  return Entity<T>(token_);
}

}  // namespace vantor
