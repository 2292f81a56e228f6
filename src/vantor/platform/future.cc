/*
 * Runs each task in steps on the thread that made it. A wake from any thread changes the state and
 * at most queues a step; the step polls what the task waits for, resumes the suspended coroutine,
 * and drops the task at its end. The list of living tasks owns them, so queued steps hold only
 * weak references.
 */
#include "vantor/platform/future.h"

#include "base/fatal.h"

namespace vantor {

void LocalTasks::close() {
  std::list<std::shared_ptr<LocalTask>> last;
  {
    std::lock_guard held(lock);
    closed = true;
    // Swapped out because `drop` takes the same lock; with `closed` set it leaves the list alone
    // while the loop walks it.
    last.swap(living);
  }
  for (const std::shared_ptr<LocalTask>& task : last) task->drop();
}

void Waker::operator()() const {
  if (auto task = task_.lock()) task->wake();
}

LocalTask::LocalTask(std::shared_ptr<LocalTasks> all, Future<void> root, std::source_location site)
    : all_(std::move(all)), root_(std::move(root)), next_(root_->coroutine_), site_(site) {
  root_->coroutine_.promise().task = this;
}

void LocalTask::start() {
  {
    std::lock_guard lock(all_->lock);
    if (all_->closed) return;
    place_ = all_->living.insert(all_->living.end(), shared_from_this());
  }
  queue();
}

void LocalTask::queue() {
  all_->dispatcher->dispatch_on_main_thread([weak = weak_from_this()] {
    if (auto self = weak.lock()) self->step();
  });
}

void LocalTask::wake() {
  State state = state_.load();
  while (true) {
    if (state == State::Queued || state == State::WokenWhileRunning) return;
    // A wake during a step only leaves a mark, and the step then queues the next one itself, so
    // two never wait at once.
    State next = state == State::Idle ? State::Queued : State::WokenWhileRunning;
    if (state_.compare_exchange_weak(state, next)) break;
  }
  if (state == State::Idle) queue();
}

void LocalTask::cancel() {
  cancelled_ = true;
  wake();
}

void LocalTask::step() {
  if (!root_) return;
  check_thread("polled");
  // Set before polling, so that a wake from here on is noticed below instead of being lost.
  state_ = State::Running;
  if (!cancelled_ && (!wait_ || wait_->poll())) {
    wait_ = nullptr;
    next_.resume();
  }
  if (cancelled_ || root_->coroutine_.done()) {
    drop();
    return;
  }
  // Woken meanwhile: behind the work that waits already.
  State running = State::Running;
  if (!state_.compare_exchange_strong(running, State::Idle)) {
    state_ = State::Queued;
    queue();
  }
}

void LocalTask::drop() {
  if (!root_) return;
  check_thread("dropped");
  // Destroying the coroutines may come back here: there is nothing left to drop then.
  std::optional<Future<void>> root = std::exchange(root_, std::nullopt);
  // Done before taking the lock: destructors in the coroutines may start or drop other tasks,
  // which takes it too.
  root.reset();
  std::lock_guard lock(all_->lock);
  if (!all_->closed) all_->living.erase(place_);
}

void LocalTask::check_thread(const char* what) const {
  if (std::this_thread::get_id() == thread_) return;
  base::fatal("local task {} by a thread that didn't spawn it. Task spawned at {}:{}:{}", what,
              site_.file_name(), site_.line(), site_.column());
}

}  // namespace vantor
