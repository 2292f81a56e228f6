/*
 * Puts the errors of requests into words and brings each reply to the one who waits for it. add()
 * hands out a number and the receiving end of a channel, whose sender stays in a table under that
 * number; deliver() uses the sender once, and forget() and end() drop it, which closes the
 * channel. One mutex guards the table, the counter and the end flag.
 */
#include "headless/mux/requests.h"

#include <fmt/format.h>

namespace headless {

static std::string text_of(const RequestError::Remote& remote) {
  return remote.error.text();
}
static std::string text_of(const RequestError::Unreadable& reply) {
  return reply.text;
}
static std::string text_of(const RequestError::NotAsked& request) {
  return fmt::format("{} could not be asked: {}", request.method, request.text);
}
static std::string text_of(const RequestError::TimedOut& request) {
  return fmt::format("the brain did not answer {} within {} ms", request.method,
                     request.timeout.count());
}
static std::string text_of(const RequestError::NotAnswered& request) {
  return fmt::format("{} was not answered: {}", request.method, request.text);
}

std::string RequestError::text() const {
  // The overload is picked by type, so a new alternative of the variant needs its own text_of() to
  // compile.
  return std::visit([](const auto& error) { return text_of(error); }, what);
}

PendingRequest PendingReplies::add(std::string_view method, std::chrono::milliseconds timeout) {
  auto [sender, receiver] = base::channel<mux_proto::Response>(1);
  std::lock_guard lock(lock_);
  uint64_t id = ++last_id_;
  // After the end the sender isn't stored and goes away with this call, so the receiver finds its
  // channel closed instead of waiting for the deadline.
  if (!ended_) waiting_.emplace(id, std::move(sender));
  return {id, std::string(method), timeout, base::Instant::clock::now() + timeout,
          std::move(receiver)};
}

void PendingReplies::forget(uint64_t id) {
  std::lock_guard lock(lock_);
  waiting_.erase(id);
}

// Replies are sent, and channels closed, outside the lock: that may run code of
// the one who waits.

void PendingReplies::deliver(mux_proto::Response response) {
  base::Sender<mux_proto::Response> waiting;
  {
    std::lock_guard lock(lock_);
    auto found = waiting_.find(response.id);
    if (found == waiting_.end()) return;
    waiting = std::move(found->second);
    waiting_.erase(found);
  }
  // There is room for the one reply, so this doesn't wait.
  waiting.try_send(std::move(response));
}

void PendingReplies::end() {
  // Declared before the lock, and so destroyed after it is released: the channels close only then.
  std::unordered_map<uint64_t, base::Sender<mux_proto::Response>> waiting;
  std::lock_guard lock(lock_);
  ended_ = true;
  waiting.swap(waiting_);
}

}  // namespace headless
