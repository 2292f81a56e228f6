/*
 * Moves the window to its saved place, or to the middle of its monitor, and then brings back the
 * maximised state. Each pass captures the window, lets `fit` work out the place on today's
 * monitors and applies it with `move_to`. Maximising comes last, because `move_to` puts the window
 * into its normal state.
 */
#include "corvel/placement/restore.h"

#include "corvel/placement/capture.h"
#include "corvel/placement/fit.h"
#include "corvel/profile/warn.h"
#include "platform/desktop/placement.h"

namespace corvel::placement {

namespace {

using platform::WINDOWPLACEMENT;

/// What the system says to a call that failed.
void report(const char* what) {
  // Must follow the failed call directly, as another system call may replace the error code.
  warn(what, platform::windows_error(platform::GetLastError()).text);
}

bool move_to(platform::HWND window, const Rect& rect) {
  WINDOWPLACEMENT placement;
  if (!GetWindowPlacement(window, &placement)) return false;
  platform::RECT place{rect.x, rect.y, rect.x + rect.width, rect.y + rect.height};
  // Setting a placement also shows the window, so one that is already in place is left untouched.
  if (placement.rcNormalPosition == place) return true;
  placement.rcNormalPosition = place;
  placement.flags = 0;
  placement.showCmd = platform::SW_SHOWNOACTIVATE;
  if (SetWindowPlacement(window, &placement)) return true;
  report("window placement");
  return false;
}

void show_as(platform::HWND window, bool maximized) {
  WINDOWPLACEMENT placement;
  if (!GetWindowPlacement(window, &placement)) return;
  placement.showCmd = maximized ? platform::SW_MAXIMIZE : platform::SW_SHOWNORMAL;
  if (!SetWindowPlacement(window, &placement) && maximized) report("window maximize");
}

}  // namespace

void restore(platform::HWND window, const std::optional<Snapshot>& saved, bool may_maximize) {
  std::optional<Snapshot> current = capture(window, {});
  if (!current) return;
  const Snapshot wanted = saved ? *saved : centred(*current);
  // On its new monitor the window may be drawn more finely or less: then its place is worked out
  // once more.
  for (int pass = 0; pass < 2; ++pass) {
    std::vector<Display> displays = enumerate_displays();
    if (displays.empty()) return;
    Place place = fit(wanted, *current, displays);
    if (!move_to(window, place.rect)) return;
    current = capture(window, {});
    if (!current) return;
    // The new capture carries the window's own dpi, which `fit` prefers on the same monitor. If it
    // differs from the dpi just used, the second pass works with it.
    if (current->normal == place.rect && current->display == place.display) break;
  }
  if (may_maximize && wanted.maximized != current->maximized) show_as(window, wanted.maximized);
}

}  // namespace corvel::placement
