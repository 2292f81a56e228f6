// The connection to the X server, for the files of this folder. Window thread
// only: a second thread that waits for an answer would take the events that the
// first one sleeps for.
#pragma once
#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/Xrandr.h>
// These are ordinary words elsewhere.
#undef Bool
#undef None
#undef Status
#undef Success

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

using XWindow = ::Window;
inline constexpr XID no_xid = 0;

/// What the desktop and its programs have agreed to call things.
struct Atoms {
  // clang-format off
  Atom WM_PROTOCOLS, WM_DELETE_WINDOW, WM_STATE, WM_CHANGE_STATE, UTF8_STRING,
      _NET_WM_PING, _NET_WM_PID, _NET_FRAME_EXTENTS, _NET_WM_NAME, _NET_WM_ICON, _NET_WM_STATE,
      _NET_WM_STATE_MAXIMIZED_VERT, _NET_WM_STATE_MAXIMIZED_HORZ, _NET_WM_STATE_FULLSCREEN, _NET_WM_STATE_HIDDEN,
      _NET_WM_STATE_SKIP_TASKBAR, _NET_WM_WINDOW_TYPE, _NET_WM_WINDOW_TYPE_NORMAL,
      _NET_WM_WINDOW_TYPE_UTILITY, _NET_WM_MOVERESIZE, _NET_ACTIVE_WINDOW, _NET_WORKAREA,
      _NET_CURRENT_DESKTOP, _NET_WM_FULLSCREEN_MONITORS, _NET_STARTUP_ID, _GTK_SHOW_WINDOW_MENU,
      _MOTIF_WM_HINTS, RESOURCE_MANAGER, _XKB_RULES_NAMES, _XSETTINGS_SETTINGS, XIM_SERVERS, XdndAware,
      XdndEnter, XdndPosition, XdndStatus, XdndLeave, XdndDrop, XdndFinished, XdndTypeList,
      XdndSelection, XdndActionCopy, CORVEL_DROP;
  // clang-format on
};

inline constexpr Atom no_atom = 0;

struct X11 {
  ::Display* display;
  XWindow root;
  Atoms atoms;
  int input_extension = 0;   // the number of XInput's events
  int monitors_changed = 0;  // the number of RandR's first event
  int keyboard_changed = 0;
  /// When the user last did something, as the server counts.
  Time last_input = 0;
};

/// Null without a display.
X11* x11();
base::Result<> connect_to_display();
void disconnect_from_display();

/// Takes over what the server has sent. False when that was nothing.
bool read_events();

/// A property's value: 32-bit items come as `long`, as Xlib has it. Empty where there is none.
std::vector<long> read_longs(XWindow window, Atom property, Atom type);
std::string read_bytes(XWindow window, Atom property, Atom type);
/// Tells the window manager.
void send_to_root(XWindow about, Atom message, std::span<const long> values);

/// Another connection, for as long as it lives: any thread may have one.
class OwnConnection {
 public:
  OwnConnection();
  ~OwnConnection();
  OwnConnection(const OwnConnection&) = delete;
  OwnConnection& operator=(const OwnConnection&) = delete;
  explicit operator bool() const { return display_ != nullptr; }
  operator ::Display*() const { return display_; }

 private:
  ::Display* display_;
};

}  // namespace platform
