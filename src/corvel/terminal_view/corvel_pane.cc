// Which pane is shown, and messages in its place.
#include <algorithm>
#include <utility>

#include "corvel/settings/paused_tabs.h"
#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/relay.h"
#include "corvel/terminal_view/stand_recorder.h"
#include "vantor/platform/key_present.h"
#include "vantor/platform/receive.h"

namespace corvel {

// The order decides: a remembered terminal goes before a visit, and a visit before the server.
// Only an invitation falls through to the pairing source.
static SourceKind source_of(const Corvel::Start& start) {
  if (start.remembered) return start.remembered->binding.source;
  if (start.visit) return start.visit->source;
  // A server that the user was invited to gets its id with the first connection.
  auto* known = std::get_if<PoolEntry>(&start.server);
  return known ? known->source : headless::FarWss{"pairing"};
}

Corvel::Corvel(Context& cx, Window& window, Start start)
    : window_(window.id),
      config_dir_(std::move(start.config_dir)),
      focus_(cx.app().new_focus_handle()),
      activation_(window.observe_activation(cx.observer(
          [](Corvel& self, Window& window, Context& cx) { self.activation_changed(window, cx); }))),
      connections_(config_dir_, source_of(start), std::move(start.open_worker)),
      memory_(std::move(start.profile)),
      restore_worker_(std::move(start.restore_worker)),
      leave_(std::move(start.leave)),
      settings_(config_dir_),
      pauses_(config_dir_),
      palette_(config_dir_, std::move(start.headless), connections_),
      machines_(connections_, shown_, palette_, std::move(start.steps),
                start.visit ? &*start.visit : nullptr),
      pointer_(shown_, metrics_, std::move(start.open_file)),
      voice_settings_(cx.observe_global<VoiceSettings>([](Corvel&, Context& cx) { cx.notify(); })),
      status_(connections_, shown_, pauses_, machines_, typing_, &Corvel::on_status_click, cx),
      dictation_(connections_, std::move(start.speech), window, cx),
      recorder_(open_stand_recorder()) {
  window.focus(focus_);
  follow_settings(window, cx);
  // Exactly one way in is taken, in the same order as in source_of(). The visit's worker is moved
  // out only here, after the initializer list has handed the visit to machines_.
  if (start.remembered) {
    begin_resume(*std::move(start.remembered), Typing::By::UnexpectedList, window, cx);
  } else if (start.visit) {
    message_.wait("Проверяем машину…");
    follow_worker(connections_.current(), std::move(start.visit->worker), window, cx);
  } else {
    open_server(std::move(start.server), window, cx);
  }
}

// Without a receiver there is nothing to follow. Otherwise each change reloads the settings, and
// the palette and the window hear of it only if reload() reports a difference.
void Corvel::follow_settings(Window& window, Context& cx) {
  base::Receiver<std::monostate> changes = settings_.take_changes();
  if (!changes) return;
  auto reload = [](Corvel& self, std::monostate, Window&, Context& cx) {
    if (self.settings_.reload()) {
      self.palette_news_.tell_settings();
      cx.notify();
    }
    return true;
  };
  settings_changes_ = relay(std::move(changes), *this, window, cx, reload);
}

// ---- Showing a pane ----

void Corvel::apply(SessionEvent::TerminalOpened& opened, Window& window, Context& cx) {
  std::optional<uint64_t> request = opened.request;
  ActivePane pane(std::move(opened));
  if (!accepts(pane, request)) return;
  const bool is_chosen = palette_.awaits(pane.key().pane);
  // An unrequested opening of the glass already shown is no new terminal, so nothing is attached
  // again and the typing state isn't touched, unless the palette was waiting for this pane.
  if (!request && shown_ && shown_->glass == pane.glass) {
    shown_->row = std::move(pane.row);  // only its texts have changed
    if (is_chosen) go_back_to_terminal(window, cx);
    return cx.notify();
  }
  // A lost terminal may come back while the user is on the way to another one. What they have typed
  // still waits for the other.
  const bool is_meant =
      request || is_chosen || !typing_.awaits_another() || typing_.awaits_new_terminal();
  // A copy, because pane is moved into attach_to_pane() and the key is needed after that.
  const PaneKey key = pane.key().pane;
  using Loss = headless::ResendStore::Loss;
  // Taken before pane is moved away. Any loss is noted for this pane, and only Loss::Paste marks a
  // cut paste.
  const Loss loss = pane.brain->resend->take_loss(key.pane_id);
  if (loss != Loss::None) typing_.lose_in(key, {.cuts_paste = loss == Loss::Paste});
  attach_to_pane(std::move(pane), window, cx);
  if (!is_meant) return;
  // front() is asked after attach_to_pane(), which may have closed the layers, so this tells
  // whether the terminal really is in front.
  typing_.arrive(key, !front(), cx.app().now());
  replay_queued_input(cx);
}

// Decides whether an opened terminal may take the place of what is shown. The checks run in order
// and the first that fits settles it. If the shown pane has epoch 3, the same pane unrequested
// with epoch 4 is taken as a comeback, while one with epoch 2 fails that check and the next one,
// which wants the same glass and epoch.
bool Corvel::accepts(const ActivePane& pane, std::optional<uint64_t> request) const {
  if (!pane.still_attached()) return false;
  if (!request && palette_.awaits(pane.key().pane)) return true;
  // The terminal that was lost comes back on another connection.
  if (!request && shown_ && shown_->key().pane == pane.key().pane && shown_->epoch < pane.epoch)
    return true;
  if (!request && shown_) return shown_->glass == pane.glass && shown_->epoch == pane.epoch;
  // Reached with a request or with nothing shown. During a restore a requested terminal is
  // refused, and an unrequested one must have its stream attached and be the one that memory_
  // awaits.
  if (memory_.is_awaiting())
    return !request && pane.glass->attached_stream() && memory_.is_awaited(pane);
  return (!request && !palette_.palette()) || typing_.matches(request);
}

void Corvel::attach_to_pane(ActivePane pane, Window& window, Context& cx) {
  pointer_.leave();
  // A terminal that was asked for before the user opened a list comes behind that, and so does a
  // lost one that is back.
  const bool stays_behind =
      jump_.is_open() || (palette_.palette() && !palette_.awaits(pane.key().pane));
  // Moves pane away, so stays_behind has to be worked out before this.
  shown_.show(std::move(pane));
  if (const Palette* palette = palette_.palette(); palette && !stays_behind) {
    std::string notice = palette->folder_notice();
    if (!notice.empty()) flash_notice(std::move(notice), cx);
  }
  if (!stays_behind) {
    close_layers();
  } else if (palette_.palette() && palette_.palette()->server() != connections_.current().id) {
    // The palette still works with another server than the current one, so it is told of the
    // server itself and not just of the list.
    palette_news_.tell_server();
  } else {
    palette_news_.tell_servers();
  }
  next_.keep_warm();
  machines_.follow(cx);
  if (!stays_behind) machines_.stay();
  pointer_.forget_wheel();
  // A terminal that stays behind must not take the keyboard from the list in front of it, nor may
  // one take it while machines_ is waiting.
  if (!machines_.is_waiting() && !stays_behind) window.focus(focus_);
  sync_screen_from_terminal(ShownPane::Look::Always, cx);
  cx.notify();
}

// is_live() has to come before the glass is reached through shown_.
bool Corvel::can_type_into_pane() const {
  return !front() && shown_.is_live() && shown_->glass->attached_stream();
}

// ---- Its screen ----

void Corvel::apply(SessionEvent::TerminalChanged&, Window&, Context& cx) {
  sync_screen_from_terminal(ShownPane::Look::IfChanged, cx);
}

void Corvel::sync_screen_from_terminal(ShownPane::Look when, Context& cx) {
  // A layer that fills the window hides the terminal, so the look is skipped. That is why ways
  // back to the terminal sync with Look::Always.
  if (!shown_ || (front() && front()->fills_window())) return;
  ShownPane::News news = shown_.look(when);
  status_.count_lines(cx);
  if (news.is_other_screen) {
    vantor::key_present::mark_echo();
    if (recorder_) recorder_->scan(shown_.screen().content.rows);
    cx.notify();
  }
  if (!news.changes) return;
  // Comes before the check for errors, so a copy still reaches the clipboard when the same look
  // brought an error.
  if (auto copied = shown_->terminal().events().take_clipboard())
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(*std::move(copied)));
  // Only the first error is told. The input is marked as lost before show_error() may open the
  // palette.
  if (news.changes->errors.empty()) return;
  typing_.lose_in(shown_->key().pane, {});
  show_error(news.changes->errors.front().text(), cx, Typing::By::UnexpectedList);
}

// ---- What lies in front ----

Layer* Corvel::front() const {
  // The order of layers_ is the order of precedence: if two are open, the earlier one counts as
  // the front.
  auto open = std::ranges::find_if(layers_, &Layer::is_open);
  return open == layers_.end() ? nullptr : *open;
}

void Corvel::close_layers() {
  // Closed layers are called too, so close() must bear that.
  for (Layer* layer : layers_) layer->close();
  composition_.clear();
  shelf_.dismiss();
}

void Corvel::show_error(std::string text, Context& cx, Typing::By list, SlotId lost) {
  // A terminal that is being restored comes, or fails with a text of its own.
  if (memory_.is_awaiting() && !shown_) return;
  if (typing_.awaits_another()) typing_.give_up();
  auto tell = [text = std::move(text), lost](Corvel& self, Context& cx) {
    self.palette_.palette()->show_list_error(text, lost);
    cx.notify();
  };
  if (palette_.palette()) return tell(*this, cx);
  // Opening the palette needs a Window, which this method isn't given, so a deferred call finds it
  // by id. The view is held weakly, as either may be gone by then.
  cx.app().defer([view = cx.weak(), window = window_, list, lost, tell](vantor::App& app) {
    (void)app.update_window(window, [&](Window& window, vantor::App& app) {
      (void)view.update(app, [&](Corvel& self, Context& cx) {
        // Where no server is left, the palette tells how the search for this one goes.
        PaneSlot* missed = self.connections_.find(lost);
        if (missed && !self.connections_.find_connected()) self.connections_.make_current(*missed);
        // Does nothing if the palette has been opened meanwhile; the error is still told there.
        self.open_palette_by_itself(list, window, cx);
        tell(self, cx);
      });
    });
  });
}

void Corvel::open_palette_by_itself(Typing::By list, Window& window, Context& cx) {
  if (palette_.palette()) return;
  put_palette(Page::Sessions, window, cx);
  typing_.interrupt(list);
}

void Corvel::put_message(std::string text, Context& cx) {
  typing_.interrupt(Typing::By::Message);
  pointer_.leave();
  close_layers();
  message_.show(std::move(text));
  cx.notify();
}

// ---- The answers to a message ----

void Corvel::go_back_to_terminal(Window& window, Context& cx) {
  const WayBack way = way_back();
  if (way == WayBack::None) return cancel_connection(window, cx);
  // Read before call_off() below can end that wait.
  const bool was_leaving = typing_.awaits_another();
  // What was typed is kept only if it already waits for this return and no steps are queued with
  // it.
  if (!typing_.awaits_return() || typing_.has_steps()) typing_.call_off();
  typing_.turn();
  if (way == WayBack::Restore) return reconnect(Typing::By::List, window, cx);
  close_layers();
  if (way == WayBack::Here) {
    typing_.arrive(shown_->key().pane, true, cx.app().now());
    // Its worker may be in another pane by now, where nobody would see what is typed.
    if (was_leaving) open_pane_of(next_.here(), cx);
  } else {
    // Both dereferences count on way_back() picking these ways only when there is a last terminal
    // whose source still has a slot.
    const PaneSlot& lost = *connections_.slots().find(memory_.last()->terminal.source);
    if (way == WayBack::OpenPane) {
      open_pane_of({lost.id, memory_.last()->terminal.pane}, cx);
    } else {
      connections_.make_current(lost);
      machines_.follow(cx);
      typing_.begin_return(lost.id, cx.app().now());
    }
  }
  sync_screen_from_terminal(ShownPane::Look::Always, cx);
  cx.notify();
}

void Corvel::open_new_terminal(Window& window, Context& cx) {
  close_layers();
  shown_.clear();
  // The wait begins before the send, so the request is already expected when an answer comes. If
  // Attach can't be sent, a connection is opened and the wait stands.
  typing_.begin_new_terminal(connections_.current().id, cx.app().now());
  status_.expect_late(cx);
  if (connections_.send({FarCommand::Attach{}}) != Connections::Sent::Yes)
    open_connection(connections_.current(), window, cx);
  cx.notify();
}

void Corvel::forget_terminal() {
  memory_.forget();
  resume_deadline_ = {};
  shown_.clear();
}

void Corvel::leave_connection(std::string text) {
  forget_terminal();
  connections_.current().reset();
  typing_.call_off();
  // Asked after call_off(). A loss is added only to a text that isn't empty, so
  // leave_for_servers(), which passes none, leaves without mentioning it.
  const bool has_lost = typing_.has_lost() || typing_.take_untold_loss();
  if (has_lost && !text.empty()) text = with_lost_input(std::move(text));
  leave_.send(std::move(text));
}

void Corvel::cancel_connection(Window&, Context& cx) {
  // Going back to the previous machine comes first; the window leaves for the servers only if
  // there is none to go back to.
  if (!machines_.go_back({})) leave_for_servers(cx);
}

void Corvel::leave_for_servers(Context& cx) {
  leave_connection({});
  // The disk may be slow, and nobody waits for it.
  cx.app()
      .spawn([saved = memory_.save_servers_list(),
              leave = leave_](vantor::AsyncContext) -> vantor::Future<void> {
        // No answer counts as a failed save. The task holds its own copy of leave_ and never
        // touches the view, so it can outlive it.
        std::optional<bool> is_saved = co_await vantor::next(saved);
        if (!is_saved.value_or(false))
          leave.send("Не удалось сохранить выход. Проверьте доступ к профилю.");
      })
      .detach();
}

}  // namespace corvel
