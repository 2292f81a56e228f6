// Where a window goes that was left somewhere, on the monitors that there are today.
#pragma once
#include <span>

#include "corvel/settings/window_geometry.h"

namespace corvel::placement {

/// For a window that was never left anywhere: the middle of its monitor.
Snapshot centred(const Snapshot& current);

struct Place {
  Rect rect;
  /// The monitor that it is on, with the resolution that the place is worked out for.
  Display display;
};

/// `wanted` is how the window was left, `current` how it is now. On the monitor that it was on,
/// or else on the first of `displays`, of which there is at least one. What stood well there
/// stays as it was; else it is scaled and moved until it can be reached.
Place fit(const Snapshot& wanted, const Snapshot& current, std::span<const Display> displays);

}  // namespace corvel::placement
