#include "vantor/desktop/windows_dispatcher.h"

#include "platform/os/thread_pool.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

void WindowsDispatcher::dispatch(Runnable work) {
  platform::pool().run(std::move(work));
}

void WindowsDispatcher::dispatch_after(Duration delay, Runnable work) {
  platform::pool().run_after(delay, std::move(work));
}

void WindowsDispatcher::dispatch_on_main_thread(Runnable work) {
  {
    std::lock_guard held(lock_);
    waiting_.push_back(std::move(work));
  }
  arrived_.notify_one();
  if (woken_.exchange(true)) return;
  // Without the message the next sender has to try again.
  if (!log_failure(platform::PostMessageW(window_, run_work_message, validation_, 0)))
    woken_ = false;
}

void WindowsDispatcher::run_waiting_work() {
  // First of all, so that work sent from now on gets a message of its own.
  woken_ = false;
  std::deque<Runnable> work;
  {
    std::lock_guard held(lock_);
    work.swap(waiting_);
  }
  for (Runnable& run : work) run();
}

void WindowsDispatcher::run_main_thread_until(Instant deadline, const std::function<bool()>& done) {
  while (!done()) {
    Runnable work;
    {
      std::unique_lock held(lock_);
      if (!arrived_.wait_until(held, deadline, [&] { return !waiting_.empty(); })) return;
      work = std::move(waiting_.front());
      waiting_.pop_front();
    }
    work();
    if (now() >= deadline) return;
  }
}

}  // namespace vantor
