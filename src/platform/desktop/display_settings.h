// What the desktop's settings manager has published on the X server: the scale,
// the theme, double clicks and drags. Read when first needed, and again after a change.
#pragma once
#include <string>

#include "platform/desktop/types.h"

namespace platform {

struct DisplaySettings {
  UINT dpi = 96;
  std::string theme;
  std::string font;
  UINT double_click_ms = 400;
  /// How far apart the presses of a double click may lie, and where a drag begins.
  int double_click_distance = 5;
  int drag_threshold = 4;
};

const DisplaySettings& display_settings();

/// The X server told of a change: the windows hear what it means for them.
void display_settings_changed();
/// To all windows, as WM_SETTINGCHANGE.
void tell_setting_changed(WPARAM what, const char* section = nullptr);
/// Events of the window that holds the settings.
void watch_display_settings();
unsigned long settings_owner();

/// The settings in the form in which they are published ("XSETTINGS"). Returns the factor by which
/// windows are to be larger than the dpi tells, as Xfce has it.
UINT read_published_settings(std::string_view bytes, DisplaySettings& settings);

}  // namespace platform
