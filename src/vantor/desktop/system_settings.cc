/*
 * Turns the system's answers on colours, pointer, wheel and taskbar into the program's own types.
 * Each call asks the system anew and nothing is kept here, so whoever stores a result must renew
 * it when a setting changes. Where the system doesn't answer, a fallback usually stands in; the
 * taskbar's position can come back as an error.
 */
#include "vantor/desktop/system_settings.h"

#include <algorithm>

#include "base/log.h"
#include "platform/desktop/composition.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/settings.h"
#include "vantor/desktop/log_names.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

namespace {

/// From 0x00BBGGRR.
uint32_t rgb_of(int system_color) {
  // Red and blue change places: 0x00112233 becomes 0x00332211.
  DWORD color = GetSysColor(system_color);
  return (color & 0xFF) << 16 | (color & 0xFF00) | color >> 16;
}

}  // namespace

HighContrast high_contrast_colors() {
  HIGHCONTRASTW setting;
  bool known = log_failure(SystemParametersInfoW(SPI_GETHIGHCONTRAST, sizeof setting, &setting, 0),
                           "high contrast");
  // With high contrast off the colours are left out, so that a changed system colour doesn't look
  // like a new state when two results are compared.
  if (known && !(setting.dwFlags & HCF_HIGHCONTRASTON)) return {};
  return {.on = true,
          .window = rgb_of(COLOR_WINDOW),
          .window_text = rgb_of(COLOR_WINDOWTEXT),
          .highlight = rgb_of(COLOR_HIGHLIGHT),
          .highlight_text = rgb_of(COLOR_HIGHLIGHTTEXT)};
}

Size drag_threshold_for_window(HWND window) {
  // A dpi of 0 is raised to 96, which keeps the division below valid. At 144 dpi a metric of 6
  // device pixels gives 6 * 96 / 144 = 4 logical ones.
  UINT dpi = std::max(GetDpiForWindow(window), 96u);
  auto logical = [&](int metric) {
    return static_cast<float>(std::max(GetSystemMetricsForDpi(metric, dpi), 1)) * 96 /
           static_cast<float>(dpi);
  };
  return {logical(SM_CXDRAG), logical(SM_CYDRAG)};
}

bool caption_frame_border_visible(HWND window) {
  DWORD thickness = 0;
  HRESULT result = DwmGetWindowAttribute(window, DWMWA_VISIBLE_FRAME_BORDER_THICKNESS, &thickness,
                                         sizeof thickness);
  return result == S_OK && thickness != 0;
}

void WheelSettings::update() {
  auto read = [](UINT what, uint32_t& value) {
    // The system writes into a copy, which is taken over only on success.
    UINT now = value;
    if (log_failure(SystemParametersInfoW(what, 0, &now, 0), "wheel settings")) value = now;
  };
  read(SPI_GETWHEELSCROLLLINES, lines);
  read(SPI_GETWHEELSCROLLCHARS, characters);
}

DoubleClick DoubleClick::current() {
  return {std::chrono::milliseconds(GetDoubleClickTime()), GetSystemMetrics(SM_CXDOUBLECLK),
          GetSystemMetrics(SM_CYDOUBLECLK)};
}

std::optional<TaskbarPosition> taskbar_edge(const DeviceBounds& bar, const DeviceBounds& display) {
  bool inside = bar.origin.x >= display.origin.x && bar.origin.y >= display.origin.y &&
                bar.right() <= display.right() && bar.bottom() <= display.bottom();
  // A taskbar on another display is an ordinary case, so it gives no warning.
  if (!inside) return std::nullopt;
  bool is_row = bar.size.width == display.size.width && bar.size.height < display.size.height;
  bool is_column = bar.size.height == display.size.height && bar.size.width < display.size.width;
  // A bar at the bottom or right shares the display's lower right corner, one at the top or left
  // its upper left. On a display of 1920 x 1080 at 0, 0, a bar of 1920 x 40 at 0, 1040 ends in
  // that corner and is a row: Bottom. One of 60 x 1080 at 0, 0 ends at 60, so the second branch
  // finds a column: Left. A bar as large as the display is neither and goes on to the warning.
  if (bar.right() == display.right() && bar.bottom() == display.bottom()) {
    if (is_row) return TaskbarPosition::Bottom;
    if (is_column) return TaskbarPosition::Right;
  } else if (bar.origin == display.origin) {
    if (is_row) return TaskbarPosition::Top;
    if (is_column) return TaskbarPosition::Left;
  }
  auto text = [](const DeviceBounds& area) {
    return fmt::format("{}, {}, {} x {}", area.origin.x, area.origin.y, area.size.width,
                       area.size.height);
  };
  base::log(base::LogLevel::Warn, settings_log,
            "Unrecognized taskbar bounds {} give display bounds {}", text(bar), text(display));
  return std::nullopt;
}

base::Result<std::optional<TaskbarPosition>> auto_hide_taskbar_position(
    const PlatformDisplay& display) {
  APPBARDATA data;
  // No hiding taskbar is a plain none; an error means that one hides but its place is unknown.
  if (SHAppBarMessage(ABM_GETSTATE, &data) != ABS_AUTOHIDE) return std::nullopt;
  if (!SHAppBarMessage(ABM_GETTASKBARPOS, &data))
    return std::unexpected(last_system_error("Unable to retrieve taskbar position"));
  return taskbar_edge({{data.rc.left, data.rc.top}, {width_of(data.rc), height_of(data.rc)}},
                      display.physical_bounds);
}

}  // namespace vantor
