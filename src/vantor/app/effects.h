// What waits in the application's queue until the outermost update ends. Only
// app.cc and flush.cc include this.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <variant>

#include "vantor/app/app.h"

namespace vantor {

struct App::Effect {
  struct EntityNotify {
    EntityId entity;
  };
  struct EntityEvent {
    EntityId entity;
    TypeId type;
    std::shared_ptr<const void> event;
  };
  struct WindowRefresh {};
  struct GlobalChanged {
    TypeId type;
  };
  struct Deferred {
    std::move_only_function<void(App&)> callback;
  };
  struct NewEntity {
    AnyEntity entity;
    /// The window in whose update it was made, if any.
    std::optional<WindowId> window;
  };

  std::variant<EntityNotify, EntityEvent, WindowRefresh, GlobalChanged, Deferred, NewEntity> kind;
};

}  // namespace vantor
