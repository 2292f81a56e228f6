/*
 * Compares what a session looks like now with what the window was last sent, and sends an event
 * where the two differ or the caller insists. Everything goes through send(), and the remembered
 * state moves on only when that succeeds, so a dropped event is tried again at the next
 * publishing. The list, the snapshot, the jump rows and the waiting counts are remembered apart
 * from each other.
 */
#include "corvel/backend/session_publisher.h"

#include <chrono>
#include <utility>

namespace corvel {

SessionPublisher::SessionPublisher(std::string target_key, base::Sender<SessionEvent> events)
    : target_key_(std::move(target_key)),
      events_(std::make_shared<const base::Sender<SessionEvent>>(std::move(events))) {}

bool SessionPublisher::send(SessionEvent event) {
  auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  base::ChannelStatus status = events_->send_until(std::move(event), deadline);
  // Only a closed channel means that the window is gone, and that is final. A timeout just returns
  // false.
  if (status == base::ChannelStatus::Closed) window_is_gone_ = true;
  return status == base::ChannelStatus::Done;
}

// ---- Lists ----

/// Leaves out the revision, which grows with changes that nobody sees.
static bool show_the_same(const ProjectedSession* a, const ProjectedSession* b) {
  // Two missing sessions are alike, but a missing one differs from a present one, so losing the
  // session is news even when the rows stay.
  if (!a || !b) return a == b;
  return a->source == b->source && a->safe_close == b->safe_close && a->spaces == b->spaces;
}

bool SessionPublisher::Listing::operator==(const Listing& other) const {
  return rows == other.rows && show_the_same(session.get(), other.session.get());
}

/// While the connection closes its panes are still listed, but there is nothing to act on.
SessionPublisher::Listing SessionPublisher::list(const SessionView* view) {
  if (!view || view->brain()->connection->is_lost()) return {};
  // Checked before the tree, so that a closing connection keeps its rows even when it has no tree.
  bool closes = !view->brain()->connection->is_open() || view->brain()->connection->is_upgrading();
  if (closes) return {view->rows(), nullptr};
  if (!view->tree()) return {};
  return {view->tree()->rows, view->tree()};
}

void SessionPublisher::publish_projection(const SessionView* view, std::string note, When when) {
  Listing listing = list(view);
  // Before the first successful send listed_ is none, which equals no listing, so even an empty
  // list goes out once. A new note alone is not a change.
  if (when == When::Changed && listing == listed_) return;
  if (note.empty() && view && !view->tree())
    note = "Связи Space, Tab и панелей изменились. Обновите список сессий.";
  SessionEvent event{
      SessionEvent::SessionsListed{target_key_, listing.rows, std::move(note), listing.session}};
  if (send(std::move(event))) listed_ = std::move(listing);
}

static PaneMeta count_waiting(const SessionView& view) {
  AttentionState::Counts counts = view.attention().count();
  return {.waiting = counts.waiting, .waiting_new = counts.waiting_new};
}

void SessionPublisher::publish_snapshot(const SessionView& view) {
  if (!wanted.snapshots) return;
  Listing listing = list(&view);
  // The waiting counts are not compared by themselves; publish_meta() tells of those.
  if (listing == snapshot_) return;
  SessionEvent event{SessionEvent::SessionSnapshot{count_waiting(view), target_key_,
                                                   view.brain()->instance_uuid(), listing.rows,
                                                   view.tabs(), listing.session}};
  if (send(std::move(event))) snapshot_ = std::move(listing);
}

void SessionPublisher::store_rows(std::vector<ProjectedRow> rows, uint64_t request) {
  // A new request number is answered even with equal rows, since the window waits for that number.
  if (wanted.jump_list == request && rows == jump_rows_) return;
  if (!send({SessionEvent::JumpListChanged{rows, {}, request}})) return;
  wanted.jump_list = request;
  jump_rows_ = std::move(rows);
}

void SessionPublisher::publish_meta(const SessionView& view, const ActivePaneKey& shown) {
  SessionEvent::PaneMetaChanged news{count_waiting(view), shown};
  const AttentionEntry* entry = view.attention().find(shown.pane.pane_id);
  if (entry && entry->open) news.meta.stamp = entry->open_generation;
  // A window that has just opened a pane takes it that no pane waits.
  bool is_known =
      meta_ && meta_->pane == shown ? meta_->meta == news.meta : news.meta == PaneMeta{};
  // Counts are compared only under the same key. After show() has renewed the epoch, 2 waiting is
  // sent again, while 0 waiting without a stamp is taken as known.
  if (is_known) return;
  if (send({news})) meta_ = std::move(news);
}

}  // namespace corvel
