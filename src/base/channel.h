// Values from many threads to one. A channel holds up to `capacity` values;
// with a capacity of 0 a value changes hands only while the receiver waits for
// it; an unbounded one never makes a sender wait.
//
//   auto [sender, receiver] = base::channel<Event>(64);
//
// It is closed for the receiver when the last sender is gone and the queue is
// empty, and for the senders when the receiver is gone.
#pragma once
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <expected>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <utility>

#include "base/instant.h"

namespace base {

enum class ChannelStatus { Done, Closed, TimedOut };

inline constexpr size_t unbounded = std::numeric_limits<size_t>::max();

namespace detail {

template <class T>
struct ChannelState {
  explicit ChannelState(size_t capacity) : capacity(capacity) {}

  const size_t capacity;
  std::mutex lock;
  std::condition_variable arrived;
  std::condition_variable has_room;
  std::deque<T> queue;
  size_t senders = 0;
  size_t waiting = 0;  // receivers that wait for a value
  bool receiver_gone = false;
  /// Shared, so that a send that takes it along allocates nothing.
  std::shared_ptr<const std::function<void()>> waker;

  bool room() const { return queue.size() < (capacity == 0 ? waiting : capacity); }

  /// Waits on `condition` until `ready`, at most until the deadline if there is one.
  template <class Ready>
  static bool wait(std::condition_variable& condition, std::unique_lock<std::mutex>& held,
                   const Instant* deadline, Ready ready) {
    // Whoever only tries must not pay for a trip into the system.
    if (deadline && *deadline <= Instant::clock::now()) return false;
    if (deadline) return condition.wait_until(held, *deadline, ready);
    condition.wait(held, ready);
    return true;
  }
};

}  // namespace detail

/// The sending end; copies send into the same channel. Any thread may use it.
template <class T>
class Sender {
 public:
  Sender() = default;
  explicit Sender(std::shared_ptr<detail::ChannelState<T>> state) : state_(std::move(state)) {
    enter();
  }
  Sender(const Sender& other) : state_(other.state_) { enter(); }
  Sender(Sender&& other) noexcept = default;
  Sender& operator=(Sender other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~Sender() { leave(); }

  explicit operator bool() const { return state_ != nullptr; }

  // Whatever is not sent is left in `value`.
  ChannelStatus send(T&& value) const { return send(std::move(value), nullptr); }
  ChannelStatus send_until(T&& value, Instant deadline) const {
    return send(std::move(value), &deadline);
  }
  /// `TimedOut` when there is no room now.
  ChannelStatus try_send(T&& value) const { return send_until(std::move(value), Instant{}); }

 private:
  void enter() {
    if (!state_) return;
    std::lock_guard lock(state_->lock);
    ++state_->senders;
  }

  void leave() {
    if (!state_) return;
    std::shared_ptr<const std::function<void()>> waker;
    {
      std::lock_guard lock(state_->lock);
      if (--state_->senders > 0) return;
      state_->arrived.notify_all();
      waker = state_->waker;
    }
    if (waker) (*waker)();
  }

  ChannelStatus send(T&& value, const Instant* deadline) const {
    std::shared_ptr<const std::function<void()>> waker;
    {
      std::unique_lock lock(state_->lock);
      auto ready = [&] { return state_->receiver_gone || state_->room(); };
      if (!ready() && !state_->wait(state_->has_room, lock, deadline, ready))
        return ChannelStatus::TimedOut;
      if (state_->receiver_gone) return ChannelStatus::Closed;
      state_->queue.push_back(std::move(value));
      state_->arrived.notify_one();
      waker = state_->waker;
    }
    if (waker) (*waker)();
    return ChannelStatus::Done;
  }

  std::shared_ptr<detail::ChannelState<T>> state_;
};

/// The receiving end, for one thread at a time.
template <class T>
class Receiver {
 public:
  using Received = std::expected<T, ChannelStatus>;

  Receiver() = default;
  explicit Receiver(std::shared_ptr<detail::ChannelState<T>> state) : state_(std::move(state)) {}
  Receiver(Receiver&&) noexcept = default;
  Receiver& operator=(Receiver&& other) noexcept {
    if (this != &other) {
      close();
      state_ = std::move(other.state_);
    }
    return *this;
  }
  ~Receiver() { close(); }

  explicit operator bool() const { return state_ != nullptr; }

  Received recv() const { return recv(nullptr); }
  Received recv_until(Instant deadline) const { return recv(&deadline); }
  /// `TimedOut` when nothing is there now.
  Received try_recv() const { return recv_until(Instant{}); }

  /// `waker` is called after every arrival and at the closing, on the sender's
  /// thread and without a lock: for receivers that don't wait in a thread.
  void set_waker(std::function<void()> waker) const {
    auto shared = waker ? std::make_shared<const std::function<void()>>(std::move(waker)) : nullptr;
    std::lock_guard lock(state_->lock);
    state_->waker.swap(shared);  // the old one goes after the lock
  }

  /// Refuses further values and drops those that nobody took.
  void close() {
    if (!state_) return;
    std::deque<T> dropped;  // destroyed after the lock is released
    {
      std::lock_guard lock(state_->lock);
      state_->receiver_gone = true;
      state_->waker = nullptr;
      dropped.swap(state_->queue);
      state_->has_room.notify_all();
    }
    state_.reset();
  }

 private:
  Received recv(const Instant* deadline) const {
    std::unique_lock lock(state_->lock);
    auto ready = [&] { return !state_->queue.empty() || state_->senders == 0; };
    if (!ready()) {
      ++state_->waiting;
      if (state_->capacity == 0) state_->has_room.notify_one();
      bool came = state_->wait(state_->arrived, lock, deadline, ready);
      --state_->waiting;
      if (!came) return std::unexpected(ChannelStatus::TimedOut);
    }
    if (state_->queue.empty()) return std::unexpected(ChannelStatus::Closed);
    T value = std::move(state_->queue.front());
    state_->queue.pop_front();
    state_->has_room.notify_one();
    return value;
  }

  std::shared_ptr<detail::ChannelState<T>> state_;
};

template <class T>
std::pair<Sender<T>, Receiver<T>> channel(size_t capacity) {
  auto state = std::make_shared<detail::ChannelState<T>>(capacity);
  return {Sender<T>(state), Receiver<T>(state)};
}

}  // namespace base
