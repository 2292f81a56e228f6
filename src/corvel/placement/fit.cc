#include "corvel/placement/fit.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace corvel::placement {

namespace {

// The smallest window that can be worked in, in pixels of a screen with 96 to the inch.
constexpr int least_width = 360;
constexpr int least_height = 220;
/// So far a window may stand out above its monitor.
constexpr int top_tolerance = 8;

int scaled(double length, uint32_t from_dpi, uint32_t to_dpi) {
  constexpr double most = std::numeric_limits<int>::max();
  return static_cast<int>(std::clamp(std::round(length * to_dpi / from_dpi), -most, most));
}

const Display& choose_display(const Snapshot& wanted, std::span<const Display> displays) {
  auto strangeness = [&](const Display& display) {
    if (display.hint && display.hint == wanted.display.hint) return 0;
    return display.work == wanted.display.work ? 1 : 2;
  };
  return *std::ranges::min_element(displays, {}, strangeness);
}

/// One direction of a window: where it begins and how long it is.
struct Extent {
  int start;
  int length;
};

/// `room` is the monitor's work area in that direction, `room_before` what it was.
Extent fit_extent(Extent window, Extent room_before, uint32_t dpi_before, Extent room, uint32_t dpi,
                  int least) {
  int length = scaled(window.length, dpi_before, dpi);
  if (length < std::min(room.length, least)) length = least;
  length = std::min(length, room.length);
  int start = room.start + scaled(window.start - room_before.start, dpi_before, dpi);
  return {std::clamp(start, room.start, room.start + room.length - length), length};
}

bool stands_well(const Snapshot& wanted, const Display& display, int least_w, int least_h) {
  const Rect& rect = wanted.normal;
  const Rect& work = display.work;
  return display.work == wanted.display.work && display.origin == wanted.display.origin &&
         display.dpi == wanted.display.dpi && rect.width >= least_w && rect.height >= least_h &&
         rect.x <= work.x + work.width - least_w && rect.x + rect.width >= work.x + least_w &&
         rect.y >= work.y - scaled(top_tolerance, 96, display.dpi) &&
         rect.y <= work.y + work.height - least_h;
}

}  // namespace

Snapshot centred(const Snapshot& current) {
  const Rect& work = current.display.work;
  Rect rect{.width = std::min(current.normal.width, work.width),
            .height = std::min(current.normal.height, work.height)};
  rect.x = work.x + (work.width - rect.width) / 2;
  rect.y = work.y + (work.height - rect.height) / 2;
  return {.normal = rect, .maximized = current.maximized, .display = current.display};
}

Place fit(const Snapshot& wanted, const Snapshot& current, std::span<const Display> displays) {
  Display display = choose_display(wanted, displays);
  // The window may know better than its monitor how finely it is drawn.
  if (display.hint == current.display.hint && display.work == current.display.work)
    display.dpi = current.display.dpi;

  int least_w = scaled(least_width, 96, display.dpi);
  int least_h = scaled(least_height, 96, display.dpi);
  const Rect& work = display.work;
  if (stands_well(wanted, display, std::min(work.width, least_w), std::min(work.height, least_h)))
    return {wanted.normal, display};

  const Rect& rect = wanted.normal;
  const Display& before = wanted.display;
  Extent x = fit_extent({rect.x, rect.width}, {before.work.x, before.work.width}, before.dpi,
                        {work.x, work.width}, display.dpi, least_w);
  Extent y = fit_extent({rect.y, rect.height}, {before.work.y, before.work.height}, before.dpi,
                        {work.y, work.height}, display.dpi, least_h);
  return {{x.start, y.start, x.length, y.length}, display};
}

}  // namespace corvel::placement
