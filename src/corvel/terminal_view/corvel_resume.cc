// Coming back to a terminal: at the start, and when its connection broke.
#include <chrono>
#include <utility>

#include "corvel/connect/restore_worker.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

using namespace std::chrono_literals;

void Corvel::begin_resume(RememberedTerminal remembered, Window& window, Context& cx) {
  memory_.await(std::move(remembered.binding));
  request_.begin_return(cx.app().now());
  message_.wait("Возвращаемся в терминал…");
  follow_worker(connections_.current(), std::move(remembered.worker), window, cx);
  resume_deadline_ = cx.spawn(
      [](vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
        co_await cx.timer(15s);
        (void)view.update(cx, [](Corvel& self, Context& cx) {
          if (self.memory_.is_awaiting() && !self.shown_) self.fail_resume(cx);
        });
      });
}

void Corvel::fail_resume(Context& cx) {
  leave_connection("Не удалось восстановить прежний терминал. Выберите сервер.", cx);
}

bool Corvel::can_reconnect() const {
  if (!memory_.last() || !config_dir_) return false;
  const PaneSlot* slot = connections_.slots().find(memory_.last()->terminal.source);
  // The palette connects anew, for its list.
  const bool is_lost = shown_ && shown_->brain->connection->is_lost();
  return slot && (is_lost || std::holds_alternative<SlotState::Failed>(slot->state));
}

bool Corvel::brings_terminal_back(const PaneSlot& slot) const {
  if (const auto* connecting = std::get_if<SlotState::Connecting>(&slot.state))
    return shown_ && connecting->brings_terminal_back;
  const SlotState::Connected* session = slot.connected();
  if (!shown_ || !session || session->brain != shown_->brain) return false;
  // One that had ended before has another reason.
  const std::optional<std::string> end = shown_->glass->end_text();
  return !end || *end == session->brain->connection->failure_text();
}

/// What the broken connection left unconfirmed goes along with the new one.
void Corvel::reconnect(Window& window, Context& cx) {
  (void)request_.drop_old_input(cx.app().now());  // the message told of it
  std::shared_ptr<headless::ResendStore> typed = shown_ ? shown_->brain->resend : nullptr;
  close_layers();
  shown_.clear();
  ResumeBinding terminal = memory_.last()->terminal;
  connections_.make_current(*connections_.slots().find(terminal.source));
  WorkerHandle worker = spawn_restore_worker(*config_dir_, terminal, std::move(typed));
  begin_resume({std::move(terminal), std::move(worker)}, window, cx);
  cx.notify();
}

void Corvel::remember_painted_terminal(Context& cx) {
  PaneSlot& slot = connections_.current();
  if (!slot.worker) return;
  auto terminal = resolve_resume_binding(*slot.worker, slot.source, slot.pooled, *shown_->brain,
                                         shown_->row.pane_id);
  if (!terminal) return;
  bool came_back = memory_.is_awaiting();
  base::Result<PoolConfig> pool =
      came_back && config_dir_ ? read_pool_file(*config_dir_) : PoolConfig{};
  if (!pool) pool = PoolConfig{};
  if (!memory_.note_painted({shown_->key(), *std::move(terminal)}, pool->entries))
    return fail_resume(cx);
  if (!came_back) return;
  slot.worker->keep_reconnecting();
  resume_deadline_ = {};
  cx.notify();
}

}  // namespace corvel
