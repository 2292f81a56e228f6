// What a terminal has to say besides its screen, until its owner takes it.
#pragma once
#include <deque>
#include <mutex>
#include <string>
#include <variant>

#include "brindle_terminal/listener.h"
#include "ondrel_vt/shadow_event.h"

namespace headless {

struct Bell {
  friend bool operator==(const Bell&, const Bell&) = default;
};
/// A program put a text into the clipboard.
struct ClipboardStore {
  std::string text;
  friend bool operator==(const ClipboardStore&, const ClipboardStore&) = default;
};
using TerminalEvent = std::variant<Bell, ClipboardStore, ondrel_vt::Attention,
                                   ondrel_vt::Notification, ondrel_vt::ContextReport>;

/// Any thread may use it; it has a lock of its own, inside the terminal's. Nobody has to
/// take the events: only the newest are kept, and of the clipboard's texts the last one.
class TerminalEvents final : public brindle_terminal::TermListener {
 public:
  static constexpr size_t most_events = 256;

  void push(TerminalEvent event);
  /// Oldest first.
  std::deque<TerminalEvent> take();

  void bell() override { push(Bell{}); }
  void clipboard_store(brindle_terminal::ClipboardKind, std::string text) override {
    push(ClipboardStore{std::move(text)});
  }

 private:
  std::mutex lock_;
  std::deque<TerminalEvent> events_;
};

}  // namespace headless
