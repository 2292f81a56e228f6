#include "corvel/backend/far_session.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "corvel/backend/pane_steps.h"

namespace corvel {

using base::Result;

FarSession::FarSession(OpenedSession session, base::Sender<SessionEvent> events,
                       CancelProbe cancelled, std::shared_ptr<SessionBell> bell)
    : view_(std::move(session.view)),
      updates_(std::move(session.updates)),
      cancelled_(std::move(cancelled)),
      bell_(std::move(bell)),
      publisher_(view_->brain()->key, std::move(events)) {
  updates_.set_waker([bell = bell_] { bell->ring(); });
}

bool FarSession::is_connected() const {
  return view_ && view_->brain()->connection->is_open();
}

FarSession::Carried FarSession::carry() const {
  Carried carried;
  if (!view_) return carried;
  carried.row = attached_ && !list_shown_ ? std::optional(attached_->row) : returning_;
  carried.attention = view_->attention();
  const ConnectedBrain& brain = *view_->brain();
  carried.resend = brain.resend;
  if (!is_connected() && !brain.connection->is_upgrading())
    carried.resend->mark_closed_broken(brain.connection->clock().now());
  return carried;
}

// ---- How a session begins ----

void FarSession::resume(const Carried& carried) {
  if (carried.attention) view_->take_over(*carried.attention);
  if (!carried.row) return list_sessions({});
  if (carried.row->instance_uuid != view_->brain()->instance_uuid())
    return list_sessions(session_text::other_instance);
  returning_ = carried.row;
  auto opened = switch_to_pane(*carried.row, {.tells_failure = true});
  if (!opened) list_sessions(std::move(opened.error().text));
}

bool FarSession::open_remembered(std::string_view pane_id) {
  const ProjectedRow* row = view_->find(pane_id);
  return row && switch_to_pane(*row, {});
}

void FarSession::list_sessions(std::string note) {
  list_shown_ = true;
  returning_.reset();
  publisher_.publish_projection(view_.get(), std::move(note), SessionPublisher::When::Always);
}

// ---- Switching ----

bool FarSession::origin_still_attached(const ActivePaneKey& origin) const {
  return attached_ && attached_->key() == origin && is_connected() && !attached_->end_text();
}

Result<> FarSession::switch_to_pane(const ProjectedRow& row, SwitchTerms terms) {
  TRY(begin_switch(row, std::move(terms)));
  continue_switch();
  return {};
}

Result<> FarSession::begin_switch(const ProjectedRow& row, SwitchTerms terms) {
  if (!view_) return base::fail(base::ErrorKind::NotConnected, session_text::not_connected);
  terms.pane = warm_.take(row.pane_id);
  if (!terms.pane) {
    terms.pane = TRY(SessionPane::open(view_->brain(), row, size_, OpenFor::Showing, bell_,
                                       publisher_.events()));
  }
  pending_ = std::move(terms);
  return {};
}

bool FarSession::is_shown(const ProjectedRow& row) const {
  return attached_ && attached_->pane_id() == row.pane_id && !attached_->end_text();
}

/// The pane is shown already, but the window has the list in front and waits for an answer.
void FarSession::show_again() {
  list_shown_ = false;
  publisher_.send({attached_->opened({})});
}

/// Hands the new pane to the window once it has its first screen: nobody could type into it before.
void FarSession::continue_switch() {
  if (!pending_ || !is_connected() || end_switch_if_settled()) return;
  if (auto failure = switch_failure()) {
    bool tells = pending_->tells_failure;
    fail_switch(*failure);
    if (!tells) return;
    if (!attached_) return list_sessions(std::move(*failure));
    publisher_.send({SessionEvent::ShowError{std::move(*failure)}});
  } else if (pending_->pane->is_attached()) {
    pending_->pane->row = *view_->find(pending_->pane->pane_id());
    install_attached_pane(*std::exchange(pending_, {}));
  }
}

std::optional<std::string> FarSession::switch_failure() const {
  if (pending_->origin && !origin_still_attached(*pending_->origin))
    return session_text::origin_gone;
  std::optional<std::string> end = pending_->pane->end_text();
  if (end && !end->empty()) return end;
  if (end || !view_ || !view_->find(pending_->pane->pane_id())) return session_text::not_running;
  return {};
}

/// Somebody else has answered the pane that the user was to be taken to.
bool FarSession::end_switch_if_settled() {
  if (!pending_->only_if_waiting || !view_) return false;
  const AttentionEntry* entry = view_->attention().find(pending_->pane->pane_id());
  if (entry && entry->needs_you()) return false;
  publisher_.send({SessionEvent::FocusWaitingPane{pending_->request.value_or(0)}});
  pending_.reset();
  return true;
}

void FarSession::fail_switch(std::string reason) {
  if (pending_ && pending_->request)
    publisher_.send({SessionEvent::PaneFailed{std::move(reason), *pending_->request}});
  pending_.reset();
}

void FarSession::install_attached_pane(PendingSwitch arrived) {
  leave_attached_pane();
  attached_ = std::move(arrived.pane);
  returning_.reset();
  attached_->show();
  if (size_) (void)attached_->resize(*size_);  // a broken connection is noticed elsewhere
  list_shown_ = false;
  publisher_.send({attached_->opened(arrived.request)});
  publisher_.publish_meta(*view_, attached_->key());
  refresh_warm_panes();
}

void FarSession::leave_attached_pane() {
  // The window looks at the old pane until it has heard of the new one.
  constexpr std::chrono::seconds farewell{1};
  if (attached_) warm_.linger(std::move(attached_), std::chrono::steady_clock::now() + farewell);
  departure_.reset();
}

/// A shell that ends is told of twice: its stream ends, and the brain's session loses the pane.
/// The first to come waits a moment for the other, so that the user gets a reason and a list
/// that is true.
void FarSession::check_attached_pane() {
  constexpr std::chrono::milliseconds patience{250};
  // A lost connection ends every pane, and is told of as such.
  if (!attached_ || !is_connected()) return;
  std::optional<std::string> end = attached_->end_text();
  bool is_gone = !view_->find(attached_->pane_id());
  if (!end && !is_gone) return departure_.reset();
  base::Instant now = std::chrono::steady_clock::now();
  if (!departure_) departure_ = now + patience;
  if (!(end && is_gone) && now < *departure_) return;
  release_attached_pane(end ? fmt::format("Session detached: {}", *end)
                            : session_text::not_running);
}

void FarSession::release_attached_pane(std::string note) {
  const bool is_replaced = pending_ && !pending_->request;  // by what the user waits for
  if (!is_replaced) fail_switch(note.empty() ? session_text::origin_gone : note);
  warm_.clear();
  attached_.reset();
  departure_.reset();
  if (!is_replaced) list_sessions(std::move(note));
}

// ---- News ----

void FarSession::look_after_panes() {
  if (!bell_->take_panes_changed()) return;
  keep_house();
  continue_switch();
}

void FarSession::keep_house() {
  check_attached_pane();
  warm_.keep_house(std::chrono::steady_clock::now());
}

bool FarSession::apply_session_update() {
  if (!view_) return false;
  auto update = updates_.try_recv();
  if (!update) return false;
  std::visit([this](auto& news) { apply(std::move(news)); }, update->what);
  return true;
}

void FarSession::drain_session_updates() {
  while (apply_session_update()) {
  }
}

void FarSession::apply(SessionUpdate::State state) {
  auto replaced = view_->replace(std::move(state.data));
  if (replaced) return refresh();
  // A state that can't be read changes nothing: the next one may be readable.
  if (replaced.error() == foreign_session()) drop_connection(session_text::other_instance);
}

void FarSession::apply(SessionUpdate::Delta delta) {
  auto applied = view_->apply(delta.data);
  if (!applied) {
    publisher_.send({SessionEvent::ShowError{std::move(applied.error().text)}});
  } else if (*applied == SessionView::Applied::Change) {
    refresh();
  } else if (*applied == SessionView::Applied::OutOfSequence) {
    (void)subscribe();
  }
}

/// SessionLoop notices that the connection is lost, and ends this session. The next one begins with
/// what it leaves.
void FarSession::apply(const SessionUpdate::Failed& failed) {
  view_->brain()->connection->mark_lost(failed.reason);
}

/// Asks the brain for its session anew. A connection that doesn't give it is of no use, and is
/// closed.
Result<> FarSession::subscribe() {
  auto subscribed = view_->subscribe();
  if (subscribed) {
    refresh();
  } else {
    drop_connection(subscribed.error().text);
  }
  return subscribed;
}

void FarSession::drop_connection(std::string reason) {
  fail_switch(reason);
  warm_.clear();
  attached_.reset();
  view_->brain()->connection->shut_down();
  view_.reset();
  list_sessions(std::move(reason));
}

void FarSession::refresh() {
  if (attached_) refresh_attached_pane();
  publish_session();
}

void FarSession::refresh_attached_pane() {
  const ProjectedRow* row = view_->find(attached_->pane_id());
  const bool may_be_told = !pending_ || !pending_->is_new_terminal;
  if (row && may_be_told && *row != attached_->row) {
    attached_->row = *row;
    publisher_.send({attached_->opened({})});
  }
  if (row) publisher_.publish_meta(*view_, attached_->key());
}

void FarSession::publish_session() {
  check_attached_pane();
  const BrainHandle& brain = view_->brain();
  if (!paused_.empty() && paused_.reconcile(brain->key, brain->instance_uuid(), places()))
    tell_paused(SessionEvent::PauseResult::None, {});
  continue_switch();
  if (publisher_.wanted.jump_list)
    publisher_.store_rows(view_->rows(), *publisher_.wanted.jump_list);
  if (!attached_ && !pending_ && list_shown_)
    publisher_.publish_projection(view_.get(), {}, SessionPublisher::When::Changed);
  publisher_.publish_snapshot(*view_);
  refresh_warm_panes();
}

// ---- Panes at hand ----

void FarSession::refresh_warm_panes() {
  if (attached_ && view_) open_warm_panes(panes_to_keep());
}

/// The neighbours of the pane that is shown, then those that call for the user.
std::vector<std::string> FarSession::panes_to_keep() const {
  std::vector<std::string> wanted;
  if (warm_limit_ == 0) return wanted;
  const std::string& shown = attached_->pane_id();
  for (const ProjectedRow* row : {step_from(shown, 1), step_from(shown, -1),
                                  next_waiting(shown, false), next_waiting(shown, true)}) {
    if (wanted.size() == warm_limit_) break;
    if (row && row->pane_id != shown && std::ranges::find(wanted, row->pane_id) == wanted.end())
      wanted.push_back(row->pane_id);
  }
  return wanted;
}

void FarSession::open_warm_panes(const std::vector<std::string>& wanted) {
  warm_.drop_unless([&](SessionPane& pane) { return view_->find(pane.pane_id()) != nullptr; });
  for (const std::string& pane_id : wanted) {
    const ProjectedRow* row = view_->find(pane_id);
    bool is_coming = pending_ && pending_->pane->pane_id() == pane_id;
    if (!row || is_coming || warm_.keep(pane_id)) continue;
    auto pane = SessionPane::open(view_->brain(), *row, size_, OpenFor::Keeping, bell_,
                                  publisher_.events());
    if (!pane) continue;
    warm_.evict(warm_limit_ - 1, wanted);
    warm_.push(*std::move(pane));
  }
  warm_.evict(wanted.empty() ? 0 : warm_limit_, wanted);
}

// ---- Paused tabs ----

bool FarSession::is_paused(const ProjectedRow& row) const {
  return paused_.find_pane_tab(view_->brain()->key, place_of(row));
}

std::vector<PanePlace> FarSession::places() const {
  return places_of(view_->rows());
}

void FarSession::tell_paused(SessionEvent::PauseResult result, std::optional<uint64_t> request) {
  const std::string& source = view_->brain()->key;
  const std::string& uuid = view_->brain()->instance_uuid();
  publisher_.send(
      {SessionEvent::PauseToggled{result, request, uuid, paused_.space_ids_for(source, uuid),
                                  paused_.tab_ids_for(source, uuid)}});
}

}  // namespace corvel
