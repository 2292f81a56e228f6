/*
 * Plays the source's side of an XDND drag: enter, a position for each place, then drop or leave.
 * After each position and after the drop it waits for the window's answer, and meanwhile serves
 * the data through `SelectionSource`, since the window may ask for it before it answers.
 */
#include "platform/desktop/robot/drag_source.h"

#include <X11/Xlib.h>
#include <poll.h>

#include <array>
#include <chrono>
#include <optional>

#include "platform/desktop/robot/selection_source.h"

namespace platform::robot {
namespace {

using namespace std::chrono_literals;

class Source {
 public:
  explicit Source(const Drag& drag)
      : drag_(drag),
        display_(open_display()),
        source_(display_, "XdndSelection", {{drag.type, drag.data}}, drag.piece_size) {}
  ~Source() { XCloseDisplay(display_); }

  DragAnswers perform() {
    DragAnswers answers;
    // The top byte of the first value is the protocol version, 5. The type stands in the first of
    // three places for types, and the other two stay 0.
    send("XdndEnter", {5l << 24, static_cast<long>(atom(drag_.type)), 0, 0});
    for (auto [x, y] : drag_.places) {
      // Both coordinates share one value: x = 10 and y = 20 give 10 * 65536 + 20 = 655380.
      send("XdndPosition",
           {0, long{x} << 16 | y, CurrentTime, static_cast<long>(atom("XdndActionCopy"))});
      std::optional<XClientMessageEvent> status = wait_for("XdndStatus");
      // Without an answer the drag ends here, so `accepted` may be shorter than `places`.
      if (!status) return answers;
      answers.accepted.push_back(status->data.l[1] & 1);
    }
    // The last place decides: where the window refused, the drag leaves even if `drops` is set.
    if (!drag_.drops || !answers.accepted.back()) {
      send("XdndLeave", {});
      XSync(display_, False);
      return answers;
    }
    send("XdndDrop", {0, static_cast<long>(drag_.dropped_at), 0, 0});
    std::optional<XClientMessageEvent> finished = wait_for("XdndFinished");
    answers.finished = finished.has_value();
    // Bit 0 tells whether the window took the drop. Without an answer `taken` stays false.
    answers.taken = finished && (finished->data.l[1] & 1);
    return answers;
  }

 private:
  Atom atom(const std::string& name) { return XInternAtom(display_, name.c_str(), False); }

  void send(const char* message, std::array<long, 4> values) {
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = drag_.over;
    event.xclient.message_type = atom(message);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(source_.window());
    // The values start at `data.l[1]`, because `data.l[0]` names the source's window in each of
    // these messages.
    for (size_t i = 0; i < values.size(); ++i) event.xclient.data.l[i + 1] = values[i];
    XSendEvent(display_, drag_.over, False, 0, &event);
  }

  /// Gives the data to whoever asks meanwhile.
  std::optional<XClientMessageEvent> wait_for(const char* message) {
    auto deadline = std::chrono::steady_clock::now() + 10s;
    while (std::chrono::steady_clock::now() < deadline) {
      // XPending also sends off what is still buffered, and finds events that Xlib has already
      // read, which poll can't see.
      while (XPending(display_)) {
        XEvent event;
        XNextEvent(display_, &event);
        source_.handle(event);
        if (event.type == ClientMessage && event.xclient.message_type == atom(message))
          return event.xclient;
      }
      pollfd entry{ConnectionNumber(display_), POLLIN, 0};
      // Wakes at least every 100 ms to look at the deadline.
      poll(&entry, 1, 100);
    }
    return std::nullopt;
  }

  const Drag& drag_;
  Display* display_;
  SelectionSource source_;
};

}  // namespace

DragAnswers perform(const Drag& drag) {
  return Source(drag).perform();
}

}  // namespace platform::robot
