// The small line drawings of the status bar, each in a box of 12 by 12 logical pixels.
#pragma once
#include "headless/records/appearance.h"
#include "vantor/window/window.h"

namespace corvel {

enum class StatusIcon : uint8_t {
  /// Between two parts of a path; only 7 wide.
  Chevron,
  Zoom,
  Grid,
  ThemeSystem,
  ThemeBlack,
  ThemeWhite,
  Agent,
  Folder,
  ThisMachine,
  OtherMachine,
  Scrollback,
  Bell,
  /// The bell with a dot: somebody has called since.
  FreshBell,
  Pause,
};

void paint_status_icon(StatusIcon icon, const vantor::Hsla& color, vantor::Point origin,
                       vantor::Window& window);

}  // namespace corvel
