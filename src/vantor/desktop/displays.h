// The monitors as the framework knows them.
#pragma once
#include <optional>
#include <vector>

#include "platform/desktop/monitors.h"
#include "vantor/platform/display.h"
#include "vantor/platform/window.h"

namespace vantor {

/// Numbered in the system's order, from 0 on.
std::vector<PlatformDisplay> displays();
/// None for a monitor that is gone.
std::optional<PlatformDisplay> display_of(platform::HMONITOR monitor);
std::optional<PlatformDisplay> primary_display();
bool is_connected(const PlatformDisplay& display);

/// Dark when the system writes in a light colour.
base::Result<WindowAppearance> system_appearance();
void set_dark_mode(platform::HWND window, WindowAppearance appearance);

}  // namespace vantor
