// What the window's commands do.
#include <fmt/format.h>

#include <utility>

#include "base/result.h"
#include "corvel/backend/far_session.h"
#include "corvel/backend/pane_steps.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

/// Pastes are handled even after the worker was stopped, because each of them must get an answer.
template <class Command>
constexpr bool is_paste = std::is_same_v<Command, FarCommand::PasteText> ||
                          std::is_same_v<Command, FarCommand::PasteImage>;

}  // namespace

// The error that a handler returns is shown to the window here. Handlers that send their own
// answer return success even when they refuse, or the window would hear of it twice.
void FarSession::carry_out(FarCommand command) {
  auto done = dispatch(command);
  if (!done) publisher_.send({SessionEvent::ShowError{std::move(done.error().text)}});
}

Result<> FarSession::dispatch(FarCommand& command) {
  return std::visit(
      [&]<class Command>(Command& what) -> Result<> {
        // The rules belong to the command's type, so what has to happen before a handler is
        // declared with the command and not repeated in each handler.
        constexpr CommandRules rules = Command::rules;
        if (!is_paste<Command> && cancelled_()) return refuse(session_text::not_running);
        if (rules.renews && attached_) attached_->stream().renew_generation();
        // A running switch is failed before the updates are drained, and both come before the
        // handler, which therefore decides on the state they leave.
        if (rules.supersedes) fail_switch("Another session command superseded this switch.");
        if (rules.drains) drain_session_updates();
        return handle(what);
      },
      command.what);
}

// ---- The pane that is shown ----

Result<> FarSession::handle(FarCommand::Input& input) {
  // Input counts only for the pane it was typed into. While a switch is pending, or after another
  // pane has taken its place, it is dropped without an error.
  bool is_meant = attached_ && attached_->key() == input.origin && !pending_;
  if (!is_meant || input.bytes.empty()) return {};
  // An ended terminal takes no input, but on a lost connection we go on, so that the input can be
  // recorded as missing below.
  if (attached_->end_text() && is_connected()) return {};
  Result<> typed = attached_->link().send_input(input.bytes);
  // An error on a living connection is returned and so reaches the user. Only a lost connection
  // gets past this line.
  if (typed || is_connected()) return typed;
  // The window no longer listens to a lost connection. It hears that input is missing when the
  // pane is opened again.
  const ConnectedBrain& brain = *view_->brain();
  brain.resend->record_unrepeatable(input.origin.pane.pane_id, headless::next_input_seq(),
                                    brain.connection->clock().now());
  return {};
}

Result<> FarSession::handle(FarCommand::Report& report) {
  const bool is_meant = attached_ && origin_still_attached(report.origin) && !pending_;
  // A connection that takes nothing any more is about to be noticed.
  if (is_meant) (void)attached_->link().send_report(report.bytes);
  return {};
}

Result<> FarSession::handle(FarCommand::Resize& command) {
  // A window without columns or rows leaves the last usable size in place.
  if (command.size.cols == 0 || command.size.rows == 0) return {};
  size_ = command.size;
  // The pane that is about to be shown must get the new size too. If that fails, the attached pane
  // isn't resized either.
  if (pending_) TRY(pending_->pane->resize(*size_));
  return attached_ ? attached_->resize(*size_) : Result<>();
}

Result<> FarSession::handle(FarCommand::Receipt& receipt) {
  if (!view_ || !origin_still_attached(receipt.origin)) return {};
  // A stamp from an earlier call is refused, and then nothing has changed that would have to be
  // published.
  if (!view_->acknowledge(receipt.origin.pane.pane_id, receipt.stamp)) return {};
  publisher_.publish_meta(*view_, attached_->key());
  publisher_.publish_snapshot(*view_);
  return {};
}

// ---- The list of sessions ----

/// A window that asks for the list while it shows it wants to know whether it is current, so the
/// brain is asked, too.
Result<> FarSession::handle(FarCommand::ClearPending&) {
  // Only a list that is already on screen makes us ask the brain. If subscribing fails, the
  // command ends without a list and without an error from here.
  if (list_shown_ && view_ && !subscribe()) return {};
  list_sessions({});
  return {};
}

Result<> FarSession::handle(FarCommand::NoServer&) {
  return refuse("Choose a paired Headless server first.");
}

Result<> FarSession::handle(FarCommand::SelectByName& command) {
  const ProjectedRow* row = view_ ? view_->find(command.pane_id) : nullptr;
  if (!row) return refuse(session_text::not_running);
  // Switching to the pane that is already on screen would be pointless, so it is only shown again.
  if (!is_shown(*row)) return switch_to_pane(*row, {.tells_failure = true});
  show_again();
  return {};
}

/// The pane that is shown stays until the new one can take its place.
Result<> FarSession::handle(FarCommand::Attach&) {
  if (!view_) return refuse("Not connected.");
  Result<> opened = open_new_terminal();
  // `view_` is looked at once more below because open_new_terminal() can drop the connection.
  if (opened) {
    refresh();
  } else if (view_) {
    publish_session();  // the window must not take the old terminal for the new one
  }
  return opened;
}

Result<> FarSession::open_new_terminal() {
  // A failed subscription is taken as the loss of the connection, before any terminal has been
  // created.
  if (Result<> subscribed = view_->subscribe(); !subscribed) {
    drop_connection(subscribed.error().text);
    return subscribed;
  }
  publish_session();
  // The new terminal goes into the space of the pane on screen. With no pane, or one that has left
  // the session, the space is passed as an empty string.
  const ProjectedRow* beside = attached_ ? view_->find(attached_->pane_id()) : nullptr;
  std::string pane_id = TRY(view_->create_terminal(beside ? beside->space_id : std::string()));
  // Looked up only after the creation, since the new pane can't be among the rows before it.
  const ProjectedRow* row = view_->find(pane_id);
  if (!row) return refuse(session_text::not_running);
  return switch_to_pane(*row, {.tells_failure = true, .is_new_terminal = true});
}

Result<> FarSession::handle(FarCommand::Detach&) {
  release_attached_pane("Detached. The session is still running.");
  return {};
}

Result<> FarSession::handle(FarCommand::ListSessions& command) {
  // Both ways answer with the request's number. A window whose origin is gone gets an empty list
  // with the reason, so it isn't left waiting.
  if (origin_still_attached(command.origin)) {
    publisher_.store_rows(view_->rows(), command.request);
  } else {
    publisher_.send(
        {SessionEvent::JumpListChanged{{}, session_text::origin_gone, command.request}});
  }
  return {};
}

Result<> FarSession::handle(FarCommand::CancelPending& command) {
  // A late cancellation of an older request must not take away the list that a newer one is
  // waiting for.
  if (publisher_.wanted.jump_list == command.request) publisher_.wanted.jump_list.reset();
  return {};
}

static ManageOutcome::Failed not_opened(const ManageRequest& request, std::string_view pane_id,
                                        const std::string& why) {
  // Selecting a pane creates nothing, so only the reason is told. For other requests the text must
  // also say that the pane exists, or the user might create it again.
  if (std::holds_alternative<ManageRequest::SelectPane>(request.what)) return {why};
  return {fmt::format("Панель {} создана, но не открыта. {}", pane_id, why)};
}

/// The window hears of the new session first, then what became of its request, and last of the
/// terminal that comes of it.
Result<> FarSession::handle(FarCommand::Manage& command) {
  const ManageRequest& request = command.request;
  // Stamps must grow: after 5, another 5 or a 4 is ignored without an answer, so a repeated
  // request isn't carried out twice.
  if (last_stamp_ && request.stamp <= *last_stamp_) return {};
  last_stamp_ = request.stamp;
  // This failure stands as the answer when there is no view to work on.
  ManageOutcome outcome{ManageOutcome::Failed{session_text::not_connected}};
  if (view_) {
    outcome = manager_.manage(*view_, request);
    // The user may have closed the very pane that is on screen. It is released before the refresh,
    // so that the refresh doesn't work with a pane that the session no longer has.
    const bool has_closed_it = std::holds_alternative<ManageRequest::ConfirmClose>(request.what) &&
                               attached_ && !view_->find(attached_->pane_id());
    if (has_closed_it) release_attached_pane({});
    refresh();
    if (list_shown_)
      publisher_.publish_projection(view_.get(), {}, SessionPublisher::When::Changed);
  }
  bool is_there = false;
  if (const auto* created = std::get_if<ManageOutcome::Created>(&outcome.what)) {
    fail_switch("Superseded by an explicit session selection.");
    const ProjectedRow* row = view_->find(created->pane_id);
    is_there = row && is_shown(*row);
    // Three ways: the pane is on screen already, its row is known and a switch begins, or the row
    // is missing and the opening is refused.
    Result<> opened = is_there ? Result<>()
                      : row    ? begin_switch(*row, {.tells_failure = true})
                               : refuse(session_text::not_running);
    // Overwrites the success, so that the window gets one answer that tells both what was created
    // and why it isn't shown.
    if (!opened) outcome.what = not_opened(request, created->pane_id, opened.error().text);
  }
  publisher_.send({SessionEvent::TreeFormDone{request.source, std::move(outcome), request.stamp}});
  // The switch was only begun above. It goes on here, after TreeFormDone was sent, which keeps the
  // promised order of events.
  is_there ? show_again() : continue_switch();
  return {};
}

// ---- Showing another pane ----

void FarSession::answer_switch(const ProjectedRow* row, SwitchTerms terms) {
  // The first reason that applies is the one told. A lost origin comes first, and a missing row is
  // blamed only when there is a view that could have had it.
  const char* refusal = nullptr;
  if (terms.origin && !origin_still_attached(*terms.origin)) {
    refusal = session_text::origin_gone;
  } else if (pending_) {
    refusal = "A session switch is already in progress.";
  } else if (!view_) {
    refusal = session_text::not_connected;
  } else if (!row) {
    refusal = session_text::not_running;
  }
  // Every caller must set the request, as it is read without a check. It is copied here because
  // `terms` is moved into the switch below.
  uint64_t request = *terms.request;
  if (refusal) return (void)publisher_.send({SessionEvent::PaneFailed{refusal, request}});

  // The pane is on screen already, so the request is answered at once and no switch starts.
  if (attached_ && row->pane_id == attached_->pane_id()) {
    attached_->show();
    publisher_.send({attached_->opened(request)});
    publisher_.publish_meta(*view_, attached_->key());
    return;
  }
  auto switched = switch_to_pane(*row, std::move(terms));
  // Only a switch that fails at once is answered here. On success this function sends nothing
  // itself.
  if (!switched)
    publisher_.send({SessionEvent::PaneFailed{std::move(switched.error().text), request}});
}

Result<> FarSession::handle(FarCommand::OpenPane& command) {
  // A null row is fine here, because answer_switch() turns it into the fitting refusal.
  answer_switch(view_ ? view_->find(command.pane_id) : nullptr,
                {.request = command.request, .origin = command.origin});
  return {};
}

Result<> FarSession::handle(FarCommand::ActivateServer& command) {
  // Fails a running switch first, where OpenPane would be refused because of it. No origin is
  // given either, so that check is skipped.
  fail_switch("Superseded by another server activation.");
  answer_switch(view_ ? view_->find(command.pane_id) : nullptr, {.request = command.request});
  return {};
}

Result<> FarSession::handle(FarCommand::SwitchSession& command) {
  std::string from = command.origin.pane.pane_id;
  // Quick steps add up: with A on screen and a switch to B pending, another step forward starts at
  // B, not at A. This needs both the number and the origin of the pending switch to match.
  if (pending_ && command.continues && pending_->request == command.continues &&
      pending_->origin == command.origin) {
    from = pending_->pane->pane_id();
    // Without this, answer_switch() would refuse the step because a switch is in progress. `from`
    // is a copy of the id, so it outlives the pending pane.
    pending_.reset();
  }
  answer_switch(step_from(from, command.step),
                {.request = command.request, .origin = command.origin});
  return {};
}

Result<> FarSession::handle(FarCommand::Jump& command) {
  const std::string& from = command.origin.pane.pane_id;
  SwitchTerms terms{.request = command.request, .origin = command.origin};
  switch (command.to) {
    case FarCommand::JumpTo::Next: answer_switch(step_from(from, 1), std::move(terms)); return {};
    case FarCommand::JumpTo::Previous:
      answer_switch(step_from(from, -1), std::move(terms));
      return {};
    case FarCommand::JumpTo::Waiting:
    case FarCommand::JumpTo::NewlyWaiting: break;
  }
  const ProjectedRow* row = next_waiting(from, command.to == FarCommand::JumpTo::NewlyWaiting);
  // Nothing waits here, so the window gets the request back as FocusNextWaiting. With a switch
  // pending or the origin gone, the null row goes on to answer_switch(), which gives the reason.
  if (!row && !pending_ && origin_still_attached(command.origin)) {
    publisher_.send({SessionEvent::FocusNextWaiting{command.request}});
    return {};
  }
  // Set only for these jumps. Next and Previous go to a pane whether or not it waits.
  terms.only_if_waiting = true;
  answer_switch(row, std::move(terms));
  return {};
}

/// Null when the pane isn't there to step from.
const ProjectedRow* FarSession::step_from(std::string_view pane_id, int64_t step) const {
  const ProjectedRow* current = view_ ? view_->find(pane_id) : nullptr;
  if (!current) return nullptr;
  const std::vector<ProjectedRow>& rows = view_->rows();
  std::vector<bool> paused;
  for (const ProjectedRow& row : rows) paused.push_back(is_paused(row));
  // find() points into rows(), so the difference from the first row is the pane's index. `paused`
  // has one flag per row in the same order.
  return &rows[step_unpaused(paused, static_cast<size_t>(current - rows.data()), step)];
}

/// Null when no other pane calls for the user.
const ProjectedRow* FarSession::next_waiting(std::string_view pane_id, bool only_new) const {
  const ProjectedRow* current = view_ ? view_->find(pane_id) : nullptr;
  if (!current) return nullptr;
  const std::vector<ProjectedRow>& rows = view_->rows();
  size_t here = static_cast<size_t>(current - rows.data());
  // Starts behind the current pane and wraps around, without coming back to it: with four rows and
  // `here` at 2, it looks at 3, 0 and 1.
  for (size_t i = 1; i < rows.size(); ++i) {
    const ProjectedRow& row = rows[(here + i) % rows.size()];
    const AttentionEntry* entry = view_->attention().find(row.pane_id);
    // A blocked pane that was seen still needs the user but is no longer open, so only the search
    // for new calls passes it by.
    if (entry && (only_new ? entry->open : entry->needs_you())) return &row;
  }
  return nullptr;
}

// ---- Several connections in one window ----

Result<> FarSession::handle(FarCommand::Refresh&) {
  // Set even without a view, so the wish is remembered when there is nothing to publish yet.
  publisher_.wanted.snapshots = true;
  if (view_) publisher_.publish_snapshot(*view_);
  return {};
}

Result<> FarSession::handle(FarCommand::Supersede&) {
  fail_switch("Superseded by another server switch.");
  return {};
}

Result<> FarSession::handle(FarCommand::Park& command) {
  fail_switch("Parked for another server.");
  publisher_.wanted.jump_list.reset();
  // A pane is worth keeping only while its terminal hasn't ended and the session still lists it.
  bool keeps = command.keep && attached_ && !attached_->end_text() && view_ &&
               view_->find(attached_->pane_id());
  std::vector<std::string> wanted;
  if (keeps) {
    // The id must be read before the next line moves the pane away.
    wanted.push_back(attached_->pane_id());
    warm_.push(std::move(attached_));
  }
  attached_.reset();
  // A parked connection keeps one warm pane at most, whatever the limit. Without `keep`, or with a
  // limit of 0, it keeps none.
  warm_.evict(command.keep && warm_limit_ > 0 ? 1 : 0, wanted);
  if (view_) publisher_.publish_snapshot(*view_);
  return {};
}

Result<> FarSession::handle(FarCommand::KeepWarm& command) {
  warm_limit_ = std::min<uint64_t>(command.wanted, WarmPanes::most);
  // With a pane on screen the ids in the command aren't used. They matter only while nothing is
  // attached.
  if (attached_) {
    refresh_warm_panes();
  } else if (view_) {
    std::vector<std::string> wanted;
    for (std::string& pane_id : command.pane_ids) {
      // Takes the first different ids up to the limit: with 2, the list a, a, b, c gives a and b.
      if (wanted.size() < warm_limit_ && std::ranges::find(wanted, pane_id) == wanted.end())
        wanted.push_back(std::move(pane_id));
    }
    open_warm_panes(wanted);
  }
  return {};
}

Result<> FarSession::handle(FarCommand::SetPaused& command) {
  if (!view_) return {};
  paused_.replace_for(view_->brain()->key, view_->brain()->instance_uuid(), command.tab_ids,
                      command.space_ids);
  // Which panes are paused has just changed, so the choice of warm panes is made anew.
  refresh_warm_panes();
  return {};
}

Result<> FarSession::handle(FarCommand::ResumeOrigin& command) {
  using enum SessionEvent::PauseResult;
  // A pane that has just left the session is shown for another moment.
  if (!origin_still_attached(command.origin) || !view_->find(command.origin.pane.pane_id)) {
    if (view_) tell_paused(None, command.request);
    return {};
  }
  const std::string& source = view_->brain()->key;
  // A copy, because the switch at the end may replace the attached pane while `tab` still refers
  // to this row.
  const ProjectedRow shown = attached_->row;
  // A pane without a tab is paused under its own id.
  const std::string& tab = shown.tab_id.empty() ? shown.pane_id : shown.tab_id;
  // The command is a toggle: a paused tab is resumed and stays on screen.
  if (is_paused(shown)) {
    paused_.resume_tab(source, shown.instance_uuid, shown.space_id, tab, places());
    tell_paused(Resumed, command.request);
    return {};
  }
  // Paused before looking for the next pane, so that the step passes over the other panes of this
  // tab as well.
  paused_.pause_tab(source, shown.instance_uuid, tab);
  const ProjectedRow* next = step_from(shown.pane_id, 1);
  // If even the next pane is paused, no active one is left to show, and the pause is taken back.
  if (is_paused(*next)) {
    paused_.resume_tab(source, shown.instance_uuid, shown.space_id, tab, {});
    tell_paused(LastActiveTab, command.request);
    return {};
  }
  // Told before the switch, so the window learns of the pause even if the switch then fails. Both
  // answers carry the same request.
  tell_paused(Paused, command.request);
  answer_switch(next, {.request = command.request, .origin = command.origin});
  return {};
}

}  // namespace corvel
