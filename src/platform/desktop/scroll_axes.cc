#include "platform/desktop/scroll_axes.h"

#include <cmath>
#include <map>
#include <optional>
#include <vector>

#include "platform/desktop/pointer.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

struct Axis {
  int number;
  bool is_vertical;
  double notch;
  std::optional<double> position;
  double rest = 0;  // less than a 120th of a notch

  int steps_to(double now) {
    double before = position.value_or(now);
    position = now;
    rest += (now - before) / notch * WHEEL_DELTA;
    double whole = std::trunc(rest);
    rest -= whole;
    return static_cast<int>(whole);
  }
};

std::map<int, std::vector<Axis>> devices;

std::vector<Axis>& axes_of(int device) {
  auto [place, is_new] = devices.try_emplace(device);
  if (!is_new) return place->second;
  int count = 0;
  XIDeviceInfo* info = XIQueryDevice(x11()->display, device, &count);
  for (int i = 0; info && i < info->num_classes; ++i) {
    if (info->classes[i]->type != XIScrollClass) continue;
    auto* scroll = reinterpret_cast<const XIScrollClassInfo*>(info->classes[i]);
    if (scroll->increment == 0) continue;
    place->second.push_back(
        {scroll->number, scroll->scroll_type == XIScrollTypeVertical, scroll->increment, {}});
  }
  if (info) XIFreeDeviceInfo(info);
  return place->second;
}

}  // namespace

ScrollSteps scroll_steps(const XIDeviceEvent& event) {
  ScrollSteps steps;
  const double* value = event.valuators.values;
  for (int number = 0; number < event.valuators.mask_len * 8; ++number) {
    if (!XIMaskIsSet(event.valuators.mask, number)) continue;
    double position = *value++;
    if (number < 2) continue;  // the pointer's own
    for (Axis& axis : axes_of(event.sourceid)) {
      if (axis.number != number) continue;
      if (axis.is_vertical) {
        steps.vertical -= axis.steps_to(position);
      } else {
        steps.horizontal += axis.steps_to(position);
      }
    }
  }
  return steps;
}

void forget_scroll_positions() {
  // Devices may have come and gone as well.
  devices.clear();
}

}  // namespace platform
