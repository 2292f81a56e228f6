// Coming back to a terminal: at the start, when its connection broke, and from a machine behind its
// server.
#include <chrono>
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

using namespace std::chrono_literals;

void Corvel::begin_resume(RememberedTerminal remembered, Typing::By list_instead, Window& window,
                          Context& cx) {
  list_instead_ = list_instead;
  memory_.await(std::move(remembered.binding));
  typing_.begin_return(connections_.current().id, cx.app().now());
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
  constexpr char not_restored[] = "Не удалось восстановить прежний терминал. Выберите сервер.";
  PaneSlot* other = connections_.find_other();
  if (!other) return leave_connection(not_restored);
  // Whoever has typed on meanwhile may go on without a look.
  const Typing::By list = typing_.has_queue() ? Typing::By::UnexpectedList : list_instead_;
  // The user goes on where there is a connection.
  forget_terminal();
  typing_.call_off();
  connections_.fail(connections_.current(), not_restored);
  connections_.make_current(*other);
  close_layers();
  show_error(not_restored, cx, list);
}

WayBack Corvel::way_back() const {
  // What a new worker needs to know is kept in the folder.
  if (!config_dir_ && !shown_.is_live()) return WayBack::None;
  return memory_.way_back(connections_.slots(), shown_);
}

bool Corvel::may_return() const {
  return shown_ && way_back() > WayBack::Here && memory_.last()->pane == shown_->key();
}

/// Keys that the broken connection left unconfirmed go along. They are typed on the new one, or the
/// user reads that they may be lost.
void Corvel::reconnect(Typing::By list_instead, Window& window, Context& cx) {
  std::shared_ptr<headless::ResendStore> typed = shown_ ? shown_->brain->resend : nullptr;
  close_layers();
  shown_.clear();
  ResumeBinding terminal = memory_.last()->terminal;
  connections_.make_current(*connections_.slots().find(terminal.source));
  WorkerHandle worker = restore_worker_(*config_dir_, terminal, std::move(typed));
  begin_resume({std::move(terminal), std::move(worker)}, list_instead, window, cx);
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

void Corvel::come_back(std::string notice, Window& window, Context& cx) {
  window.focus(focus_);
  title_ = {};  // the window has had others meanwhile
  if (Palette* palette = palette_.palette()) palette->act({PaletteAction::Focus{Button::Filter}});
  machines_.come_back(std::move(notice), cx);
  cx.notify();
}

}  // namespace corvel
