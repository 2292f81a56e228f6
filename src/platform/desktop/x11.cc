/*
 * Keeps the shared connection to the X server in `x_server`, and opens, uses and closes it.
 * connect_to_display fills it with the display, the root window and the interned atoms, then
 * installs the error handlers; x11() hands out a pointer that holds until disconnect_from_display.
 * The property readers and send_to_root use `x_server` without a check, so they need a successful
 * connect first. Both readers go through read_property and copy the value out before XData frees
 * it. OwnConnection stands apart and never touches `x_server`.
 */
#include "platform/desktop/x11.h"

#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "base/log.h"

namespace platform {
namespace {

std::optional<X11> x_server;

/// A window that goes away while we ask about it is no reason to end the program.
int log_x_error(::Display*, XErrorEvent* error) {
  base::log(base::LogLevel::Debug, "platform::desktop", "X11 refused request {}: error {}",
            error->request_code, error->error_code);
  // Xlib ignores the value. Returning at all is what keeps the program alive, as Xlib's default
  // handler would exit.
  return 0;
}

/// The server is gone, as after the user has logged out. Xlib would call exit(), on each
/// thread with a connection, while the others still use the objects that this destroys.
int end_program(::Display*) {
  // A second thread that loses its connection meanwhile waits in call_once until _exit ends it, so
  // the warning appears once.
  static std::once_flag ended;
  std::call_once(ended, [] {
    base::log(base::LogLevel::Warn, "platform::desktop", "the X server is gone");
    _exit(1);
  });
  return 0;
}

// Interns all names in one call and writes the answers straight over the struct, the first name
// into the first member. A new atom must go to the same place in both lists.
Atoms atoms_of(::Display* display) {
  // In the order of the struct.
  static constexpr const char* names[] = {"WM_PROTOCOLS",
                                          "WM_DELETE_WINDOW",
                                          "WM_STATE",
                                          "WM_CHANGE_STATE",
                                          "UTF8_STRING",
                                          "_NET_WM_PING",
                                          "_NET_WM_PID",
                                          "_NET_FRAME_EXTENTS",
                                          "_NET_WM_NAME",
                                          "_NET_WM_ICON",
                                          "_NET_WM_STATE",
                                          "_NET_WM_STATE_MAXIMIZED_VERT",
                                          "_NET_WM_STATE_MAXIMIZED_HORZ",
                                          "_NET_WM_STATE_FULLSCREEN",
                                          "_NET_WM_STATE_HIDDEN",
                                          "_NET_WM_STATE_SKIP_TASKBAR",
                                          "_NET_WM_WINDOW_TYPE",
                                          "_NET_WM_WINDOW_TYPE_NORMAL",
                                          "_NET_WM_WINDOW_TYPE_UTILITY",
                                          "_NET_WM_MOVERESIZE",
                                          "_NET_ACTIVE_WINDOW",
                                          "_NET_WORKAREA",
                                          "_NET_CURRENT_DESKTOP",
                                          "_NET_WM_FULLSCREEN_MONITORS",
                                          "_NET_STARTUP_ID",
                                          "_GTK_SHOW_WINDOW_MENU",
                                          "_MOTIF_WM_HINTS",
                                          "RESOURCE_MANAGER",
                                          "_XKB_RULES_NAMES",
                                          "_XSETTINGS_SETTINGS",
                                          "XIM_SERVERS",
                                          "XdndAware",
                                          "XdndEnter",
                                          "XdndPosition",
                                          "XdndStatus",
                                          "XdndLeave",
                                          "XdndDrop",
                                          "XdndFinished",
                                          "XdndTypeList",
                                          "XdndSelection",
                                          "XdndActionCopy",
                                          "CORVEL_DROP"};
  // Catches a name too many or too few, but not two that have changed places.
  static_assert(sizeof(Atoms) == std::size(names) * sizeof(Atom));
  Atoms atoms;
  XInternAtoms(display, const_cast<char**>(names), std::size(names), false,
               reinterpret_cast<Atom*>(&atoms));
  return atoms;
}

// Frees what Xlib allocated, however the reader returns. `format` is the bits per item and stays 0
// if there is no property; `count` is in items, not bytes. A copy would free the bytes twice.
struct XData {
  unsigned char* bytes = nullptr;
  int format = 0;
  unsigned long count = 0;
  ~XData() {
    if (bytes) XFree(bytes);
  }
};

void read_property(XWindow window, Atom property, Atom type, XData& data) {
  Atom found_type;
  unsigned long left;
  // The length is in units of 32 bits: 1 << 24 of them are 64 MiB. The `false` leaves the property
  // on the window.
  XGetWindowProperty(x_server->display, window, property, 0, 1 << 24, false, type, &found_type,
                     &data.format, &data.count, &left, &data.bytes);
  // For another type Xlib still reports the real format, so the count must make the value empty.
  if (found_type != type) data.count = 0;
}

}  // namespace

X11* x11() {
  return x_server ? &*x_server : nullptr;
}

base::Result<> connect_to_display() {
  if (x_server) return {};
  // Xlib wants this before its other calls if several threads are to use it.
  XInitThreads();
  ::Display* display = XOpenDisplay(nullptr);
  // `x_server` is still empty here, so a later call may try again.
  if (!display) {
    const char* name = XDisplayName(nullptr);
    return base::fail(base::ErrorKind::NotConnected,
                      *name ? fmt::format("there is no display {}", name) : "DISPLAY is not set");
  }
  x_server = X11{.display = display, .root = DefaultRootWindow(display), .atoms = atoms_of(display)};
  // Both handlers count for the whole process, so they serve each OwnConnection too.
  XSetErrorHandler(log_x_error);
  XSetIOErrorHandler(end_program);
  return {};
}

void disconnect_from_display() {
  if (!x_server) return;
  XCloseDisplay(x_server->display);
  x_server.reset();
}

std::vector<long> read_longs(XWindow window, Atom property, Atom type) {
  XData data;
  read_property(window, property, type, data);
  if (data.format != 32) return {};
  // Xlib widens the items to `long`: on 64-bit Linux three of them fill 24 bytes, not 12.
  auto* values = reinterpret_cast<const long*>(data.bytes);
  return std::vector<long>(values, values + data.count);
}

std::string read_bytes(XWindow window, Atom property, Atom type) {
  XData data;
  read_property(window, property, type, data);
  if (data.format != 8) return {};
  return std::string(reinterpret_cast<const char*>(data.bytes), data.count);
}

void send_to_root(XWindow about, Atom message, std::span<const long> values) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = about;
  event.xclient.message_type = message;
  event.xclient.format = 32;
  // The event has room for five values, so `values` may hold no more; those not given stay 0.
  std::ranges::copy(values, event.xclient.data.l);
  // These masks take the message to whoever manages the root's children, which is the window
  // manager.
  XSendEvent(x_server->display, x_server->root, false,
             SubstructureRedirectMask | SubstructureNotifyMask, &event);
}

OwnConnection::OwnConnection() : display_(XOpenDisplay(nullptr)) {}

OwnConnection::~OwnConnection() {
  if (display_) XCloseDisplay(display_);
}

}  // namespace platform
