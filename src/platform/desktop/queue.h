// The queue behind GetMessageW. Everything waits here in the order in which it
// came: posted messages, input that becomes a message when its turn comes, and
// notices that the layer itself gives to a window.
#pragma once
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <variant>

#include "platform/desktop/messages.h"
#include "platform/os/wait.h"

namespace platform {

/// Becomes a message when its turn comes; none when there is nothing to tell any more.
using LateMessage = std::move_only_function<std::optional<MSG>()>;
/// Only does something when its turn comes.
LateMessage without_message(std::move_only_function<void()> notice);

class Queue {
 public:
  Queue();

  // Any thread.
  void post(const MSG& message) { append(message); }
  void add(LateMessage message) { append(std::move(message)); }
  void notify(std::move_only_function<void()> notice);
  void wake() { wake_->set(); }
  /// Handed over by a thread that waits for `done`.
  struct Sent {
    MSG message;
    LRESULT result = 0;
    bool done = false;
  };
  /// Waits until the message was handled, or its window is gone.
  void send(Sent& sent);

  // The window thread.
  /// Before everything that waits, but behind what was put here since the last `take`.
  void post_in_front(const MSG& message);
  std::optional<MSG> take();
  /// Gives other threads' messages to `handle`, one after the other.
  void answer_sent(const std::function<LRESULT(const MSG&)>& handle);
  /// The window is gone: nothing more is told to it, and nobody waits for its answer.
  void forget(HWND window);
  const Wake& wake_flag() const { return *wake_; }

 private:
  using Entry = std::variant<MSG, LateMessage>;
  void append(Entry entry);

  std::optional<Wake> wake_;
  std::mutex lock_;
  std::deque<Entry> entries_;
  size_t in_front_ = 0;
  std::deque<Sent*> sent_;
  std::condition_variable answered_;
};

Queue& queue();

/// The thread that has the windows: the first one that made one or asked for a message.
bool on_window_thread();

/// The time that GetMessageTime tells for messages that come up now.
MSG message_now(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

}  // namespace platform
