// The rows of the list of sessions, and which of them the tree of a single server has: its spaces,
// tabs and panes, as far as they are expanded and match what is typed. Favourites come first
// wherever they are. server_rows.h has those of several servers.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/manage_request.h"
#include "corvel/backend/slot_id.h"
#include "corvel/palette/session_match.h"

namespace corvel {

/// Says where its texts are, and has none itself: a session can have thousands of panes.
struct SessionRow {
  /// For a new kind the compiler asks for its key and its texts (session_list.cc); view/rows.cc has
  /// its look.
  enum class Kind : uint8_t {
    Server,
    Space,
    Tab,
    Leaf,  // a pane in its tab
    Pane,  // one of a session that isn't known
    New,
    Detach,
  };
  Kind kind = Kind::Pane;
  // Places, each in its parent.
  uint32_t server = 0;
  uint32_t space = 0;
  uint32_t tab = 0;
  uint32_t pane = 0;
  GroupCounts counts = {};

  bool is_branch() const { return kind == Kind::Space || kind == Kind::Tab; }
  bool is_pane() const { return kind == Kind::Leaf || kind == Kind::Pane; }
  bool is_in_tree() const { return is_branch() || kind == Kind::Leaf; }
  bool is_command() const { return kind == Kind::New || kind == Kind::Detach; }
};

struct ConnectedServer {
  SlotId slot = SlotId::None;
  /// What the user calls it.
  std::string label;
  /// The key of its target: PaneKey has the same one.
  std::string target;
  /// Null where only the panes are known.
  std::shared_ptr<const ProjectedSession> session;
  std::vector<ProjectedRow> panes = {};
  PausedMarks paused = {};
  /// It has told of its sessions, though there may be none.
  bool is_listed = true;
  /// Made when somebody types; lasts as long as the session.
  mutable std::shared_ptr<const SessionSearch> texts = {};

  const SessionSearch& search() const;
  /// The panes that run, and don't sleep.
  std::span<const ProjectedRow> running() const { return session ? session->rows : panes; }

  // What one of its rows is about.

  const SpaceNode& space(const SessionRow& row) const { return session->spaces[row.space]; }
  const TabNode& tab(const SessionRow& row) const { return space(row).tabs[row.tab]; }
  /// Null for a pane of a session that isn't known.
  const PaneNode* leaf(const SessionRow& row) const;
  const ProjectedRow& pane(const SessionRow& row) const;
  bool is_paused(const SessionRow& row) const;
};

/// Which groups the user has opened and closed.
struct Expansion {
  /// By the brain's instance: another brain has the same ids for other things.
  std::map<std::string, std::set<RowTarget>> expanded;
  /// While something is typed all is open but these.
  std::set<RowTarget> collapsed_in_filter;
  std::set<SlotId> collapsed_servers;
  bool is_expanded(const std::string& instance_uuid, const RowTarget& target,
                   bool is_filtering) const;
};

std::vector<SessionRow> build_session_tree_rows(const SessionMatch::Query& query,
                                                const Expansion& expansion);

// ---- What they are called ----

/// A space with a single tab that has no name of its own: its panes stand for the tab.
bool has_plain_tab(const SpaceNode& space);
const std::string& space_title(const SpaceNode& space);
std::string tab_title(const SpaceNode& space, size_t tab);

/// "Ждёт ответа"
std::string_view session_state_word(std::string_view state);
/// "панели: 2 из 4 · ждут: 1"
std::string pane_count_caption(const GroupCounts& counts);

}  // namespace corvel
