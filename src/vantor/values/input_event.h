// What a window is told about keys, the pointer and dragged files. Positions are
// logical pixels from the window's top left corner.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/instant.h"
#include "vantor/values/geometry.h"
#include "vantor/values/keystroke.h"

namespace vantor {

/// Files that come from outside the program: dragged in, or copied elsewhere.
struct ExternalPaths {
  std::vector<std::string> paths;
  friend bool operator==(const ExternalPaths&, const ExternalPaths&) = default;
};

/// Files dragged over the window by another program.
struct FileDragging {
  enum class Phase : uint8_t { Enter, Over, Drop, Leave };
  Phase phase = Phase::Enter;
  Point position;       // none for Leave
  ExternalPaths files;  // for Enter only
};

struct KeyPress {
  Keystroke keystroke;
  /// The key repeats because it is held down.
  bool is_held = false;
  /// On the dispatcher's clock. It may be long ago: keys wait while the program is busy or stopped.
  base::Instant pressed_at{};
};

struct KeyRelease {
  Keystroke keystroke;
};

struct ModifierChange {
  Modifiers modifiers;
  bool caps_lock = false;
};

enum class MouseButton : uint8_t { Left, Right, Middle, NavigateBack, NavigateForward };

struct ButtonPress {
  MouseButton button = MouseButton::Left;
  Point position;
  Modifiers modifiers;
  /// 2 for the second press of a double click, and so on.
  size_t click_count = 1;
  /// The press also brought the window to the front.
  bool first_mouse = false;
};

struct ButtonRelease {
  MouseButton button = MouseButton::Left;
  Point position;
  Modifiers modifiers;
  size_t click_count = 1;
};

struct PointerMove {
  Point position;
  std::optional<MouseButton> pressed_button;
  Modifiers modifiers;
};

struct PointerLeave {
  Point position;
  std::optional<MouseButton> pressed_button;
  Modifiers modifiers;
};

enum class TouchPhase : uint8_t { Started, Moved, Ended };

struct ScrollDelta {
  enum class Unit : uint8_t { Pixels, Lines };
  Unit unit = Unit::Pixels;
  Point amount;

  Point in_pixels(float line_height) const {
    return unit == Unit::Pixels ? amount : amount * line_height;
  }
};

struct WheelScroll {
  Point position;
  ScrollDelta delta;
  Modifiers modifiers;
  TouchPhase phase = TouchPhase::Moved;
};

/// How hard a pressure-sensitive pointer is pressed.
struct PointerDetail {
  Point position;
  float pressure = 0;
  uint8_t stage = 0;
  Modifiers modifiers;
};

using InputEvent =
    std::variant<FileDragging, KeyPress, KeyRelease, ModifierChange, ButtonPress, ButtonRelease,
                 PointerMove, PointerLeave, WheelScroll, PointerDetail>;

/// What became of an event.
struct DispatchOutcome {
  /// Nobody took it: the system may do what it does by default.
  bool propagate = true;
  bool default_prevented = false;
};

}  // namespace vantor
