// What elements make of presses, moves and keys, for those who listen to them.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <variant>

#include "vantor/values/input_event.h"
#include "vantor/window/active_drag.h"

namespace vantor {

/// A press and its release on the same element, or the enter or space key while the element
/// has the focus.
struct ClickEvent {
  struct Mouse {
    ButtonPress down;
    ButtonRelease up;
  };
  struct Keyboard {
    Bounds bounds;
    bool is_space = false;
  };
  std::variant<Mouse, Keyboard> kind;

  bool is_keyboard() const { return std::holds_alternative<Keyboard>(kind); }
  /// 2 for a double click, and so on. A key counts as one click.
  size_t click_count() const {
    auto* mouse = std::get_if<Mouse>(&kind);
    return mouse ? mouse->up.click_count : 1;
  }
  Modifiers modifiers() const {
    auto* mouse = std::get_if<Mouse>(&kind);
    return mouse ? mouse->up.modifiers : Modifiers{};
  }
  /// Where the pointer was; for a key the middle of the element.
  Point position() const {
    auto* mouse = std::get_if<Mouse>(&kind);
    return mouse ? mouse->up.position : std::get<Keyboard>(kind).bounds.center();
  }
};

// Between an element and its own listeners.
namespace detail {

struct HoverChange {
  bool hovered = false;
};

/// The element is dragged: its listener fills in what the pointer carries.
struct DragStart {
  /// From the element's corner to the pointer.
  Point offset;
  mutable std::shared_ptr<ActiveDrag> drag;
};

/// Something is let go over the element.
struct DropQuestion {
  const ActiveDrag& drag;
  mutable bool refused = false;
};
struct Drop {
  const ActiveDrag& drag;
  /// A listener has it now.
  mutable bool taken = false;
};

/// The tooltip is to be shown: the element's listener fills it in.
struct TooltipBuild {
  mutable std::optional<AnyView> view;
};

}  // namespace detail

}  // namespace vantor
