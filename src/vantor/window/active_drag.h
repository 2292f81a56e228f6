// What the pointer carries from one element to another, at most one thing in the
// whole application (`App::active_drag`).
#pragma once
#include <memory>
#include <optional>
#include <utility>

#include "vantor/app/view.h"
#include "vantor/values/cursor_style.h"

namespace vantor {

struct ActiveDrag {
  TypeId type = nullptr;
  std::shared_ptr<const void> value;
  /// Drawn under the pointer.
  AnyView view;
  /// From the view's corner to the pointer.
  Point cursor_offset;
  std::optional<CursorStyle> cursor_style;

  /// Null when something else is dragged.
  template <class T>
  const T* value_as() const {
    return type == type_id<T> ? static_cast<const T*>(value.get()) : nullptr;
  }
};

}  // namespace vantor
