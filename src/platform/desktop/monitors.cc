/*
 * Answers questions about monitors from one replaceable source, the Monitors object in force. Its
 * list() asks the X server afresh on each call, and the functions below pick from that snapshot by
 * handle, point or overlap. Handles stand for monitor names, not for places in the list, so they
 * hold from one snapshot to the next. Work area and scale come from the desktop as a whole and are
 * fitted to a monitor where needed.
 */
#include "platform/desktop/monitors.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>

#include "base/utf8.h"
#include "platform/desktop/display_settings.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

using Monitor = Monitors::Monitor;

// Rectangles that don't meet give one with its edges crossed, which area_of counts as 0.
RECT common_part(const RECT& a, const RECT& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

int64_t area_of(const RECT& rect) {
  // Each side is clamped before multiplying, or two negative sides would make a positive area. The
  // product is taken in 64 bits.
  return int64_t{std::max(0, width_of(rect))} * std::max(0, height_of(rect));
}

int64_t squared_distance(const RECT& rect, POINT point) {
  // Right and bottom edges lie outside, hence the 1: for a monitor from 0 to 100, x = 99 is at
  // distance 0 and x = 100 at distance 1.
  int64_t x = std::max({rect.left - point.x, point.x - rect.right + 1, 0});
  int64_t y = std::max({rect.top - point.y, point.y - rect.bottom + 1, 0});
  return x * x + y * y;
}

/// A monitor keeps its handle when it is unplugged and comes back.
HMONITOR handle_of(const std::string& name) {
  // Entries are never removed, so the size gives an unused number. Counting starts at 1 because 0
  // would be the null handle.
  static std::map<std::string, std::uintptr_t> handles;
  return reinterpret_cast<HMONITOR>(handles.try_emplace(name, handles.size() + 1).first->second);
}

std::optional<Monitor> find_monitor(HMONITOR handle) {
  for (Monitor& monitor : monitors().list()) {
    if (handle_of(monitor.name) == handle) return std::move(monitor);
  }
  SetLastError(ERROR_INVALID_PARAMETER);
  return std::nullopt;
}

HMONITOR primary_of(const std::vector<Monitor>& all) {
  auto found = std::ranges::find(all, true, &Monitor::is_primary);
  // If none is marked as primary the first one stands in; an empty list gives null.
  if (found == all.end()) found = all.begin();
  return found == all.end() ? nullptr : handle_of(found->name);
}

}  // namespace

// Initialised at compile time, so it can be used before any dynamic initialiser has run.
constinit Monitors the_display;
std::atomic<Monitors*> Monitors::in_force = &the_display;

// ---- What the X server tells ----

std::vector<Monitor> Monitors::list() {
  std::vector<Monitor> all;
  if (!x11()) return all;
  X11& x = *x11();
  int count = 0;
  XRRMonitorInfo* infos = XRRGetMonitors(x.display, x.root, true, &count);
  for (int i = 0; i < count; ++i) {
    const XRRMonitorInfo& info = infos[i];
    char* name = XGetAtomName(x.display, info.name);
    all.push_back({name ? name : "",
                   {info.x, info.y, info.x + info.width, info.y + info.height},
                   info.primary != 0});
    if (name) XFree(name);
  }
  if (infos) XRRFreeMonitors(infos);
  // If RandR names no monitor, the whole root window counts as a single primary one.
  if (all.empty()) {
    XWindowAttributes root{};
    XGetWindowAttributes(x.display, x.root, &root);
    all.push_back({"screen", {0, 0, root.width, root.height}, true});
  }
  return all;
}

RECT Monitors::work_area() {
  X11& x = *x11();
  // Used when no work area is published: cut with a monitor, it leaves that monitor whole.
  constexpr RECT everything{-32768, -32768, 32767, 32767};
  std::vector<long> desktop = read_longs(x.root, x.atoms._NET_CURRENT_DESKTOP, XA_CARDINAL);
  std::vector<long> areas = read_longs(x.root, x.atoms._NET_WORKAREA, XA_CARDINAL);
  // The property holds four numbers for each desktop: desktop 2 starts at 8 and needs 12 of them.
  size_t at = desktop.empty() ? 0 : static_cast<size_t>(desktop[0]) * 4;
  if (at + 4 > areas.size()) return everything;
  auto value = [&](size_t i) { return static_cast<LONG>(areas[at + i]); };
  // Turns x, y, width, height into edges: 0, 30, 1920, 1050 becomes 0, 30, 1920, 1080.
  return {value(0), value(1), value(0) + value(2), value(1) + value(3)};
}

UINT Monitors::dpi() {
  return display_settings().dpi;
}

// ---- The calls ----

BOOL EnumDisplayMonitors(void*, const RECT*, MONITORENUMPROC each, LPARAM argument) {
  for (Monitor& monitor : monitors().list()) {
    if (!each(handle_of(monitor.name), nullptr, &monitor.area, argument)) return false;
  }
  return true;
}

BOOL GetMonitorInfoW(HMONITOR handle, MONITORINFOEXW* info) {
  std::optional<Monitor> monitor = find_monitor(handle);
  if (!monitor) return false;
  info->rcMonitor = monitor->area;
  RECT work = common_part(monitor->area, monitors().work_area());
  // A work area that misses this monitor would leave no room for windows, so the full area is
  // given.
  info->rcWork = area_of(work) > 0 ? work : monitor->area;
  info->dwFlags = monitor->is_primary ? MONITORINFOF_PRIMARY : 0;
  std::ranges::fill(info->szDevice, u'\0');
  size_t length = 0;
  // Stops at 31 units, so that the last of the 32 stays 0 and ends the text.
  for (std::string_view rest = monitor->name; !rest.empty() && length < 31;) {
    base::DecodedChar next = base::decode_char(rest);
    info->szDevice[length++] = static_cast<char16_t>(next.code);
    rest.remove_prefix(next.length);
  }
  return true;
}

HMONITOR MonitorFromPoint(POINT point, DWORD otherwise) {
  std::vector<Monitor> all = monitors().list();
  for (const Monitor& monitor : all) {
    if (contains(monitor.area, point)) return handle_of(monitor.name);
  }
  // `otherwise` matters only now that no monitor contains the point. Any value but the two tested
  // here means the nearest.
  if (otherwise == MONITOR_DEFAULTTONULL || all.empty()) return nullptr;
  if (otherwise == MONITOR_DEFAULTTOPRIMARY) return primary_of(all);
  auto nearest = std::ranges::min_element(
      all, {}, [&](const Monitor& monitor) { return squared_distance(monitor.area, point); });
  return handle_of(nearest->name);
}

HMONITOR MonitorFromWindow(HWND window, DWORD otherwise) {
  RECT rect;
  if (!GetWindowRect(window, &rect)) return nullptr;
  std::vector<Monitor> all = monitors().list();
  auto overlap = [&](const Monitor& monitor) { return area_of(common_part(monitor.area, rect)); };
  auto best = std::ranges::max_element(all, {}, overlap);
  // A window that touches no monitor, or has no area, is judged by its centre instead, and
  // `otherwise` then decides.
  if (best != all.end() && overlap(*best) > 0) return handle_of(best->name);
  return MonitorFromPoint({(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2}, otherwise);
}

HRESULT GetDpiForMonitor(HMONITOR monitor, int, UINT* horizontal, UINT* vertical) {
  // The handle is only checked for being plugged in; the scale is the same for all.
  if (!find_monitor(monitor)) return E_INVALIDARG;
  *horizontal = *vertical = monitors().dpi();
  return S_OK;
}

UINT GetDpiForWindow(HWND window) {
  RECT rect;
  return GetWindowRect(window, &rect) ? monitors().dpi() : 0;
}

}  // namespace platform
