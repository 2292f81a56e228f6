// Wheels and touchpads that tell their position instead of notches.
#pragma once
#include "platform/desktop/x11.h"

namespace platform {

/// In 120ths of a notch: up and right are positive.
struct ScrollSteps {
  int vertical = 0;
  int horizontal = 0;
};

/// How far the event scrolled.
ScrollSteps scroll_steps(const XIDeviceEvent& event);
/// The pointer was elsewhere, and the wheel may have turned there: asks the server where it is.
void read_scroll_positions();

}  // namespace platform
