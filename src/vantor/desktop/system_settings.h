// Small questions about the system's settings that windows and their title bars ask.
#pragma once
#include <cstdint>
#include <optional>

#include "base/result.h"
#include "platform/desktop/types.h"
#include "vantor/platform/caption_state.h"
#include "vantor/platform/dispatcher.h"
#include "vantor/platform/display.h"

namespace vantor {

/// High contrast counts as on where the system doesn't answer: text stays readable then.
HighContrast high_contrast_colors();

/// How far the pointer moves before a press is a drag, in logical pixels.
Size drag_threshold_for_window(platform::HWND window);
bool caption_frame_border_visible(platform::HWND window);

/// How far one notch of the wheel goes.
struct WheelSettings {
  uint32_t lines = 3;
  uint32_t characters = 3;
  /// What can't be read stays as it is.
  void update();
};

struct DoubleClick {
  Duration time{};
  int32_t width = 0;  // device pixels
  int32_t height = 0;
  static DoubleClick current();
};

enum class TaskbarPosition : uint8_t { Left, Right, Top, Bottom };

/// The edge of the display on which a taskbar hides itself until the pointer comes there.
base::Result<std::optional<TaskbarPosition>> auto_hide_taskbar_position(
    const PlatformDisplay& display);
/// Where the taskbar lies on the display: none when it isn't there or fills it.
std::optional<TaskbarPosition> taskbar_edge(const DeviceBounds& taskbar,
                                            const DeviceBounds& display);

}  // namespace vantor
