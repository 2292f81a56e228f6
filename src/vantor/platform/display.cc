/*
 * Places windows in the middle of a display, shrunk to fit it, and writes a display out as text
 * for debugging.
 */
#include "vantor/platform/display.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "vantor/values/debug_text.h"

namespace vantor {
namespace {

Bounds centered_on(const Bounds& area, Size size) {
  // Shrinks first, so that the centring uses the final size. 1536 x 864 on a 1920 x 1080 area at
  // 0, 0 starts at 192, 108; on 1280 x 720 it takes the whole area.
  size = {std::min(size.width, area.size.width), std::min(size.height, area.size.height)};
  Point middle = area.center();
  return {{middle.x - size.width / 2, middle.y - size.height / 2}, size};
}

}  // namespace

Bounds PlatformDisplay::default_bounds() const {
  return centered_on(bounds, {1536, 864});
}

std::string debug_text(const PlatformDisplay& display) {
  const DeviceBounds& physical = display.physical_bounds;
  return DebugText("PlatformDisplay")
      .field("handle", fmt::format("{:#x}", display.handle))
      .field("display_id", std::to_string(display.display_id))
      .field("scale_factor", debug_text(display.scale_factor))
      .field("bounds", debug_text(display.bounds))
      .field("physical_bounds", fmt::format("{}, {}, {} x {}", physical.origin.x, physical.origin.y,
                                            physical.size.width, physical.size.height))
      .field("uuid", fmt::format("{:02x}", fmt::join(display.uuid, "")))
      .finish();
}

Bounds centered_window_bounds(std::optional<uint32_t> display_id, Size size,
                              std::span<const PlatformDisplay> displays,
                              const std::optional<PlatformDisplay>& primary) {
  // No id and an id that isn't in the list both give end(), and so fall to the primary display.
  // Without one, the size is kept as asked.
  auto wanted = display_id ? std::ranges::find(displays, *display_id, &PlatformDisplay::display_id)
                           : displays.end();
  if (wanted != displays.end()) return centered_on(wanted->bounds, size);
  return primary ? centered_on(primary->bounds, size) : Bounds{{}, size};
}

}  // namespace vantor
