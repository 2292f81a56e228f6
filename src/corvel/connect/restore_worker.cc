/*
 * Brings back one remembered terminal on a worker thread. The worker first looks for the
 * terminal's entry in the pool file, then takes the local or the far path, and sends a Failed
 * event if that path reports a failure. Both paths share a deadline 15 seconds after the spawn:
 * the local one asks the clock in its cancel probe, the far one has a timer that revokes the
 * worker's guard.
 */
#include "corvel/connect/restore_worker.h"

#include <atomic>
#include <chrono>
#include <utility>

#include "corvel/connect/dial_gateway.h"
#include "corvel/connect/far_connection.h"
#include "corvel/connect/far_target.h"
#include "corvel/connect/local_attach.h"
#include "corvel/servers/pool_file.h"
#include "corvel/servers/source.h"
#include "platform/os/clock.h"
#include "platform/os/thread_pool.h"

namespace corvel {

namespace {

constexpr char not_restored_text[] = "Не удалось восстановить прежний терминал. Выберите сервер.";

struct Remembered {
  std::string config_dir;
  ResumeBinding binding;
  // May be null; then a lost connection isn't tried again.
  std::shared_ptr<headless::ResendStore> resend;
  // A point in time fixed at the spawn, so that reading the pool file and every retry count
  // against the same 15 seconds.
  base::Instant deadline;
};
using Failure = std::optional<WorkerEvent::Failed>;

/// Where the brain has made way for a newer one, that one may need a moment until it listens.
base::Result<NamedSession> connect_patiently(const Remembered& terminal,
                                             const CancelProbe& cancelled) {
  while (true) {
    auto session = connect_existing_mux(terminal.binding.source, terminal.config_dir, cancelled,
                                        terminal.resend);
    // A session can arrive while its brain is already going away, so it counts only if its
    // connection isn't lost.
    const bool is_there = session && !session->session.view->brain()->connection->is_lost();
    const bool is_upgraded =
        terminal.resend &&
        terminal.resend->in_upgrade_window(terminal.binding.pane, base::Instant::clock::now());
    // Outside the upgrade window the first result stands, good or bad. It can therefore be a
    // session with a lost connection, and callers mustn't take success for a live one.
    if (is_there || !is_upgraded || cancelled()) return session;
    platform::system_clock().sleep(std::chrono::milliseconds(20));
  }
}

// Both return when the terminal's session is over, with what the window must hear if it ended
// badly.

Failure restore_local(const Remembered& terminal, const std::shared_ptr<WorkerState>& state,
                      const base::Sender<WorkerEvent>& events) {
  const auto not_restored = [] { return WorkerEvent::Failed{not_restored_text}; };
  // Stays true once the deadline has passed, which ends both the connecting and the retries.
  auto cancelled = [&] {
    return state->is_cancelled() || std::chrono::steady_clock::now() >= terminal.deadline;
  };
  auto attach = connect_patiently(terminal, cancelled);
  // Asked once more after connecting: a session that arrives in second 16 is given up, because the
  // window has been promised an answer by then.
  if (!attach || cancelled()) return not_restored();
  BrainHandle brain = attach->session.view->brain();
  if (!matches_live_session(terminal.binding, *brain)) {
    brain->connection->shut_down();
    return not_restored();
  }
  // A copy that `attach_local_session` can change through the pointer. If it still holds a value
  // afterwards, the terminal wasn't restored and the fixed text replaces whatever failure came
  // back; if it is empty, the session's own outcome is passed on.
  std::optional<ResumeBinding> binding = terminal.binding;
  Failure failure = attach_local_session(*state, events, *std::move(attach), &binding);
  return binding ? not_restored() : std::move(failure);
}

/// Ends the worker at the deadline, unless somebody has called what this returns.
std::function<void()> revoke_at(base::Instant deadline, const std::shared_ptr<WorkerState>& state) {
  // Timer and returned function share this flag. If the function is called first, the timer finds
  // false and does nothing; if the timer is first, the worker is revoked and a later call changes
  // nothing.
  auto is_awaited = std::make_shared<std::atomic<bool>>(true);
  // Weak, so that a pending timer doesn't keep the state of a finished worker alive.
  std::weak_ptr<WorkerState> worker = state;
  platform::pool().run_after(deadline - std::chrono::steady_clock::now(), [is_awaited, worker] {
    auto state = worker.lock();
    if (state && is_awaited->exchange(false)) state->guard.revoke();
  });
  return [is_awaited] { *is_awaited = false; };
}

Failure restore_far(const Remembered& terminal, const std::shared_ptr<WorkerState>& state,
                    const base::Sender<WorkerEvent>& events) {
  const ResumeBinding& binding = terminal.binding;
  // A fleet place is reached through its parent, so the target and the digest below are the
  // parent's.
  const auto* place = std::get_if<headless::FleetPlace>(&binding.source);
  auto target = find_far_target(terminal.config_dir, place ? *place->parent : binding.source);
  if (!target || server_digest(**target) != binding.binding)
    return WorkerEvent::Failed{not_restored_text};
  auto watcher = watch_far_target(**target, guard_of(state));
  if (!watcher) return WorkerEvent::Failed{not_restored_text};
  // Both must be filled before the route is built, which reads the place back from `state`.
  state->target.fill(*target);
  if (place) state->place.fill({place->route_id, *binding.revision});

  // Building this starts the deadline timer. What `revoke_at` returns goes along as `ready`, by
  // which the connection can call the deadline off.
  FarStart start{.route = place ? route_to_place(*target, {*state->place.get(), {}})
                                : route_to_server(*target),
                 .config_dir = terminal.config_dir,
                 .binding = binding,
                 .resend = terminal.resend,
                 // A window that waits for this terminal takes a status for a failure.
                 .tells_first_try = false,
                 .ready = revoke_at(terminal.deadline, state)};
  Failure failure = run_far_connection(*state, events, std::move(start));
  // Until `keep_reconnecting` is set, a failure means that the terminal never came back, and it
  // gets the one text; later failures keep their own.
  if (failure && !state->keep_reconnecting) failure->text = not_restored_text;
  return failure;
}

void restore(const Remembered& terminal, const std::shared_ptr<WorkerState>& state,
             const base::Sender<WorkerEvent>& events) {
  const ResumeBinding& binding = terminal.binding;
  // Stands unless a path below replaces it, so an unreadable pool file or a missing entry is
  // reported too.
  Failure failure = WorkerEvent::Failed{not_restored_text};
  auto pool = read_pool_file(terminal.config_dir);
  if (pool && matches_entry(binding, binding, pool->entries)) {
    bool is_near = is_local(binding.source);
    failure =
        is_near ? restore_local(terminal, state, events) : restore_far(terminal, state, events);
  }
  if (failure) events.send({*std::move(failure)});
}

}  // namespace

WorkerHandle spawn_restore_worker(std::string config_dir, ResumeBinding binding,
                                  std::shared_ptr<headless::ResendStore> resend) {
  // Taken before `binding` is moved into `terminal`.
  std::string key = local_access_key(binding.source);
  Remembered terminal{std::move(config_dir), std::move(binding), std::move(resend),
                      std::chrono::steady_clock::now() + std::chrono::seconds(15)};
  return start_worker(
      {.thread_name = "corvel-restore", .access_key = std::move(key), .failure = not_restored_text},
      [terminal = std::move(terminal)](const auto& state, const auto& events) {
        restore(terminal, state, events);
      });
}

}  // namespace corvel
