/*
 * Offers data on the CLIPBOARD selection from a thread with its own connection to the display.
 * `hang` and `go_on` flip an atomic flag that the thread looks at before each event.
 */
#include "platform/desktop/robot/clipboard_owner.h"

#include <poll.h>

#include <atomic>
#include <thread>

#include "platform/desktop/robot/selection_source.h"

namespace platform::robot {

struct ClipboardOwner::Program {
  explicit Program(std::vector<Offer> offers)
      : display(open_display()), source(display, "CLIPBOARD", std::move(offers)) {
    XSync(display, False);
  }
  ~Program() {
    thread.request_stop();
    // The thread uses the display, so it has to end before the connection is closed.
    thread.join();
    XCloseDisplay(display);
  }

  void run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      while (!hangs && XPending(display)) {
        XEvent event;
        XNextEvent(display, &event);
        source.handle(event);
      }
      pollfd entry{ConnectionNumber(display), POLLIN, 0};
      // While it hangs, poll gets no descriptor and just sleeps for 20 ms; unread requests would
      // otherwise make it return at once. They stay on the connection until `go_on`.
      poll(&entry, hangs ? 0 : 1, 20);
    }
  }

  ::Display* const display;
  SelectionSource source;
  std::atomic<bool> hangs = false;
  // Declared last, because the thread starts at once and uses the members above.
  std::jthread thread{[this](const std::stop_token& stop) { run(stop); }};
};

ClipboardOwner::ClipboardOwner(std::vector<Offer> offers)
    : program_(std::make_unique<Program>(std::move(offers))) {}

ClipboardOwner::~ClipboardOwner() = default;

void ClipboardOwner::hang() {
  program_->hangs = true;
}

void ClipboardOwner::go_on() {
  program_->hangs = false;
}

}  // namespace platform::robot
