/*
 * Sends a small client message every 100 milliseconds for as long as a `Reminder` lives. Each
 * round runs on the thread pool, with a connection of its own, and arranges the next one.
 */
#include "platform/desktop/reminder.h"

#include <chrono>
#include <cstdlib>
#include <string>
#include <utility>

#include "platform/os/thread_pool.h"

namespace platform {
namespace {

/// The selection that the input method owns: "@server=fcitx" for "@im=fcitx".
Atom server_of(::Display* display) {
  const char* modifiers = std::getenv("XMODIFIERS");
  std::string name = modifiers ? modifiers : "";
  // "@im=fcitx@a=b" becomes "fcitx@a=b" here, and the next line cuts it at the '@' to get
  // "@server=fcitx".
  name.erase(0, name.find("@im=") + 4);
  return XInternAtom(display, ("@server=" + name.substr(0, name.find('@'))).c_str(), false);
}

void send(::Display* display, XWindow window, Atom type) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = type;
  event.xclient.format = 32;
  event.xclient.data.l[1] = static_cast<long>(type);  // a property with the rest, which isn't there
  // With an event mask of 0 the X server gives the event to the client that made the window.
  XSendEvent(display, window, false, 0, &event);
}

void remind_later(std::weak_ptr<void> call, XWindow window) {
  pool().run_after(std::chrono::milliseconds(100), [call = std::move(call), window] {
    // The weak pointer doesn't keep the reminder alive. Once it has gone, the next round returns
    // before it arranges another, and the chain ends.
    if (call.expired()) return;
    if (OwnConnection display; display) {
      const Atom server = server_of(display);
      if (XWindow input_method = XGetSelectionOwner(display, server)) {
        send(display, input_method, server);
      } else if (window) {
        send(display, window, XInternAtom(display, "_XIM_PROTOCOL", false));
      }
    }
    remind_later(call, window);
  });
}

}  // namespace

Reminder::Reminder(XWindow window) : call_(std::make_shared<bool>()) {
  remind_later(call_, window);
}

}  // namespace platform
