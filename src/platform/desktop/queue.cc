/*
 * Holds what is meant for the window thread in two lines under one lock: `entries_` for what
 * nobody waits for, `sent_` for messages whose sender sleeps until `done`. `take` empties the
 * first, `answer_sent` the second. Both call foreign code with the lock released, so that it may
 * use the queue itself.
 */
#include "platform/desktop/queue.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <thread>
#include <utility>

#include "base/fatal.h"

namespace platform {

LateMessage without_message(std::move_only_function<void()> notice) {
  return [notice = std::move(notice)]() mutable -> std::optional<MSG> {
    notice();
    return std::nullopt;
  };
}

Queue::Queue() {
  base::Result<Wake> wake = Wake::create();
  if (!wake) base::fatal("no room for the message queue: {}", wake.error().text);
  wake_ = std::move(*wake);
}

void Queue::append(Entry entry) {
  {
    std::lock_guard held(lock_);
    entries_.push_back(std::move(entry));
  }
  if (!on_window_thread()) wake();
}

void Queue::post_in_front(const MSG& message) {
  std::lock_guard held(lock_);
  // `in_front_` counts the entries at the head that came this way, and `take` lowers it. So they
  // keep their order: with 2 of them still waiting, the next goes to index 2.
  entries_.emplace(entries_.begin() + static_cast<std::ptrdiff_t>(in_front_++), message);
}

void Queue::notify(std::move_only_function<void()> notice) {
  add(without_message(std::move(notice)));
}

std::optional<MSG> Queue::take() {
  while (true) {
    Entry entry;
    {
      std::lock_guard held(lock_);
      if (entries_.empty()) return std::nullopt;
      entry = std::move(entries_.front());
      entries_.pop_front();
      if (in_front_ > 0) --in_front_;
    }
    if (auto* message = std::get_if<MSG>(&entry)) return *message;
    if (std::optional<MSG> message = std::get<LateMessage>(entry)()) return message;
  }
}

void Queue::send(Sent& sent) {
  std::unique_lock held(lock_);
  sent_.push_back(&sent);
  wake();
  // The wait gives up the lock, which `answer_sent` needs. On the window thread this would wait
  // for itself.
  answered_.wait(held, [&] { return sent.done; });
}

void Queue::answer_sent(const std::function<LRESULT(const MSG&)>& handle) {
  std::unique_lock held(lock_);
  while (!sent_.empty()) {
    Sent* sent = sent_.front();
    // Taken out before the call, so that a nested `answer_sent` doesn't handle it again.
    sent_.pop_front();
    held.unlock();
    LRESULT result = handle(sent->message);
    held.lock();
    sent->result = result;
    sent->done = true;
    answered_.notify_all();
  }
}

void Queue::forget(HWND window) {
  std::lock_guard held(lock_);
  std::erase_if(entries_, [&](const Entry& entry) {
    auto* message = std::get_if<MSG>(&entry);
    // Late messages stay, since their window isn't known before they are called.
    return message && message->hwnd == window && message->message != WM_QUIT;
  });
  in_front_ = 0;
  std::erase_if(sent_, [&](Sent* sent) {
    if (sent->message.hwnd != window) return false;
    // The sender wakes with the result it started with, 0 by default.
    sent->done = true;
    return true;
  });
  answered_.notify_all();
}

Queue& queue() {
  static Queue& one = *new Queue;  // other threads may still post while the program ends
  return one;
}

bool on_window_thread() {
  static const std::thread::id thread = std::this_thread::get_id();
  return std::this_thread::get_id() == thread;
}

}  // namespace platform
