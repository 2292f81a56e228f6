// The monitors, as the system reported them when asked.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "vantor/values/geometry.h"

namespace vantor {

struct PlatformDisplay {
  /// The place in the system's list.
  uint32_t display_id = 0;
  /// Logical pixels.
  Bounds bounds;
  DeviceBounds physical_bounds;
  float scale_factor = 1;
  /// The same for the same monitor in every run.
  std::array<uint8_t, 16> uuid{};
  /// The system's own handle.
  uintptr_t handle = 0;

  /// For a window that has no better place: the middle, with room around it.
  Bounds default_bounds() const;
  friend bool operator==(const PlatformDisplay&, const PlatformDisplay&) = default;
};

std::string debug_text(const PlatformDisplay& display);

/// Where a window of `size` is centred: on the display with that id, or else on the
/// first one, which is the primary. Smaller where the display is; at the origin where there is
/// none.
Bounds centered_window_bounds(std::optional<uint32_t> display_id, Size size,
                              std::span<const PlatformDisplay> displays,
                              const std::optional<PlatformDisplay>& primary);

}  // namespace vantor
