// What a worker knows of its brain's session: its panes, and which of them need the user.
//
//   auto opened = open_local_session(...);            // open_session.h
//   view.apply(delta);                                // as the brain reports changes
//   for (const ProjectedRow& row : view.rows()) ...
#pragma once
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "base/result.h"
#include "corvel/backend/attention/attention_state.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/projected_session.h"

namespace headless {
class SessionState;
struct DecodedSnapshot;
struct TabInfo;
}  // namespace headless

namespace corvel {

/// "The mux session identity does not match the connection."
base::Error foreign_session();

/// Asks a brain for its whole session. It must be that of the brain that said hello.
base::Result<headless::SessionState> subscribe_session_snapshot(const ConnectedBrain& brain);

/// Belongs to the worker thread of its connection. What it holds is also in the brain's
/// `session` mirror, for everybody else.
class SessionView {
 public:
  /// `config_dir`: where it is kept what the user has seen; empty keeps nothing.
  SessionView(BrainHandle brain, headless::SessionState state, std::string config_dir);
  ~SessionView();

  const BrainHandle& brain() const { return brain_; }
  Source source() const;
  uint64_t revision() const;

  // ---- Changes ----

  /// Asks the brain for everything anew.
  base::Result<> subscribe();
  /// Takes a full state that the brain has sent by itself.
  base::Result<> replace(json::Value full_state);
  enum class Applied { Nothing, Change, OutOfSequence };
  base::Result<Applied> apply(const json::Value& delta);

  /// The user has looked at a pane. False when they saw an older call.
  bool acknowledge(std::string_view pane_id, uint64_t open_generation);
  /// What the user had seen before this connection: by the file, or by the view before it.
  void apply_receipts(const ReceiptMap& receipts, bool caught_up);
  void take_over(const AttentionState& before);

  /// Starts a shell: in this space, or in the client's own where none is given. The view
  /// knows its pane, whose id is returned.
  base::Result<std::string> create_terminal(const std::string& space_id);

  /// The brain doesn't know the checked close, whatever it promised.
  void forget_checked_close();

  // ---- Looking ----

  const AttentionState& attention() const { return attention_; }
  std::optional<std::string> receipts_path() const;
  /// The panes that aren't hidden, in the order of the tree where there is one.
  const std::vector<ProjectedRow>& rows() const;
  /// Null for a pane that is hidden or gone.
  const ProjectedRow* find(std::string_view pane_id) const;
  /// Null where the brain's records don't fit together. Another object after each change.
  const std::shared_ptr<const ProjectedSession>& tree() const;
  std::vector<std::shared_ptr<const headless::TabInfo>> tabs() const;
  struct PaneFacts {
    bool has_agent = false;
    /// What runs in the pane is on another machine.
    bool leads_on = false;
  };
  /// None for a pane that is hidden or gone.
  std::optional<PaneFacts> facts(std::string_view pane_id) const;

 private:
  void refresh();
  void forget_projections();

  const BrainHandle brain_;
  const std::unique_ptr<headless::SessionState> state_;
  std::shared_ptr<const headless::DecodedSnapshot> snapshot_;
  AttentionState attention_;
  const std::string config_dir_;
  bool closes_checked_ = false;

  // Made when somebody looks.
  mutable std::optional<std::vector<ProjectedRow>> rows_;
  mutable std::optional<std::shared_ptr<const ProjectedSession>> tree_;
};

}  // namespace corvel
