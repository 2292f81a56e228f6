/*
 * Keeps one session's state in step with its brain and derives from it the rows and the tree that
 * callers read. A full state or a delta changes `state_` and `snapshot_` together; refresh() then
 * drops the cached projections, passes the new snapshot to `attention_` and stores it in the
 * brain's session. Projections are built again at the next look. Steps that touch only attention
 * or the promise of checked closes leave the snapshot alone and just drop the projections.
 */
#include "corvel/backend/session_view.h"

#include <algorithm>
#include <chrono>

#include "base/trim.h"
#include "corvel/backend/projection.h"
#include "corvel/profile/warn.h"
#include "headless/session/create.h"
#include "headless/session/session_state.h"

namespace corvel {

using base::Result;
using headless::SessionState;

base::Error foreign_session() {
  return {base::ErrorKind::InvalidData, 0,
          "The mux session identity does not match the connection."};
}

static Result<json::Value> ask_for_session(const ConnectedBrain& brain) {
  auto reply = brain.connection->request_text_error(
      "session.subscribe", json::Object{{"since", nullptr}}, std::chrono::seconds(10));
  if (!reply) return base::fail(base::ErrorKind::Other, std::move(reply.error()));
  const std::string* uuid = reply->find_string("instance_uuid");
  // A blank identity is refused even where the brain's own is blank too, which the comparison
  // alone would let pass.
  if (!uuid || base::trim(*uuid).empty() || *uuid != brain.instance_uuid())
    return std::unexpected(foreign_session());
  return *std::move(reply);
}

Result<SessionState> subscribe_session_snapshot(const ConnectedBrain& brain) {
  return SessionState::from_value(TRY(ask_for_session(brain)),
                                  brain.connection->server_hello().mux_version,
                                  brain.connection->clock().now());
}

// The order of the members matters: `snapshot_` is decoded from `state_`, and `closes_checked_`
// reads `brain_`, so both sources must be declared first.
SessionView::SessionView(BrainHandle brain, SessionState state, std::string config_dir)
    : brain_(std::move(brain)),
      state_(std::make_unique<SessionState>(std::move(state))),
      snapshot_(headless::decode_session_states(*state_)),
      config_dir_(std::move(config_dir)),
      closes_checked_(brain_->connection->promises_close_checked()) {
  refresh();
}

// Defined here because the header only declares SessionState, and its unique_ptr needs the
// complete type to delete it.
SessionView::~SessionView() = default;

Source SessionView::source() const {
  return {brain_->key, brain_->instance_uuid(), brain_->epoch};
}

uint64_t SessionView::revision() const {
  return state_->revision();
}

// ---- Changes ----

void SessionView::forget_projections() {
  rows_.reset();
  tree_.reset();
}

/// Makes the rest follow the snapshot, which has changed.
void SessionView::refresh() {
  forget_projections();
  attention_.update(state_->instance(), state_->revision(), *snapshot_);
  brain_->session->store(snapshot_);
}

Result<> SessionView::subscribe() {
  return replace(TRY(ask_for_session(*brain_)));
}

Result<> SessionView::replace(json::Value full_state) {
  const std::string* uuid = full_state.find_string("instance_uuid");
  if (!uuid || *uuid != brain_->instance_uuid()) return std::unexpected(foreign_session());
  uint64_t before = state_->revision();
  const headless::MuxConnection& connection = *brain_->connection;
  TRY(state_->replace_full(std::move(full_state), connection.server_hello().mux_version,
                           connection.clock().now()));
  // With revision 5 before, a full state at 6 is the very next step and nothing is forgotten; at 7
  // or more, revisions were skipped that this view never saw. This must precede refresh(), which
  // gives `attention_` the new snapshot.
  if (state_->revision() > before + 1) attention_.forget_uncounted();
  snapshot_ = headless::decode_session_states(*state_);
  refresh();
  return {};
}

Result<SessionView::Applied> SessionView::apply(const json::Value& delta) {
  // The call is given the snapshot along with the state, so nothing is decoded anew here as it is
  // in replace().
  auto applied = headless::apply_delta_to_snapshot(*state_, delta, snapshot_,
                                                   brain_->connection->clock().now());
  if (applied) {
    if (*applied) refresh();
    return *applied ? Applied::Change : Applied::Nothing;
  }
  // An error with a text becomes InvalidData. Any other kind is returned as a value,
  // OutOfSequence, so that the caller can tell a gap from a bad delta. Neither refreshes the view.
  if (const auto* text = std::get_if<std::string>(&applied.error()))
    return base::fail(base::ErrorKind::InvalidData, *text);
  return Applied::OutOfSequence;
}

// The acknowledgement counts in memory first. Where there is no path, or saving fails with a
// warning, the result is still true.
bool SessionView::acknowledge(std::string_view pane_id, uint64_t open_generation) {
  if (!attention_.acknowledge(pane_id, open_generation)) return false;
  forget_projections();
  if (auto path = receipts_path()) {
    auto saved = save_receipts(*path, attention_.calls(), state_->revision());
    if (!saved) warn("NEEDS YOU receipts not saved: " + saved.error().text);
  }
  return true;
}

void SessionView::apply_receipts(const ReceiptMap& receipts, bool caught_up) {
  attention_.apply_receipts(receipts, caught_up);
  // The tree is built from `attention_` too, so it is stale although the snapshot is the same.
  forget_projections();
}

void SessionView::take_over(const AttentionState& before) {
  attention_.take_over(before);
  forget_projections();
}

// A given space gets a new tab. Without one, the tab goes to the space labelled "Corvel", and only
// if there is none is such a space created.
Result<std::string> SessionView::create_terminal(const std::string& space_id) {
  constexpr std::string_view own_label = "Corvel";
  headless::MuxConnection& connection = *brain_->connection;
  auto own = std::ranges::find(snapshot_->spaces, own_label, &headless::WorkspaceInfo::label);
  std::string space = space_id;
  if (space.empty() && own != snapshot_->spaces.end()) space = (*own)->workspace_id;
  auto created = space.empty()
                     ? headless::create_space(connection, {{.label = std::string(own_label)}})
                     : headless::create_tab(connection, space, {});
  if (!created) return base::fail(base::ErrorKind::Other, created.error().text());
  TRY(subscribe());
  return std::move(created->pane_id);
}

void SessionView::forget_checked_close() {
  closes_checked_ = false;
  // A tree that is already built carries the old promise in `safe_close`.
  forget_projections();
}

// ---- Looking ----

std::optional<std::string> SessionView::receipts_path() const {
  const mux_proto::ServerHello& hello = brain_->connection->server_hello();
  return corvel::receipts_path(config_dir_, brain_->key, hello.instance, hello.instance_uuid,
                               hello.boot_id);
}

// A tree brings its own rows, in its order; the flat projection is made only where there is no
// tree.
const std::vector<ProjectedRow>& SessionView::rows() const {
  if (tree()) return tree()->rows;
  if (!rows_) rows_ = project_spaces(*snapshot_, brain_->instance_uuid());
  return *rows_;
}

// The pointer leads into the cached rows, so use it only until the view changes next.
const ProjectedRow* SessionView::find(std::string_view pane_id) const {
  auto found = std::ranges::find(rows(), pane_id, &ProjectedRow::pane_id);
  return found == rows().end() ? nullptr : &*found;
}

// The outer optional says whether a projection was tried, the inner pointer whether it succeeded.
// A failure is thus kept as well, and isn't tried again before the next change.
const std::shared_ptr<const ProjectedSession>& SessionView::tree() const {
  if (!tree_) {
    auto tree = project_session(*snapshot_, attention_, source());
    if (tree) {
      tree->revision = state_->revision();
      tree->safe_close = closes_checked_;
    }
    tree_ = std::move(tree);
  }
  return *tree_;
}

std::vector<std::shared_ptr<const headless::TabInfo>> SessionView::tabs() const {
  return snapshot_->tabs;
}

// Reads the snapshot itself, so it answers even where no tree can be built. A dormant pane counts
// as hidden.
std::optional<SessionView::PaneFacts> SessionView::facts(std::string_view pane_id) const {
  auto found = std::ranges::find(snapshot_->panes, pane_id, &headless::PaneInfo::pane_id);
  if (found == snapshot_->panes.end() || (*found)->dormant) return {};
  return PaneFacts{(*found)->agent.has_value(), (*found)->host_remote};
}

}  // namespace corvel
