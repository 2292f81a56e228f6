// The tooltip of an element. It comes when the pointer has rested on the element for a
// while, and goes when the pointer leaves, or at a press or a turn of the wheel. The
// pointer may move onto one that is hoverable.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <variant>

#include "vantor/window/window.h"

namespace vantor {

struct InteractiveElementState;

struct Tooltip {
  AnyView view;
  /// Where the pointer was when it came.
  Point mouse_position;
};

/// What an element remembers of its tooltip.
struct ActiveTooltip {
  struct WaitingForShow {
    TaskHandle<void> task;
  };
  struct Visible {
    Tooltip tooltip;
    bool hoverable = false;
  };
  struct WaitingForHide {
    Tooltip tooltip;
    TaskHandle<void> task;
  };
  std::variant<std::monostate, WaitingForShow, Visible, WaitingForHide> phase;
  /// The window's name for it in the last frame; 0 while it isn't shown.
  uint64_t id = 0;
  /// The element's hitbox.
  Hitbox hitbox;
};

/// In prepaint: has the window draw the tooltip, if there is one now.
void set_tooltip_on_window(const std::shared_ptr<InteractiveElementState>& state,
                           const Hitbox& hitbox, Window& window);
/// In paint: watches the pointer.
void register_tooltip_mouse_handlers(const std::shared_ptr<InteractiveElementState>& state,
                                     bool hoverable, Window& window);

}  // namespace vantor
