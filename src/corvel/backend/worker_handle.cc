/*
 * Starts a detached thread for a worker's body and returns the handle that shares its state and
 * receives its events. The guard is registered before the thread starts. Without a thread, the
 * same channel delivers Failed instead.
 */
#include "corvel/backend/worker_handle.h"

#include "base/thread.h"

namespace corvel {

WorkerHandle start_worker(WorkerStart start, WorkerBody body) {
  auto state = std::make_shared<WorkerState>();
  if (!start.access_key.empty())
    register_access_guard({state, &state->guard}, std::move(start.access_key));
  auto [events, receiver] = base::channel<WorkerEvent>(base::unbounded);
  auto thread = base::Thread::start(
      std::move(start.thread_name),
      [state, events, body = std::move(body)]() mutable { body(state, events); });
  if (thread) {
    thread->detach();
  } else {
    events.send({WorkerEvent::Failed{std::move(start.failure)}});
  }
  return {std::move(state), std::move(receiver)};
}

}  // namespace corvel
