#include "platform/os/thread_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "base/channel.h"
#include "base/fatal.h"
#include "base/log.h"
#include "base/thread.h"

namespace platform {

using base::Instant;
using namespace std::chrono_literals;

std::atomic<Pool*> Pool::in_force = nullptr;

/// Shared by the pool, its workers and its keeper, the thread that hands over
/// delayed work and adds workers while none of them gets on.
struct ThreadPool::State : std::enable_shared_from_this<State> {
  static constexpr auto patience = 10ms;
  static constexpr auto idle_time = 10s;

  std::mutex lock;
  std::condition_variable work_arrived;
  std::condition_variable plans_changed;
  std::condition_variable thread_left;
  std::deque<Work> queue;
  std::multimap<Instant, Work> delayed;
  size_t threads = 0;
  size_t idle = 0;
  uint64_t begun = 0;
  bool stopping = false;

  // The keeper looks at the queue again and again while there is work in it.
  bool keeper_watches = false;
  uint64_t begun_at_look = 0;
  Instant next_look;

  /// Up to this many workers start at once, more only when all are stuck.
  const size_t quick_threads = std::max(8u, 2 * std::thread::hardware_concurrency());

  // The functions below are called with the lock held.

  void enqueue(Work work) {
    queue.push_back(std::move(work));
    if (queue.size() <= idle) {
      work_arrived.notify_one();
    } else if ((threads > quick_threads || !start_worker()) && !keeper_watches) {
      plans_changed.notify_one();
    }
  }

  /// Without room for a thread the work waits, and the keeper tries again.
  bool start_worker() {
    auto worker = base::Thread::start("corvel-pool", [self = shared_from_this()] { self->work(); });
    if (!worker) {
      base::log(base::LogLevel::Warn, "platform::os::thread_pool", "{}", worker.error().text);
      return false;
    }
    worker->detach();
    ++threads;
    return true;
  }

  /// Adds workers when work waits and none was begun since the last look. Gives
  /// the time of the next one.
  Instant look_at_queue() {
    bool saw_work = std::exchange(keeper_watches, !queue.empty());
    if (!keeper_watches) return Instant::max();
    Instant now = Instant::clock::now();
    if (!saw_work || begun != begun_at_look) {
      begun_at_look = begun;
      next_look = now + patience;
    } else if (now >= next_look) {
      size_t missing = std::min(queue.size(), quick_threads);
      while (missing > 0 && start_worker()) --missing;
      next_look = now + patience;
    }
    return next_look;
  }

  void leave() {
    --threads;
    thread_left.notify_all();
  }

  // The bodies of the threads.

  void work() {
    std::unique_lock held(lock);
    auto has_work = [&] { return stopping || !queue.empty(); };
    while (true) {
      ++idle;
      bool stays = work_arrived.wait_for(held, idle_time, has_work) && !stopping;
      --idle;
      if (!stays) return leave();
      Work next = std::move(queue.front());
      queue.pop_front();
      ++begun;
      held.unlock();
      next();
      next = nullptr;  // what it holds may take long to go
      held.lock();
    }
  }

  void keep() {
    std::unique_lock held(lock);
    while (!stopping) {
      while (!delayed.empty() && delayed.begin()->first <= Instant::clock::now()) {
        enqueue(std::move(delayed.extract(delayed.begin()).mapped()));
      }
      Instant wake = look_at_queue();
      if (!delayed.empty()) wake = std::min(wake, delayed.begin()->first);
      if (wake == Instant::max()) {
        plans_changed.wait(held);
      } else {
        plans_changed.wait_until(held, wake);
      }
    }
    leave();
  }
};

ThreadPool::ThreadPool() : state_(std::make_shared<State>()) {
  state_->threads = 1;
  auto keeper = base::Thread::start("corvel-pool-keeper", [state = state_] { state->keep(); });
  if (!keeper) base::fatal("cannot start the thread pool: {}", keeper.error().text);
  keeper->detach();
}

ThreadPool::~ThreadPool() {
  std::deque<Work> dropped;
  std::multimap<Instant, Work> dropped_later;
  std::unique_lock held(state_->lock);
  state_->stopping = true;
  dropped.swap(state_->queue);
  dropped_later.swap(state_->delayed);
  state_->work_arrived.notify_all();
  state_->plans_changed.notify_all();
  state_->thread_left.notify_all();
  state_->thread_left.wait(held, [&] { return state_->threads == 0; });
  held.unlock();  // before the dropped work goes, which may call the pool
}

void ThreadPool::run(Work work) {
  std::lock_guard held(state_->lock);
  state_->enqueue(std::move(work));
}

void ThreadPool::run_after(std::chrono::nanoseconds delay, Work work) {
  // A delay beyond any lifetime must not overflow into the past.
  Instant due = Instant::clock::now() + std::min<std::chrono::nanoseconds>(delay, 24h * 365 * 100);
  std::lock_guard held(state_->lock);
  state_->delayed.emplace(due, std::move(work));
  state_->plans_changed.notify_one();
}

Pool& pool() {
  if (Pool* stand_in = Pool::in_force) return *stand_in;
  static ThreadPool& real = *new ThreadPool;  // never destroyed: work may still run at exit
  return real;
}

}  // namespace platform
