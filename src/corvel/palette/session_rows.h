// Which rows the tree of a session has: its spaces, tabs and panes, as far as they are expanded and
// match what is typed. Favourites come first wherever they are.
#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/manage_request.h"
#include "corvel/palette/session_match.h"

namespace corvel {

/// Says where its texts are, and has none itself: a session can have thousands of panes.
struct SessionRow {
  enum class Kind : uint8_t {
    Space,
    Tab,
    Leaf,  // a pane in its tab
    Pane,  // one of a session that isn't known
    New,
    Detach,
  };
  Kind kind = Kind::Pane;
  // Places in the session, each in its parent.
  uint32_t space = 0;
  uint32_t tab = 0;
  uint32_t pane = 0;
  GroupCounts counts = {};

  bool is_branch() const { return kind == Kind::Space || kind == Kind::Tab; }
  bool is_pane() const { return kind == Kind::Leaf || kind == Kind::Pane; }
  bool is_in_tree() const { return is_branch() || kind == Kind::Leaf; }
};

/// What the user has opened and closed.
struct Expansion {
  std::set<RowTarget> expanded;
  /// While something is typed all is open but these.
  std::set<RowTarget> collapsed_in_filter;
  bool is_expanded(const RowTarget& target, bool is_filtering) const;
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
