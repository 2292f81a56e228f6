#include "corvel/connect/restore_worker.h"

#include <chrono>
#include <utility>

#include "corvel/connect/local_attach.h"
#include "corvel/servers/pool_file.h"

namespace corvel {

namespace {

constexpr char not_restored_text[] = "Не удалось восстановить прежний терминал. Выберите сервер.";

/// Returns when the terminal's session is over, with what the window must hear if it ended badly.
std::optional<WorkerEvent::Failed> restore(const std::string& config_dir,
                                           std::optional<ResumeBinding> binding,
                                           std::shared_ptr<headless::ResendStore> resend,
                                           WorkerState& state,
                                           const base::Sender<WorkerEvent>& events,
                                           base::Instant deadline) {
  const auto not_restored = [] { return WorkerEvent::Failed{not_restored_text}; };
  auto pool = read_pool_file(config_dir);
  if (!pool || !matches_entry(*binding, *binding, pool->entries)) return not_restored();
  auto cancelled = [&] {
    return state.is_cancelled() || std::chrono::steady_clock::now() >= deadline;
  };
  auto attach = connect_existing_mux(binding->source, config_dir, cancelled, std::move(resend));
  if (!attach || cancelled()) return not_restored();
  BrainHandle brain = attach->session.view->brain();
  if (!matches_live_session(*binding, *brain)) {
    brain->connection->shut_down();
    return not_restored();
  }
  auto failure = attach_local_session(state, events, *std::move(attach), &binding);
  return binding ? not_restored() : std::move(failure);
}

}  // namespace

WorkerHandle spawn_restore_worker(std::string config_dir, ResumeBinding binding,
                                  std::shared_ptr<headless::ResendStore> resend) {
  auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(15);
  std::string key = local_access_key(binding.source);
  auto run = [config_dir = std::move(config_dir), binding = std::move(binding),
              resend = std::move(resend), deadline](const auto& state, const auto& events) {
    auto failure = restore(config_dir, binding, resend, *state, events, deadline);
    if (failure && !state->is_cancelled()) events.send({*std::move(failure)});
  };
  return start_worker(
      {.thread_name = "corvel-restore", .access_key = std::move(key), .failure = not_restored_text},
      std::move(run));
}

}  // namespace corvel
