// Windows and monitors as the system reports them, in the form in which the placement of the
// main window is kept.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "corvel/settings/window_geometry.h"
#include "platform/desktop/types.h"

namespace corvel::placement {

/// Names the monitor from one run to the next.
uint64_t display_hash(std::span<const char16_t, 32> device_name);

/// The primary one first. Without those that no window can be on.
std::vector<Display> enumerate_displays();

/// None where nothing can be said. A minimised window is where it was before: `previous`.
std::optional<Snapshot> capture(platform::HWND window, const std::optional<Snapshot>& previous);

}  // namespace corvel::placement
