/*
 * Holds a bounded queue of events and one clipboard text under one mutex, and leaves both empty
 * when they are taken.
 */
#include "headless/terminal/terminal_events.h"

#include <utility>

namespace headless {

void TerminalEvents::push(TerminalEvent event) {
  std::lock_guard lock(lock_);
  // Makes room first: of 300 bells the last 256 remain.
  if (events_.size() == most_events) events_.pop_front();
  events_.push_back(std::move(event));
}

std::deque<TerminalEvent> TerminalEvents::take() {
  std::lock_guard lock(lock_);
  return std::exchange(events_, {});
}

void TerminalEvents::clipboard_store(brindle_terminal::ClipboardKind, std::string text) {
  std::lock_guard lock(lock_);
  clipboard_ = std::move(text);
}

std::optional<std::string> TerminalEvents::take_clipboard() {
  std::lock_guard lock(lock_);
  return std::exchange(clipboard_, std::nullopt);
}

}  // namespace headless
