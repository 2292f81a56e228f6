// From the X server's events to what the windows are told.

#include <map>

#include "platform/desktop/clipboard_connection.h"
#include "platform/desktop/color_scheme.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/display_settings.h"
#include "platform/desktop/drop_events.h"
#include "platform/desktop/input_method_events.h"
#include "platform/desktop/keyboard_events.h"
#include "platform/desktop/placement_events.h"
#include "platform/desktop/pointer_events.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/window_record.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

/// What several events of one batch change is looked at once, at its end.
struct Batch {
  std::map<XWindow, RECT> places;
  std::map<XWindow, bool> states;
  std::optional<XWindow> focus;
  bool settings = false;
};

void configured(const XConfigureEvent& event, Batch& batch) {
  WindowRef window = find_native(event.window);
  if (!window) return;
  RECT rect{event.x, event.y, event.x + event.width, event.y + event.height};
  // The window manager tells the place on the screen. What the server tells counts from the frame.
  if (!event.send_event && !window->parent_is_root) {
    XWindow child;
    int x = 0, y = 0;
    XTranslateCoordinates(event.display, event.window, x11()->root, 0, 0, &x, &y, &child);
    rect = {x, y, x + event.width, y + event.height};
  }
  batch.places[event.window] = rect;
}

void focused(const XFocusChangeEvent& event, Batch& batch) {
  // A grab, as while the window manager shows its switcher, is no change yet.
  if (event.mode == NotifyGrab || event.mode == NotifyUngrab) return;
  if (event.detail == NotifyPointer || event.detail == NotifyPointerRoot) return;
  if (event.type == FocusIn) {
    batch.focus = event.window;
  } else if (!batch.focus || *batch.focus == event.window) {
    batch.focus = no_xid;
  }
}

void window_manager_asks(XClientMessageEvent event) {
  X11& x = *x11();
  WindowRef window = find_native(event.window);
  if (!window) return;
  auto protocol = static_cast<Atom>(event.data.l[0]);
  if (protocol == x.atoms.WM_DELETE_WINDOW) {
    // What was typed before still goes to the window.
    add_behind_keys(without_message(
        [handle = window->handle] { PostMessageW(handle, WM_SYSCOMMAND, SC_CLOSE, 0); }));
  } else if (protocol == x.atoms._NET_WM_PING) {
    event.window = x.root;
    XSendEvent(x.display, x.root, false, SubstructureRedirectMask | SubstructureNotifyMask,
               reinterpret_cast<XEvent*>(&event));
  }
}

void property_changed(const XPropertyEvent& event, Batch& batch) {
  const Atoms& atoms = x11()->atoms;
  if (event.atom == atoms._NET_WM_STATE || event.atom == atoms.WM_STATE) {
    batch.states[event.window] = true;
  } else if (event.atom == atoms._NET_FRAME_EXTENTS) {
    if (WindowRef window = find_native(event.window)) frame_changed(window);
  } else if (event.atom == atoms.RESOURCE_MANAGER || event.atom == atoms._XSETTINGS_SETTINGS) {
    batch.settings = true;
  } else if (event.atom == atoms.XIM_SERVERS) {
    find_input_method();
  } else if (event.atom == atoms.CORVEL_DROP && event.state == PropertyNewValue) {
    dragged_piece_arrived(event);
  } else if (event.window == x11()->root && event.atom == atoms._NET_WORKAREA) {
    tell_setting_changed(SPI_SETWORKAREA);
  }
}

void monitors_changed(XEvent& event) {
  XRRUpdateConfiguration(&event);
  for (const WindowRef& window : all_windows()) {
    if (window->native) tell_later(*window, WM_DISPLAYCHANGE, 0, 0);
  }
}

void input_event(XGenericEventCookie& cookie) {
  if (cookie.extension != x11()->input_extension || !XGetEventData(x11()->display, &cookie)) return;
  pointer_event(cookie.evtype, cookie.data);
  XFreeEventData(x11()->display, &cookie);
}

void handle(XEvent& event, Batch& batch) {
  X11& x = *x11();
  if (event.type == x.keyboard_changed) return keyboard_changed(event);
  if (event.type == x.monitors_changed || event.type == x.monitors_changed + RRNotify)
    return monitors_changed(event);
  switch (event.type) {
    case KeyPress:
      x.last_input = event.xkey.time;
      // Without a window manager the one under the pointer has the keyboard, and nobody tells it.
      if (!event.xkey.send_event) batch.focus = event.xkey.window;
      [[fallthrough]];
    case KeyRelease:
      if (!give_to_input_method(event.xkey)) key_event(event.xkey);
      break;
    case KeymapNotify:  // it lists keys that the input method still has, which aren't repeated
      after_keys([keymap = event.xkeymap] { keys_held(keymap.key_vector); });
      break;
    case FocusIn:
    case FocusOut: focused(event.xfocus, batch); break;
    case GenericEvent: input_event(event.xcookie); break;
    case DestroyNotify: foreign_window_destroyed(event.xdestroywindow.window); break;
    case Expose:
      if (WindowRef window = find_native(event.xexpose.window))
        window->invalid = window->exposed = true;
      break;
    case ConfigureNotify:
      // The root tells of monitors that only a person's settings have changed.
      if (event.xconfigure.window == x.root) return monitors_changed(event);
      configured(event.xconfigure, batch);
      break;
    case ReparentNotify:
      if (WindowRef window = find_native(event.xreparent.window))
        window->parent_is_root = event.xreparent.parent == x.root;
      break;
    case PropertyNotify: property_changed(event.xproperty, batch); break;
    case SelectionNotify:
      input_method_answers(event.xselection);
      dragged_data_arrived(event.xselection);
      break;
    case ClientMessage:
      if (input_method_tells(event.xclient)) break;
      if (event.xclient.message_type == x.atoms.WM_PROTOCOLS) {
        window_manager_asks(event.xclient);
      } else if (event.xclient.window == x.root) {
        batch.settings = true;  // a settings manager introduces itself
        watch_display_settings();
      } else {
        drag_message(event.xclient);
      }
      break;
    case MappingNotify: XRefreshKeyboardMapping(&event.xmapping); break;
  }
}

}  // namespace

bool read_events() {
  if (!x11()) return false;
  ::Display* display = x11()->display;
  Batch batch;
  bool any = false;
  while (XPending(display)) {
    any = true;
    XEvent event;
    XNextEvent(display, &event);
    handle(event, batch);
  }
  if (!any) return false;
  // First the state: a place while maximised isn't the one that the window returns to.
  for (auto& [native, changed] : batch.states) {
    if (WindowRef window = find_native(native)) state_changed(window);
  }
  for (auto& [native, rect] : batch.places) {
    if (WindowRef window = find_native(native)) place_changed(window, rect);
  }
  if (batch.focus) {
    WindowRef window = find_native(*batch.focus);
    focus_changed(window ? window->handle : nullptr);
  }
  if (batch.settings) display_settings_changed();
  return true;
}

HRESULT OleInitialize(void*) {
  (void)on_window_thread();  // whichever thread asks first is taken for it
  if (base::Result<> connected = connect_to_display(); !connected) return E_FAIL;
  X11& x = *x11();
  XSelectInput(x.display, x.root, PropertyChangeMask | StructureNotifyMask);
  int event = 0, error = 0;
  if (!XQueryExtension(x.display, "XInputExtension", &x.input_extension, &event, &error))
    return E_FAIL;
  int major = 2, minor = 2;  // with touches
  XIQueryVersion(x.display, &major, &minor);
  if (XRRQueryExtension(x.display, &x.monitors_changed, &error))
    XRRSelectInput(x.display, x.root, RRScreenChangeNotifyMask | RROutputChangeNotifyMask);
  x.keyboard_changed = open_keyboard();
  open_input_method();
  follow_color_scheme();
  watch_display_settings();
  (void)display_settings();  // what changes are compared with
  return S_OK;
}

void OleUninitialize() {
  if (!x11()) return;
  stop_following_color_scheme();
  close_clipboard_connection();
  close_input_method();
  close_keyboard();
  disconnect_from_display();
}

}  // namespace platform
