// Coroutines of the main thread. A function that waits returns a `Future`:
//
//   Future<int> count_lines(BackgroundExecutor background, std::string path) {
//     std::string text = co_await background.spawn([path] { return read(path); });
//     co_return std::ranges::count(text, '\n');
//   }
//
// Nothing happens until another coroutine awaits it or an executor spawns it
// (executor.h). Arguments are taken by value; no reference into the application
// state is held across a `co_await`.
#pragma once
#include <atomic>
#include <coroutine>
#include <exception>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <source_location>
#include <thread>
#include <type_traits>
#include <utility>

#include "vantor/platform/dispatcher.h"

namespace vantor {

class LocalTask;

/// Wakes a suspended task: it goes to the end of the main thread's queue. Any
/// thread may call it, also too often or too late.
class Waker {
 public:
  Waker() = default;
  explicit Waker(std::weak_ptr<LocalTask> task) : task_(std::move(task)) {}
  void operator()() const;

 private:
  std::weak_ptr<LocalTask> task_;
};

/// Base of everything that a task can wait for besides another coroutine.
class Wait {
 public:
  bool await_ready() { return poll(); }
  template <class Promise>
  bool await_suspend(std::coroutine_handle<Promise> coroutine);

  /// Whether it has come. Called on the main thread, again after each wake.
  virtual bool poll() = 0;

 protected:
  ~Wait() = default;
  /// `poll` said no: call the waker once it may say yes.
  virtual void listen(Waker waker) = 0;
};

namespace detail {

struct Nothing {};
template <class T>
using Stored = std::conditional_t<std::is_void_v<T>, Nothing, T>;

struct PromiseBase {
  LocalTask* task = nullptr;
  std::coroutine_handle<> caller = std::noop_coroutine();

  struct BackToCaller {
    bool await_ready() noexcept { return false; }
    template <class Promise>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> coroutine) noexcept {
      return coroutine.promise().caller;
    }
    void await_resume() noexcept {}
  };

  std::suspend_always initial_suspend() noexcept { return {}; }
  BackToCaller final_suspend() noexcept { return {}; }
  [[noreturn]] void unhandled_exception() noexcept { std::terminate(); }
};

template <class T>
struct Promise : PromiseBase {
  std::optional<T> value;
  template <class U>
  void return_value(U&& result) {
    value.emplace(std::forward<U>(result));
  }
  T take() { return std::move(*value); }
};

template <>
struct Promise<void> : PromiseBase {
  void return_void() noexcept {}
  void take() noexcept {}
};

}  // namespace detail

/// What a coroutine gives to its caller. Destroying it destroys the coroutine.
template <class T>
class [[nodiscard]] Future {
 public:
  struct promise_type : detail::Promise<T> {
    Future get_return_object() {
      return Future(std::coroutine_handle<promise_type>::from_promise(*this));
    }
  };

  Future(Future&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
  Future& operator=(Future&& other) noexcept {
    std::swap(coroutine_, other.coroutine_);
    return *this;
  }
  ~Future() {
    if (coroutine_) coroutine_.destroy();
  }

  bool await_ready() const noexcept { return false; }
  template <class Promise>
  std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> caller) {
    coroutine_.promise().task = caller.promise().task;
    coroutine_.promise().caller = caller;
    return coroutine_;
  }
  T await_resume() { return coroutine_.promise().take(); }

 private:
  friend class LocalTask;
  explicit Future(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

  std::coroutine_handle<promise_type> coroutine_;
};

/// The tasks of the main thread that have not ended.
struct LocalTasks {
  explicit LocalTasks(std::shared_ptr<PlatformDispatcher> dispatcher)
      : dispatcher(std::move(dispatcher)) {}

  /// Destroys them all and takes no more.
  void close();

  const std::shared_ptr<PlatformDispatcher> dispatcher;
  std::mutex lock;  // for the members below
  std::list<std::shared_ptr<LocalTask>> living;
  bool closed = false;
};

/// A spawned coroutine with those that it awaits. Runs in steps on the thread
/// that spawned it, and is destroyed there.
class LocalTask : public std::enable_shared_from_this<LocalTask> {
 public:
  LocalTask(std::shared_ptr<LocalTasks> all, Future<void> root, std::source_location site);

  /// Adds it to the living tasks and queues its first step.
  void start();
  void wake();
  /// Any thread: the coroutines are destroyed by the task's next step, none of them runs again.
  void cancel();
  /// Destroys the coroutines now.
  void drop();

  void suspend_at(std::coroutine_handle<> coroutine, Wait& wait) {
    next_ = coroutine;
    wait_ = &wait;
  }

 private:
  enum class State { Idle, Queued, Running, WokenWhileRunning };

  void queue();
  void step();
  void check_thread(const char* what) const;

  std::shared_ptr<LocalTasks> all_;
  std::list<std::shared_ptr<LocalTask>>::iterator place_;
  std::optional<Future<void>> root_;
  std::coroutine_handle<> next_;
  Wait* wait_ = nullptr;
  std::atomic<State> state_ = State::Queued;
  std::atomic<bool> cancelled_ = false;
  std::thread::id thread_ = std::this_thread::get_id();
  std::source_location site_;
};

template <class Promise>
bool Wait::await_suspend(std::coroutine_handle<Promise> coroutine) {
  LocalTask& task = *coroutine.promise().task;
  listen(Waker(task.weak_from_this()));
  if (poll()) return false;  // it came in between
  task.suspend_at(coroutine, *this);
  return true;
}

}  // namespace vantor
