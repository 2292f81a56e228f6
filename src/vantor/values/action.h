// User commands: what key bindings and menus trigger. A command is a plain
// struct that says its name; it may carry data.
//
//   struct ZoomIn {
//     static constexpr std::string_view action_name = "corvel_appearance::ZoomIn";
//   };
//   UiAction action = ZoomIn{};
#pragma once
#include <concepts>
#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>

#include "vantor/values/type_id.h"

namespace vantor {

template <class A>
concept ActionType = requires {
  { A::action_name } -> std::convertible_to<std::string_view>;
} && (std::is_empty_v<A> || std::equality_comparable<A>);

/// Any command, as a value. Copies share the data, which never changes.
class UiAction {
 public:
  template <ActionType A>
  UiAction(A action) : kind_(&kind_of<A>) {
    if constexpr (!std::is_empty_v<A>) data_ = std::make_shared<const A>(std::move(action));
  }

  std::string_view name() const { return kind_->name; }
  TypeId type() const { return kind_->type; }

  template <ActionType A>
  bool is() const {
    return type() == type_id<A>;
  }
  /// The command itself; it must be an `A`.
  template <ActionType A>
  const A& as() const {
    if constexpr (std::is_empty_v<A>) {
      static constexpr A empty{};
      return empty;
    } else {
      return *static_cast<const A*>(data_.get());
    }
  }

  friend bool operator==(const UiAction& a, const UiAction& b) {
    return a.type() == b.type() && (a.data_ == b.data_ || a.kind_->equal(a, b));
  }

 private:
  struct Kind {
    TypeId type;
    std::string_view name;
    bool (*equal)(const UiAction&, const UiAction&);
  };

  template <class A>
  static bool equal(const UiAction& a, const UiAction& b) {
    if constexpr (std::is_empty_v<A>) {
      return true;
    } else {
      return a.as<A>() == b.as<A>();
    }
  }

  template <class A>
  static constexpr Kind kind_of{type_id<A>, A::action_name, &equal<A>};

  const Kind* kind_;
  std::shared_ptr<const void> data_;  // none for a command without data
};

}  // namespace vantor
