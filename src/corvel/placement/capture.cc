/*
 * Turns what Windows reports about monitors and windows into `Display` and `Snapshot` values.
 * `enumerate_displays` and `capture` both describe a monitor through `read_display_info`; the
 * first takes the monitor's own dpi, the second that of the window. A monitor that can't be
 * described in full is left out, and a window on it gives no snapshot.
 */
#include "corvel/placement/capture.h"

#include "platform/desktop/monitors.h"
#include "platform/desktop/placement.h"

namespace corvel::placement {

namespace {

Rect to_rect(const platform::RECT& rect) {
  return {rect.left, rect.top, width_of(rect), height_of(rect)};
}

struct ListedDisplay {
  Display display;
  bool is_primary = false;
};

std::optional<ListedDisplay> read_display_info(platform::HMONITOR monitor, uint32_t dpi) {
  platform::MONITORINFOEXW info;
  if (!GetMonitorInfoW(monitor, &info)) return std::nullopt;
  platform::UINT vertical = 0;
  // A `dpi` of 0 asks the monitor itself.
  if (dpi == 0 &&
      GetDpiForMonitor(monitor, platform::MDT_EFFECTIVE_DPI, &dpi, &vertical) != platform::S_OK)
    return std::nullopt;
  Display display{.hint = display_hash(info.szDevice),
                  .work = to_rect(info.rcWork),
                  .origin = {info.rcMonitor.left, info.rcMonitor.top},
                  .dpi = dpi};
  if (!display.is_valid()) return std::nullopt;
  return ListedDisplay{display, (info.dwFlags & platform::MONITORINFOF_PRIMARY) != 0};
}

}  // namespace

uint64_t display_hash(std::span<const char16_t, 32> device_name) {
  uint64_t hash = 0xcbf29ce484222325;  // FNV-1a, one round for each unit
  // All 32 units go in, also those behind the end of the name, so the same name gives the same
  // hash only with the same units after it.
  for (char16_t unit : device_name) hash = (hash ^ unit) * 0x100000001b3;
  return hash;
}

std::vector<Display> enumerate_displays() {
  std::vector<Display> displays;
  auto add = [](platform::HMONITOR monitor, void*, platform::RECT*,
                platform::LPARAM list) -> platform::BOOL {
    auto& displays = *reinterpret_cast<std::vector<Display>*>(list);
    // With monitors reported as A, P, B and P the primary one, the list becomes P, A, B. `fit`
    // falls back on the first when none resembles the old monitor.
    if (auto found = read_display_info(monitor, 0))
      displays.insert(found->is_primary ? displays.begin() : displays.end(), found->display);
    // Goes on to the next monitor even if this one could not be read; false would end the listing.
    return true;
  };
  platform::EnumDisplayMonitors(nullptr, nullptr, add,
                                reinterpret_cast<platform::LPARAM>(&displays));
  return displays;
}

std::optional<Snapshot> capture(platform::HWND window, const std::optional<Snapshot>& previous) {
  platform::WINDOWPLACEMENT placement;
  if (!GetWindowPlacement(window, &placement)) return std::nullopt;
  if (IsIconic(window)) {
    std::optional<Snapshot> kept = previous;
    // The flag says that the window will come back maximised, which `previous` may not know yet.
    if (kept && placement.flags & platform::WPF_RESTORETOMAXIMIZED) kept->maximized = true;
    return kept;
  }
  auto found = read_display_info(MonitorFromWindow(window, platform::MONITOR_DEFAULTTONEAREST),
                                 GetDpiForWindow(window));
  if (!found) return std::nullopt;
  // The normal position is the one the window returns to, so it is kept even while the window is
  // maximised.
  Snapshot snapshot{
      .normal = to_rect(placement.rcNormalPosition),
      .maximized = placement.showCmd == platform::SW_SHOWMAXIMIZED || IsZoomed(window),
      .display = found->display};
  return snapshot.is_valid() ? std::optional(snapshot) : std::nullopt;
}

}  // namespace corvel::placement
