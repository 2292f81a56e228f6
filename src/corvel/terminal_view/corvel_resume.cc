// The terminal that the next start comes back to.
//
// A terminal that is being restored is only believed once its first screen was painted and it
// turned out to be the one that was left. From then on every pane that is shown is remembered.
#include <chrono>
#include <utility>

#include "corvel/connect/restore_worker.h"
#include "corvel/profile/warn.h"
#include "corvel/servers/pool_file.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

using namespace std::chrono_literals;

void Corvel::begin_resume(RememberedTerminal remembered, Window& window, Context& cx) {
  pending_resume_ = std::move(remembered.binding);
  follow_worker(current_slot(), std::move(remembered.worker), window, cx);
  resume_deadline_ = cx.spawn(
      [](vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
        co_await cx.timer(15s);
        (void)cx.update([&](vantor::App& app) {
          return view.update(app, [](Corvel& self, Context& cx) {
            if (self.pending_resume_ && !self.active_) self.fail_resume(cx);
          });
        });
      });
}

void Corvel::fail_resume(Context& cx) {
  leave_connection("Не удалось восстановить прежний терминал. Выберите сервер.", cx);
}

/// The connection broke, and the terminal may run on without it.
bool Corvel::can_reconnect() const {
  return remembered_ && config_dir_ &&
         std::holds_alternative<SlotState::Failed>(current_slot().state);
}

void Corvel::reconnect(Window& window, Context& cx) {
  notice_.reset();
  active_.reset();
  ResumeBinding terminal = remembered_->terminal;
  WorkerHandle worker = spawn_restore_worker(*config_dir_, terminal);
  begin_resume({std::move(terminal), std::move(worker)}, window, cx);
  cx.notify();
}

bool Corvel::has_to_remember() const {
  return pending_resume_ || !remembered_ || remembered_->pane != active_->key();
}

/// The pane that was just painted.
void Corvel::remember_active_terminal(Context& cx) {
  PaneSlot& slot = current_slot();
  if (!slot.worker) return;
  auto shown = resolve_resume_binding(*slot.worker, slot.source, slot.pooled, *active_->brain,
                                      active_->row.pane_id);
  if (!shown) return;
  if (!pending_resume_) {
    if (!save_last_active(*shown)) warn("could not remember the active terminal");
    remembered_ = {active_->key(), *std::move(shown)};
    return;
  }

  base::Result<PoolConfig> pool =
      config_dir_ ? read_pool_file(*config_dir_) : base::fail(base::ErrorKind::NotFound, "");
  if (!pool || !matches_entry(*pending_resume_, *shown, pool->entries)) return fail_resume(cx);
  remembered_ = {active_->key(), *std::move(shown)};
  slot.worker->keep_reconnecting();
  pending_resume_.reset();
  resume_deadline_ = {};
  cx.notify();
}

bool Corvel::save_last_active(const headless::LastActive& what) {
  if (!profile_) return true;
  profile_->last_active.claim_or_warn();
  return profile_->last_active.save_checked(what).has_value();
}

}  // namespace corvel
