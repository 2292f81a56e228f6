// Puts the main window back where it was when the client last ran.
#pragma once
#include <optional>

#include "corvel/settings/window_geometry.h"
#include "platform/desktop/types.h"

namespace corvel::placement {

/// Without `saved` the window goes to the middle of its monitor. Trouble is told on the console.
void restore(platform::HWND window, const std::optional<Snapshot>& saved, bool may_maximize);

}  // namespace corvel::placement
