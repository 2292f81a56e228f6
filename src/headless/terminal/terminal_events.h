// What a terminal has to say besides its screen, until its owner takes it.
#pragma once
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "brindle_terminal/listener.h"
#include "ondrel_vt/shadow_event.h"

namespace headless {

struct Bell {
  friend bool operator==(const Bell&, const Bell&) = default;
};
using TerminalEvent =
    std::variant<Bell, ondrel_vt::Attention, ondrel_vt::Notification, ondrel_vt::ContextReport>;

/// Any thread may use it; it has a lock of its own, inside the terminal's. Nobody has to
/// take the events: only the newest are kept.
class TerminalEvents final : public brindle_terminal::TermListener {
 public:
  static constexpr size_t most_events = 256;

  void push(TerminalEvent event);
  /// Oldest first.
  std::deque<TerminalEvent> take();
  /// The last text that a program put into the clipboard, once.
  std::optional<std::string> take_clipboard();

  void bell() override { push(Bell{}); }
  void clipboard_store(brindle_terminal::ClipboardKind, std::string text) override;

 private:
  std::mutex lock_;
  std::deque<TerminalEvent> events_;
  std::optional<std::string> clipboard_;
};

}  // namespace headless
