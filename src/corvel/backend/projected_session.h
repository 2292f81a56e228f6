// What windows show of a brain's session: a row for each pane, and the tree of its
// spaces, tabs and panes.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {

/// Other titles of a pane, by which it can be found.
struct PaneTitles {
  std::optional<std::string> title;
  std::optional<std::string> stripped;
  std::optional<std::string> terminal;
  friend bool operator==(const PaneTitles&, const PaneTitles&) = default;
};

/// Copies of a row share them.
struct SharedTitles : std::shared_ptr<const PaneTitles> {
  using std::shared_ptr<const PaneTitles>::shared_ptr;
  friend bool operator==(const SharedTitles& a, const SharedTitles& b) {
    return a.get() == b.get() || (a && b && *a == *b);
  }
};

struct ProjectedRow {
  std::string instance_uuid;
  std::string pane_id;
  std::string space_id;
  std::string tab_id;
  std::string space_label;
  std::string tab_label;
  std::string title;
  std::string directory;
  std::string space_root;
  /// Where the pane is on the machine that it leads on to.
  std::optional<std::string> pane_detail;
  /// Never null in a row that was built from a session.
  SharedTitles title_sources;

  friend bool operator==(const ProjectedRow&, const ProjectedRow&) = default;
};

struct PaneNode {
  ProjectedRow row;
  bool hidden = false;
  /// The pane waits for the user, who may have looked at it already.
  bool needs_you = false;
  /// Nobody has looked yet.
  bool open = false;
  /// "dormant", "working", "unknown", "idle", "blocked", "error" or "done".
  std::string state;
  friend bool operator==(const PaneNode&, const PaneNode&) = default;
};

struct TabNode {
  std::string id;
  std::string label;
  std::vector<PaneNode> panes;
  /// How many of them wait for the user.
  uint32_t waiting = 0;
  friend bool operator==(const TabNode&, const TabNode&) = default;
};

struct SpaceNode {
  std::string id;
  std::string label;
  std::string root;
  std::vector<TabNode> tabs;
  friend bool operator==(const SpaceNode&, const SpaceNode&) = default;
};

// Null where there is none of that id.

inline const PaneNode* find_by_id(const std::vector<PaneNode>& panes, std::string_view id) {
  auto found = std::ranges::find(
      panes, id, [](const PaneNode& pane) -> std::string_view { return pane.row.pane_id; });
  return found == panes.end() ? nullptr : &*found;
}
template <class Node>
const Node* find_by_id(const std::vector<Node>& nodes, std::string_view id) {
  auto found = std::ranges::find(nodes, id, &Node::id);
  return found == nodes.end() ? nullptr : &*found;
}

/// The session that a request is aimed at.
struct Source {
  /// The target key of its connection.
  std::string target;
  std::string instance_uuid;
  /// Which connection to the target it is, see ConnectedBrain.
  uint64_t epoch = 0;
  friend bool operator==(const Source&, const Source&) = default;
};

/// Never changes once it is built.
struct ProjectedSession {
  Source source;
  uint64_t revision = 0;
  std::vector<SpaceNode> spaces;
  /// The brain closes a space or a tab only as it was shown to the user.
  bool safe_close = false;
  /// A row for each pane that isn't hidden, in the order of the session.
  std::vector<ProjectedRow> rows;
};

}  // namespace corvel
