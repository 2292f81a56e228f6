/*
 * Keeps main-thread and background work in two first-in, first-out queues and delayed work in a
 * map sorted by due time, and runs all of it on the thread that steps the dispatcher.
 */
#include "vantor/platform/fake/fake_dispatcher.h"

#include <algorithm>

namespace vantor {

void FakeDispatcher::dispatch(Runnable work) {
  std::lock_guard lock(lock_);
  background_.push_back(std::move(work));
}

void FakeDispatcher::dispatch_on_main_thread(Runnable work) {
  std::lock_guard lock(lock_);
  main_.push_back(std::move(work));
}

void FakeDispatcher::dispatch_after(Duration delay, Runnable work) {
  std::lock_guard lock(lock_);
  timers_.emplace(now_ + delay, std::move(work));
}

bool FakeDispatcher::run_first_of(std::deque<Runnable>& queue) {
  Runnable work;
  {
    std::lock_guard lock(lock_);
    if (queue.empty()) return false;
    work = std::move(queue.front());
    queue.pop_front();
  }
  // Called after the lock is released, since the work may dispatch more and one thread can't take
  // `lock_` twice.
  work();
  return true;
}

bool FakeDispatcher::run_one() {
  return run_first_of(main_);
}

void FakeDispatcher::run() {
  // A background job runs when the main queue is empty, and the main queue is tried again after
  // each job.
  while (run_first_of(main_) || run_first_of(background_)) {
  }
}

void FakeDispatcher::advance(Duration time) {
  Instant end = now_ + time;
  run();
  // Work started by a timer can set new timers; those due by `end` run in this same call.
  while (Runnable work = take_timer(end)) {
    work();
    run();
  }
  now_ = end;
}

Runnable FakeDispatcher::take_timer(Instant end) {
  std::lock_guard lock(lock_);
  if (timers_.empty() || timers_.begin()->first > end) return nullptr;
  auto first = timers_.extract(timers_.begin());
  // A timer whose due time is already past must not turn the clock back.
  now_ = std::max(now_, first.key());
  return std::move(first.mapped());
}

void FakeDispatcher::run_main_thread_until(Instant deadline, const std::function<bool()>& done) {
  run();
  while (!done() && now_ < deadline) {
    Instant next = timers_.empty() ? deadline : std::min(deadline, timers_.begin()->first);
    advance(next - now_);
  }
}

}  // namespace vantor
