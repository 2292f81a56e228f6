/*
 * Turns the absolute positions that scrolling devices report into steps of a 120th of a notch.
 * devices remembers the last position of each scroll axis, filled by read_scroll_positions() from
 * the server; scroll_steps() takes the difference to the position in an event and stores the new
 * one. It fetches the positions itself when an event comes from a device that it doesn't know.
 */
#include "platform/desktop/scroll_axes.h"

#include <cmath>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "platform/desktop/pointer.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

struct Axis {
  int number;
  bool is_vertical;
  double notch;
  double position;
  double rest = 0;  // less than a 120th of a notch

  // With a notch of 100, a move by 1 is 1.2 steps: it returns 1 and keeps 0.2. The next such move
  // makes 1.4 and keeps 0.4, so slow scrolling loses nothing.
  int steps_to(double now) {
    double before = std::exchange(position, now);
    rest += (now - before) / notch * WHEEL_DELTA;
    double whole = std::trunc(rest);
    rest -= whole;
    return static_cast<int>(whole);
  }
};

std::map<int, std::vector<Axis>> devices;
/// The request that the server answered with the positions: they include earlier events.
unsigned long request = 0;

std::vector<Axis> axes_of(const XIDeviceInfo& device) {
  std::span classes(device.classes, static_cast<size_t>(device.num_classes));
  // A scroll class has no position of its own; the valuator with the same number holds it.
  auto position_of = [&](int number) {
    for (const XIAnyClassInfo* any : classes) {
      auto* valuator = reinterpret_cast<const XIValuatorClassInfo*>(any);
      if (any->type == XIValuatorClass && valuator->number == number) return valuator->value;
    }
    return 0.0;
  };
  std::vector<Axis> axes;
  for (const XIAnyClassInfo* any : classes) {
    auto* scroll = reinterpret_cast<const XIScrollClassInfo*>(any);
    // steps_to() divides by the increment.
    if (any->type != XIScrollClass || scroll->increment == 0) continue;
    axes.push_back({scroll->number, scroll->scroll_type == XIScrollTypeVertical, scroll->increment,
                    position_of(scroll->number)});
  }
  return axes;
}

}  // namespace

ScrollSteps scroll_steps(const XIDeviceEvent& event) {
  ScrollSteps steps;
  const double* value = event.valuators.values;
  for (int number = 0; number < event.valuators.mask_len * 8; ++number) {
    if (!XIMaskIsSet(event.valuators.mask, number)) continue;
    // Values are packed: only numbers set in the mask have one. With bits 0 and 3 set, axis 3 has
    // the second value, so this must advance before any number is skipped.
    double position = *value++;
    if (number < 2) continue;                                        // the pointer's own
    if (!devices.contains(event.sourceid)) read_scroll_positions();  // it is new
    // The stored positions already include this event; counting it would scroll twice or back.
    if (event.serial < request) return {};
    for (Axis& axis : devices[event.sourceid]) {
      if (axis.number != number) continue;
      if (axis.is_vertical) {
        // Positions grow downwards, while up is positive in the result.
        steps.vertical -= axis.steps_to(position);
      } else {
        steps.horizontal += axis.steps_to(position);
      }
    }
  }
  return steps;
}

void read_scroll_positions() {
  devices.clear();
  int count = 0;
  XIDeviceInfo* all = XIQueryDevice(x11()->display, XIAllDevices, &count);
  // The query has just waited for its reply, so this is its own number.
  request = LastKnownRequestProcessed(x11()->display);
  for (int i = 0; all && i < count; ++i) devices[all[i].deviceid] = axes_of(all[i]);
  if (all) XIFreeDeviceInfo(all);
}

}  // namespace platform
