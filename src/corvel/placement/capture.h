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

/// The monitors that a window can be on, the primary one first.
std::vector<Display> enumerate_displays();

/// How the window stands; none where that can't be told. A minimised window is where it was before:
/// `previous`.
std::optional<Snapshot> capture(platform::HWND window, const std::optional<Snapshot>& previous);

}  // namespace corvel::placement
