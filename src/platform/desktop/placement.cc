#include "platform/desktop/placement.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "platform/desktop/monitors.h"
#include "platform/desktop/native_window.h"
#include "platform/desktop/placement_events.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/window_record.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

// ---- Telling the window ----

void tell_place_now(const WindowRef& window) {
  const RECT& rect = window->rect;
  WindowRecord::Told now{{rect.left, rect.top}, {width_of(rect), height_of(rect)}, SIZE_RESTORED};
  if (window->zoomed) now.kind = SIZE_MAXIMIZED;
  if (window->iconic) now = {{}, {}, SIZE_MINIMIZED};
  std::optional<WindowRecord::Told> before = std::exchange(window->told, now);
  if (before == now) return;
  if (!window->iconic && (!before || before->origin != now.origin))
    call_window(*window, WM_MOVE, 0, MAKELPARAM(now.origin.x, now.origin.y));
  if (!before || before->size != now.size || before->kind != now.kind)
    call_window(*window, WM_SIZE, now.kind, MAKELPARAM(now.size.x, now.size.y));
}

/// The first place at once, later ones when their turn comes: only the last of several.
void tell_place(const WindowRef& window) {
  if (!window->placed) {
    window->placed = true;
    tell_place_now(window);
    return;
  }
  if (std::exchange(window->notice_waits, true)) return;
  queue().notify([handle = window->handle] {
    WindowRef window = find_window(handle);
    if (!window) return;
    window->notice_waits = false;
    tell_place_now(window);
  });
}

// ---- Asking the window manager ----

/// Tells the window manager how large the window is, and how small it may get. The latter changes
/// with the scale, and the window manager keeps to it.
void ask_for_size(const WindowRecord& window) {
  MINMAXINFO limits{};
  call_window(window, WM_GETMINMAXINFO, 0, reinterpret_cast<LPARAM>(&limits));
  set_size_hints(window, limits.ptMinTrackSize);
}

/// Asks the window which frame it wants and how small it may get.
void settle_frame(const WindowRef& window) {
  window->frame_is_known = true;
  window->has_system_frame = false;  // DefWindowProcW sets it
  NCCALCSIZE_PARAMS frame{{window->rect}, nullptr};
  call_window(*window, WM_NCCALCSIZE, true, reinterpret_cast<LPARAM>(&frame));
  set_frame_hints(*window);
  ask_for_size(*window);
}

void ask_for_place(const WindowRecord& window) {
  ask_for_size(window);
  XMoveResizeWindow(x11()->display, window.native, window.rect.left, window.rect.top,
                    static_cast<unsigned>(std::max(1, width_of(window.rect))),
                    static_cast<unsigned>(std::max(1, height_of(window.rect))));
}

/// Sets states that the window manager keeps: by asking it, or before the window is
/// first seen by writing them down where it looks.
void ask_for_state(WindowRecord& window, bool on, std::span<const Atom> states) {
  X11& x = *x11();
  window.state_asked_until = base::Instant::clock::now() + 1s;
  if (window.visible) {
    long second = states.size() > 1 ? static_cast<long>(states[1]) : 0;
    send_to_root(window.native, x.atoms._NET_WM_STATE,
                 std::array{long{on}, static_cast<long>(states[0]), second, 1l});
    return;
  }
  std::vector<long> all = read_longs(window.native, x.atoms._NET_WM_STATE, XA_ATOM);
  for (Atom state : states) {
    std::erase(all, static_cast<long>(state));
    if (on) all.push_back(static_cast<long>(state));
  }
  XChangeProperty(x.display, window.native, x.atoms._NET_WM_STATE, XA_ATOM, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(all.data()), static_cast<int>(all.size()));
}

/// A window that is no longer maximised gets its old place from the window manager: in pixels,
/// though the scale may have changed.
void adjust_restored_place(WindowRecord& window) {
  if (window.zoomed || !std::exchange(window.normal_rescaled, false)) return;
  const RECT& normal = window.normal;
  XMoveResizeWindow(x11()->display, window.native, normal.left, normal.top,
                    static_cast<unsigned>(width_of(normal)),
                    static_cast<unsigned>(height_of(normal)));
}

void set_zoomed(WindowRecord& window, bool zoomed) {
  if (window.zoomed == zoomed) return;
  const Atoms& atoms = x11()->atoms;
  window.zoomed = zoomed;
  ask_for_state(window, zoomed,
                std::array{atoms._NET_WM_STATE_MAXIMIZED_VERT, atoms._NET_WM_STATE_MAXIMIZED_HORZ});
  adjust_restored_place(window);
  if (has_window_manager()) return;
  window.rect = window.normal;
  MONITORINFOEXW monitor;
  if (zoomed &&
      GetMonitorInfoW(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONEAREST), &monitor))
    window.rect = monitor.rcWork;
  ask_for_place(window);
}

bool covers_a_monitor(const WindowRecord& window) {
  if (window.style & WS_OVERLAPPEDWINDOW) return false;
  return std::ranges::count(monitors().list(), window.rect, &Monitors::Monitor::area);
}

/// Without a window manager nobody else gives the keyboard to a window.
void focus_alone(const WindowRecord& window) {
  if (has_window_manager()) return;
  XRaiseWindow(x11()->display, window.native);
  XSetInputFocus(x11()->display, window.native, RevertToPointerRoot, CurrentTime);
}

void make_visible(const WindowRef& window) {
  X11& x = *x11();
  bool was_visible = window->visible && !window->iconic;
  window->iconic = false;
  if (!window->frame_is_known) settle_frame(window);
  if (was_visible) return;
  bool is_first = !std::exchange(window->visible, true);
  XMapWindow(x.display, window->native);
  focus_alone(*window);
  window->invalid = true;
  if (is_first) tell_later(*window, WM_SHOWWINDOW, true, 0);
}

void hide(WindowRecord& window) {
  if (!std::exchange(window.visible, false)) return;
  XWithdrawWindow(x11()->display, window.native, DefaultScreen(x11()->display));
  tell_later(window, WM_SHOWWINDOW, false, 0);
}

void minimize(WindowRecord& window) {
  if (!window.visible || std::exchange(window.iconic, true)) return;
  window.state_asked_until = base::Instant::clock::now() + 1s;
  if (has_window_manager()) {
    XIconifyWindow(x11()->display, window.native, DefaultScreen(x11()->display));
  } else {
    XUnmapWindow(x11()->display, window.native);
  }
}

void show(const WindowRef& window, UINT command) {
  switch (command) {
    case SW_HIDE: return hide(*window);
    case SW_MINIMIZE:
    case SW_SHOWMINIMIZED: minimize(*window); break;
    case SW_SHOWMAXIMIZED:
      set_zoomed(*window, true);
      make_visible(window);
      break;
    case SW_RESTORE:
      // What was maximised before it was minimised is so again.
      if (!window->iconic) set_zoomed(*window, false);
      make_visible(window);
      break;
    default: set_zoomed(*window, false); make_visible(window);
  }
  tell_place(window);
}

/// May the last change of `normal` belong to what the window manager is still doing?
bool normal_is_fresh(const WindowRecord& window) {
  return base::Instant::clock::now() - window.normal_changed_at < 100ms;
}

/// The window, if it has a place on the screen.
WindowRef find_placed(HWND handle) {
  WindowRef window = find_window(handle);
  if (!window || window->native) return window;
  SetLastError(ERROR_INVALID_WINDOW_HANDLE);
  return nullptr;
}

}  // namespace

// ---- Requests ----

BOOL SetWindowPos(HWND handle, HWND, int x, int y, int width, int height, UINT flags) {
  WindowRef window = find_placed(handle);
  if (!window) return false;
  RECT rect = window->rect;
  if (!(flags & SWP_NOMOVE)) rect = {x, y, x + width_of(rect), y + height_of(rect)};
  if (!(flags & SWP_NOSIZE)) rect = {rect.left, rect.top, rect.left + width, rect.top + height};
  bool moves = rect != window->rect;
  window->rect = rect;

  if (flags & SWP_FRAMECHANGED) {
    window->frame_is_known = false;
    const Atoms& atoms = x11()->atoms;
    if (bool covers = covers_a_monitor(*window); covers != window->covers_monitor) {
      window->covers_monitor = covers;
      ask_for_state(*window, covers, std::array{atoms._NET_WM_STATE_FULLSCREEN});
    }
    queue().notify([handle] {
      WindowRef window = find_window(handle);
      if (window && !window->frame_is_known) settle_frame(window);
    });
  }
  if (!window->covers_monitor && !window->zoomed) window->normal = window->normal_before = rect;
  // A maximised or full-screen window gets its place from the window manager.
  bool managed = (window->covers_monitor || window->zoomed) && has_window_manager();
  if (moves && !managed) ask_for_place(*window);
  if (flags & SWP_HIDEWINDOW) hide(*window);
  if (moves) tell_place(window);
  return true;
}

BOOL SetWindowPlacement(HWND handle, const WINDOWPLACEMENT* placement) {
  WindowRef window = find_placed(handle);
  if (!window) return false;
  const RECT& normal = placement->rcNormalPosition;
  bool moves = normal != window->normal;
  window->normal = window->normal_before = normal;
  if (!window->covers_monitor && !window->zoomed) {
    window->rect = normal;
    if (moves) ask_for_place(*window);
  }
  if (!window->visible) window->frame_is_known = false;
  show(window, placement->showCmd);
  if (!window->covers_monitor && !window->zoomed && !window->iconic && window->rect != normal) {
    window->rect = normal;
    ask_for_place(*window);
    tell_place(window);
  }
  return true;
}

BOOL ShowWindowAsync(HWND handle, UINT command) {
  WindowRef window = find_placed(handle);
  if (!window) return false;
  show(window, command);
  return true;
}

// ---- Questions ----

BOOL GetWindowPlacement(HWND handle, WINDOWPLACEMENT* placement) {
  WindowRef window = find_placed(handle);
  if (!window) return false;
  placement->flags = window->iconic && window->zoomed ? WPF_RESTORETOMAXIMIZED : 0;
  placement->showCmd = window->iconic   ? SW_SHOWMINIMIZED
                       : window->zoomed ? SW_SHOWMAXIMIZED
                                        : SW_SHOWNORMAL;
  placement->rcNormalPosition = window->normal;
  return true;
}

BOOL IsWindowVisible(HWND handle) {
  WindowRef window = find_window(handle);
  return window && window->visible;
}

BOOL IsIconic(HWND handle) {
  WindowRef window = find_window(handle);
  return window && window->iconic;
}

BOOL IsZoomed(HWND handle) {
  WindowRef window = find_window(handle);
  return window && window->zoomed && !window->iconic;
}

BOOL GetWindowRect(HWND handle, RECT* rect) {
  WindowRef window = find_window(handle);
  if (window) *rect = window->rect;
  return window != nullptr;
}

BOOL GetClientRect(HWND handle, RECT* rect) {
  if (!GetWindowRect(handle, rect)) return false;
  *rect = {0, 0, width_of(*rect), height_of(*rect)};
  return true;
}

BOOL ClientToScreen(HWND handle, POINT* point) {
  RECT rect;
  if (!GetWindowRect(handle, &rect)) return false;
  *point = {point->x + rect.left, point->y + rect.top};
  return true;
}

BOOL ScreenToClient(HWND handle, POINT* point) {
  RECT rect;
  if (!GetWindowRect(handle, &rect)) return false;
  *point = {point->x - rect.left, point->y - rect.top};
  return true;
}

// ---- What the window manager decided ----

// Some window managers first say that the window is maximised and then where it is, others
// the other way round and in several steps. All of it comes within a moment.

void place_changed(const WindowRef& window, const RECT& rect) {
  if (window->rect == rect) return;
  window->rect = rect;
  if (!window->zoomed && !window->covers_monitor && !window->iconic) {
    if (!normal_is_fresh(*window)) window->normal_before = window->normal;
    window->normal = rect;
    window->normal_changed_at = base::Instant::clock::now();
  }
  tell_place(window);
}

void state_changed(const WindowRef& window) {
  const Atoms& atoms = x11()->atoms;
  std::vector<long> states = read_longs(window->native, atoms._NET_WM_STATE, XA_ATOM);
  auto has = [&](Atom state) { return std::ranges::count(states, static_cast<long>(state)); };
  std::vector<long> icccm = read_longs(window->native, atoms.WM_STATE, atoms.WM_STATE);
  bool zoomed = has(atoms._NET_WM_STATE_MAXIMIZED_VERT) && has(atoms._NET_WM_STATE_MAXIMIZED_HORZ);
  bool iconic = !icccm.empty() && icccm[0] == IconicState;
  bool covers = has(atoms._NET_WM_STATE_FULLSCREEN);

  bool agrees =
      zoomed == window->zoomed && iconic == window->iconic && covers == window->covers_monitor;
  if (agrees) {
    window->state_asked_until = {};
    return;
  }
  if (base::Instant::clock::now() < window->state_asked_until) return;
  bool fills = (zoomed && !window->zoomed) || (covers && !window->covers_monitor);
  if (fills && normal_is_fresh(*window)) window->normal = window->normal_before;
  if (window->iconic && !iconic) window->invalid = true;
  window->zoomed = zoomed;
  window->iconic = iconic && window->visible;
  window->covers_monitor = covers;
  adjust_restored_place(*window);
  tell_place(window);
}

void frame_changed(const WindowRef& window) {
  const LONG title = frame_around(*window).top;
  // Maximised, or on its way from there, it stands where the window manager wants it.
  if (title == 0 || window->rect != window->normal) return;
  MONITORINFOEXW monitor;
  if (!GetMonitorInfoW(MonitorFromWindow(window->handle, MONITOR_DEFAULTTONEAREST), &monitor))
    return;
  // Who can't see the title bar can't move the window either.
  const LONG top = monitor.rcWork.top + title;
  if (window->rect.top < top)
    SetWindowPos(window->handle, nullptr, window->rect.left, top, 0, 0,
                 SWP_NOSIZE | SWP_NOACTIVATE);
}

}  // namespace platform
