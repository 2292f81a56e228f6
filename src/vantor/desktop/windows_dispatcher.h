// Hands work to the main thread, between the messages of its windows, and to the
// thread pool.
#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "platform/desktop/types.h"
#include "vantor/platform/dispatcher.h"

namespace vantor {

class WindowsDispatcher final : public PlatformDispatcher {
 public:
  /// Made on the main thread. `window` gets `run_work_message` with `validation`
  /// when there is work, and calls `run_waiting_work`.
  WindowsDispatcher(platform::HWND window, uint64_t validation)
      : window_(window), validation_(validation) {}

  bool is_main_thread() const override { return std::this_thread::get_id() == main_thread_; }
  void dispatch(Runnable work) override;
  void dispatch_on_main_thread(Runnable work) override;
  void dispatch_after(Duration delay, Runnable work) override;
  Instant now() const override { return std::chrono::steady_clock::now(); }
  void run_main_thread_until(Instant deadline, const std::function<bool()>& done) override;

  /// Runs what waits now, in the order in which it was sent. What that sends waits for the next
  /// call.
  void run_waiting_work();

 private:
  const std::thread::id main_thread_ = std::this_thread::get_id();
  const platform::HWND window_;
  const uint64_t validation_;

  std::mutex lock_;
  std::condition_variable arrived_;
  std::deque<Runnable> waiting_;
  /// A message is on its way to the window.
  std::atomic<bool> woken_ = false;
};

}  // namespace vantor
