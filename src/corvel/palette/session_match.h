// Tells which spaces, tabs and panes of a session match what is typed, and how many panes each
// group has. session_rows.cc and server_rows.cc make the rows of it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/projected_session.h"
#include "corvel/palette/session_search.h"

namespace corvel {

/// Paused tabs, and spaces that are paused as a whole.
struct PausedMarks {
  std::set<std::string> spaces;
  std::set<std::string> tabs;
  bool has(const std::string& space, const std::string& tab) const {
    return spaces.contains(space) || tabs.contains(tab);
  }
  friend bool operator==(const PausedMarks&, const PausedMarks&) = default;
};

/// What a space or a tab says of its contents.
struct GroupCounts {
  uint32_t panes = 0;
  /// The number of its panes that match what is typed.
  uint32_t shown = 0;
  uint32_t waiting = 0;
  uint32_t paused_tabs = 0;
  /// The number of its tabs that are listed.
  uint32_t shown_tabs = 0;
};

/// Lasts as long as the session.
class SessionMatch {
 public:
  struct Query {
    const ProjectedSession& session;
    const FilterWords& words;
    /// Null where nothing is typed.
    const SessionSearch* search = nullptr;
    /// The words that weren't found above the session.
    WordsLeft left = 0;
    const PausedMarks& paused;
    const std::set<PaneKey>& favorites;
  };
  explicit SessionMatch(const Query& query);

  struct Group {
    GroupCounts counts;
    bool has_favorite = false;
    /// It matches by itself, or something in it does.
    bool is_listed = false;
    /// The place of its first tab (or pane) among all tabs (or panes) of the session.
    size_t first = 0;
  };
  const Group& space(size_t space) const { return spaces_[space]; }
  const Group& tab(size_t space, size_t tab) const { return tabs_[spaces_[space].first + tab]; }
  bool has_pane(size_t space, size_t tab, size_t pane) const {
    return panes_.empty() || panes_[this->tab(space, tab).first + pane];
  }
  bool is_favorite(const PaneNode& pane) const;

 private:
  Group look_at(const SpaceNode& space, const Query& query);
  Group look_at(const TabNode& tab, const SpaceNode& space, WordsLeft left, const Query& query);

  /// The ids of the session's favourite panes, sorted.
  std::vector<std::string> favorites_;
  std::vector<Group> spaces_;
  std::vector<Group> tabs_;
  /// Whether each pane matches; empty where nothing is typed, for then all do.
  std::vector<bool> panes_;
};

}  // namespace corvel
