/*
 * Hands pane events to listeners over channels. Each publish_ method gives publish() a function
 * that builds its event; publish() picks the pane's listeners under a shared lock, sends without
 * it, and takes the exclusive lock just to drop those whose channel didn't take the event. count_
 * follows the list's size, so that has_listener() and publish() can return without locking while
 * the list is empty.
 */
#include "headless/mux/pane_listeners.h"

#include <algorithm>
#include <mutex>

namespace headless {

PaneListenerRegistry& pane_listeners() {
  // Never destroyed: panes may still publish at exit.
  static PaneListenerRegistry& registry = *new PaneListenerRegistry;
  return registry;
}

void PaneListenerRegistry::add(TerminalBackend backend, std::string pane_id,
                               base::Sender<PaneEvent> events, base::Sender<std::monostate> wake) {
  // Shared, because a publisher may still be sending to the listener after another thread took it
  // off the list.
  auto listener = std::make_shared<PaneListener>(std::move(backend), std::move(pane_id),
                                                 std::move(events), std::move(wake));
  std::lock_guard lock(lock_);
  listeners_.push_back(std::move(listener));
  count_ = listeners_.size();
}

bool PaneListenerRegistry::has_listener(const TerminalBackend& backend,
                                        std::string_view pane_id) const {
  if (count_ == 0) return false;
  std::shared_lock lock(lock_);
  return std::ranges::any_of(
      listeners_, [&](const auto& listener) { return listener->hears(backend, pane_id); });
}

/// Sends without a lock, so that whoever is woken may use the registry.
template <class MakeEvent>
void PaneListenerRegistry::publish(const TerminalBackend& backend, std::string_view pane_id,
                                   MakeEvent make_event) {
  if (count_ == 0) return;
  std::vector<std::shared_ptr<PaneListener>> hearing;
  {
    std::shared_lock lock(lock_);
    std::ranges::copy_if(listeners_, std::back_inserter(hearing),
                         [&](const auto& listener) { return listener->hears(backend, pane_id); });
  }
  if (hearing.empty()) return;
  // Built once, and only when somebody hears it, so the bytes are copied a single time however
  // many listeners there are.
  const PaneEvent event = make_event();
  // Takes out whoever got the event, which leaves those to drop. The event goes before the wake,
  // so a woken receiver finds it. A wake that fails doesn't count against the listener.
  std::erase_if(hearing, [&](const auto& listener) {
    bool sent = listener->events.try_send(PaneEvent(event)) == base::ChannelStatus::Done;
    if (sent && listener->wake) listener->wake.try_send({});
    return sent;
  });
  if (hearing.empty()) return;
  std::lock_guard lock(lock_);
  // Compares pointers, not pane ids, so a listener added for the same pane in the meantime stays.
  // One that another thread dropped already is simply not found.
  std::erase_if(listeners_, [&](const auto& listener) {
    return std::ranges::find(hearing, listener) != hearing.end();
  });
  count_ = listeners_.size();
}

// Copies the bytes, since the caller's view may not outlast the queued event.
static PaneEvent::Bytes share(std::string_view bytes) {
  return std::make_shared<const std::string>(bytes);
}

void PaneListenerRegistry::publish_output(const TerminalBackend& backend, std::string_view pane_id,
                                          uint64_t epoch, uint64_t change, std::string_view bytes,
                                          bool flushed) {
  publish(backend, pane_id,
          [&] { return PaneEvent{PaneEvent::Output{epoch, change, share(bytes), flushed}}; });
}

void PaneListenerRegistry::publish_screen(const TerminalBackend& backend, std::string_view pane_id,
                                          uint64_t epoch, uint64_t change, uint16_t cols,
                                          uint16_t rows, std::string_view bytes) {
  publish(backend, pane_id,
          [&] { return PaneEvent{PaneEvent::Screen{epoch, change, cols, rows, share(bytes)}}; });
}

void PaneListenerRegistry::publish_size(const TerminalBackend& backend, std::string_view pane_id,
                                        uint64_t epoch, uint64_t change, uint16_t cols,
                                        uint16_t rows) {
  publish(backend, pane_id, [&] { return PaneEvent{PaneEvent::Size{epoch, change, cols, rows}}; });
}

void PaneListenerRegistry::publish_ended(const TerminalBackend& backend, std::string_view pane_id,
                                         uint64_t epoch) {
  publish(backend, pane_id, [&] { return PaneEvent{PaneEvent::Ended{epoch}}; });
}

}  // namespace headless
