// Tasks: work whose result arrives later. Foreground tasks are coroutines on the
// main thread, background tasks are plain functions on other threads.
//
//   TaskHandle<int> lines = foreground.spawn([=]() -> Future<int> {
//     co_await background.timer(100ms);
//     co_return co_await background.spawn([=] { return count_lines(path); });
//   });
//
// Dropping a handle cancels its task; `detach` lets it run to its end. A lambda
// given to `spawn` lives as long as the task, with all that it captured.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <source_location>
#include <stop_token>
#include <type_traits>
#include <utility>

#include "base/fatal.h"
#include "vantor/platform/dispatcher.h"
#include "vantor/platform/future.h"

namespace vantor {

namespace detail {

/// Where a task leaves its value for its handle. Main thread only.
template <class T>
struct Outcome {
  std::optional<Stored<T>> value;
  bool finished = false;
  Waker waiting;

  void finish(Stored<T> result) {
    value = std::move(result);
    finished = true;
    std::exchange(waiting, {})();
  }
};

template <class T>
struct Awaited {
  using type = T;
};
template <class T>
struct Awaited<Future<T>> {
  using type = T;
};

/// The root of every foreground task. The body lives in this coroutine's frame.
template <class T, class F>
Future<void> run_body(F body, std::shared_ptr<Outcome<T>> outcome) {
  constexpr bool is_coroutine = !std::is_same_v<std::invoke_result_t<F&>, T>;
  if constexpr (std::is_void_v<T>) {
    if constexpr (is_coroutine) {
      co_await body();
    } else {
      body();
    }
    outcome->finish({});
  } else if constexpr (is_coroutine) {
    outcome->finish(co_await body());
  } else {
    outcome->finish(body());
  }
  co_return;
}

}  // namespace detail

/// A spawned task: awaited for its value, dropped to cancel it, or detached.
/// Belongs to the main thread.
template <class T>
class [[nodiscard]] TaskHandle {
 public:
  TaskHandle() = default;
  TaskHandle(std::shared_ptr<detail::Outcome<T>> outcome, std::move_only_function<void()> cancel)
      : outcome_(std::move(outcome)), cancel_(std::move(cancel)) {}
  TaskHandle(TaskHandle&& other) noexcept { swap(other); }
  TaskHandle& operator=(TaskHandle other) noexcept {
    swap(other);
    return *this;
  }
  ~TaskHandle() {
    if (cancel_ && !outcome_->finished) cancel_();
  }

  /// A task that has ended already.
  static TaskHandle ready(detail::Stored<T> value = {}) {
    auto outcome = std::make_shared<detail::Outcome<T>>();
    outcome->finish(std::move(value));
    return TaskHandle(std::move(outcome), nullptr);
  }

  void detach() {
    cancel_ = nullptr;
    outcome_ = nullptr;
  }
  /// False for a handle without a task.
  explicit operator bool() const { return outcome_ != nullptr; }
  bool is_finished() const { return outcome_ && outcome_->finished; }

  /// Gives the value, once.
  auto operator co_await() {
    struct ForValue final : Wait {
      std::shared_ptr<detail::Outcome<T>> outcome;
      explicit ForValue(std::shared_ptr<detail::Outcome<T>> outcome)
          : outcome(std::move(outcome)) {}

      bool poll() override { return outcome->finished; }
      void listen(Waker waker) override { outcome->waiting = std::move(waker); }
      T await_resume() {
        if (!outcome->value) base::fatal("a task's value was awaited twice");
        [[maybe_unused]] detail::Stored<T> value = std::move(*outcome->value);
        outcome->value.reset();
        if constexpr (!std::is_void_v<T>) return value;
      }
    };
    if (!outcome_) base::fatal("a task handle without a task was awaited");
    return ForValue(outcome_);
  }

 private:
  void swap(TaskHandle& other) noexcept {
    std::swap(outcome_, other.outcome_);
    std::swap(cancel_, other.cancel_);
  }

  std::shared_ptr<detail::Outcome<T>> outcome_;
  std::move_only_function<void()> cancel_;
};

/// Runs coroutines and functions on the main thread, between the messages of the
/// windows. Copies share the same tasks.
class ForegroundExecutor {
 public:
  explicit ForegroundExecutor(std::shared_ptr<PlatformDispatcher> dispatcher)
      : tasks_(std::make_shared<LocalTasks>(std::move(dispatcher))) {}

  /// `body` takes nothing and returns a value or a `Future`.
  template <class F>
  auto spawn(F body, std::source_location site = std::source_location::current()) const {
    using T = typename detail::Awaited<std::invoke_result_t<F&>>::type;
    auto outcome = std::make_shared<detail::Outcome<T>>();
    auto task =
        std::make_shared<LocalTask>(tasks_, detail::run_body<T>(std::move(body), outcome), site);
    task->start();
    return TaskHandle<T>(std::move(outcome), [weak = std::weak_ptr(task)] {
      if (auto task = weak.lock()) task->cancel();
    });
  }
  template <class T>
  TaskHandle<T> spawn(Future<T> future,
                      std::source_location site = std::source_location::current()) const {
    return spawn([future = std::move(future)]() mutable { return std::move(future); }, site);
  }

  /// Destroys every task that hasn't ended and takes no more. For the end of the program.
  void cancel_all() const { tasks_->close(); }

  const std::shared_ptr<PlatformDispatcher>& dispatcher() const { return tasks_->dispatcher; }

 private:
  std::shared_ptr<LocalTasks> tasks_;
};

/// Runs functions on other threads, where they may block. Any thread may spawn;
/// handles are awaited on the main thread.
class BackgroundExecutor {
 public:
  explicit BackgroundExecutor(std::shared_ptr<PlatformDispatcher> dispatcher)
      : dispatcher_(std::move(dispatcher)) {}

  /// `job` takes nothing or a `std::stop_token`, which tells it that its handle was dropped.
  template <class F>
  auto spawn(F job) const {
    if constexpr (std::is_invocable_v<F&, std::stop_token>) {
      return start<std::invoke_result_t<F&, std::stop_token>>(std::move(job));
    } else {
      return start<std::invoke_result_t<F&>>(
          [job = std::move(job)](std::stop_token) mutable { return job(); });
    }
  }

  /// Ends after `delay`; a delay of 0 has ended already.
  TaskHandle<void> timer(Duration delay) const {
    if (delay <= Duration::zero()) return TaskHandle<void>::ready();
    auto outcome = std::make_shared<detail::Outcome<void>>();
    dispatcher_->dispatch_after(delay, [weak = std::weak_ptr(dispatcher_), outcome]() mutable {
      finish_on_main_thread(weak, std::move(outcome), {});
    });
    return TaskHandle<void>(std::move(outcome), nullptr);
  }

  const std::shared_ptr<PlatformDispatcher>& dispatcher() const { return dispatcher_; }

 private:
  // The queued work holds the dispatcher weakly: the dispatcher holds the work.
  template <class T>
  static void finish_on_main_thread(const std::weak_ptr<PlatformDispatcher>& weak,
                                    std::shared_ptr<detail::Outcome<T>> outcome,
                                    std::type_identity_t<detail::Stored<T>> value) {
    auto dispatcher = weak.lock();
    if (!dispatcher) return;
    dispatcher->dispatch_on_main_thread(
        [outcome = std::move(outcome), value = std::move(value)]() mutable {
          outcome->finish(std::move(value));
        });
  }

  template <class T, class F>
  TaskHandle<T> start(F job) const {
    auto outcome = std::make_shared<detail::Outcome<T>>();
    std::stop_source stop;
    dispatcher_->dispatch([weak = std::weak_ptr(dispatcher_), outcome, token = stop.get_token(),
                           job = std::move(job)]() mutable {
      if (token.stop_requested()) return;
      if constexpr (std::is_void_v<T>) {
        job(token);
        finish_on_main_thread(weak, std::move(outcome), {});
      } else {
        finish_on_main_thread(weak, std::move(outcome), job(token));
      }
    });
    return TaskHandle<T>(std::move(outcome), [stop]() mutable { stop.request_stop(); });
  }

  std::shared_ptr<PlatformDispatcher> dispatcher_;
};

}  // namespace vantor
