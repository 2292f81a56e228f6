#include "headless/terminal/terminal_events.h"

#include <utility>

namespace headless {

void TerminalEvents::push(TerminalEvent event) {
  std::lock_guard lock(lock_);
  if (std::holds_alternative<ClipboardStore>(event)) {
    std::erase_if(events_,
                  [](const auto& old) { return std::holds_alternative<ClipboardStore>(old); });
  }
  if (events_.size() == most_events) events_.pop_front();
  events_.push_back(std::move(event));
}

std::deque<TerminalEvent> TerminalEvents::take() {
  std::lock_guard lock(lock_);
  return std::exchange(events_, {});
}

}  // namespace headless
