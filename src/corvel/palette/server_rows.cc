/*
 * Flattens several servers into one list of rows in display order, with a heading right in front
 * of what belongs to it. A builder lives for a single call: it walks servers, spaces, tabs and
 * panes, appends to one shared vector, and returns to a heading once the rows behind it are there.
 * Totals and folding rest on that order, since a heading is summed up, dropped or cut off from its
 * rows by position alone.
 */
#include "corvel/palette/server_rows.h"

#include <unordered_set>
#include <utility>

#include "base/unicode/letter_case.h"

namespace corvel {

using RowKind = SessionRow::Kind;

bool has_one_pane(const SpaceNode& space) {
  return space.tabs.size() == 1 && space.tabs[0].panes.size() == 1;
}

namespace {

class ServerRows {
 public:
  ServerRows(std::span<const ConnectedServer> servers, const FilterWords& words,
             const std::set<SlotId>& collapsed)
      : servers_(servers), words_(words), collapsed_(collapsed) {}

  std::vector<SessionRow> build() {
    for (uint32_t i = 0; i < servers_.size(); ++i) add_server(i);
    // Moves the rows out, so one object serves one build.
    return std::move(rows_);
  }

 private:
  void add_server(uint32_t index) {
    const ConnectedServer& server = servers_[index];
    const WordsLeft left = words_.left_by(base::to_lower(server.label), words_.all());
    const size_t start = rows_.size();
    rows_.push_back({.kind = RowKind::Server, .server = index});
    server.session ? add_spaces(index, left) : add_panes(index, left);
    // A server whose label leaves words over, and under which nothing matched, loses its heading
    // too. With no words left the heading stays, even without a pane.
    if (left != 0 && rows_.size() == start + 1) return rows_.resize(start);
    sum_up(start);
    // Folding comes after the summing, so a closed heading still has the totals of the rows cut
    // off here.
    if (words_.empty() && collapsed_.contains(server.slot)) rows_.resize(start + 1);
  }

  void add_panes(uint32_t server, WordsLeft left) {
    for (uint32_t i = 0; i < servers_[server].panes.size(); ++i) {
      if (left == 0 || words_.left_by(servers_[server].search().pane(i), left) == 0)
        rows_.push_back({.kind = RowKind::Pane, .server = server, .pane = i});
    }
  }

  void add_spaces(uint32_t server, WordsLeft left) {
    const ProjectedSession& session = *servers_[server].session;
    const SessionMatch match({.session = session,
                              .words = words_,
                              .search = left == 0 ? nullptr : &servers_[server].search(),
                              .left = left,
                              .paused = servers_[server].paused,
                              .favorites = {}});
    for (uint32_t s = 0; s < session.spaces.size(); ++s) {
      if (match.space(s).counts.shown == 0) continue;
      const SpaceNode& space = session.spaces[s];
      const size_t start = rows_.size();
      if (!has_one_pane(space))
        rows_.push_back({.kind = RowKind::Space, .server = server, .space = s});
      for (uint32_t t = 0; t < space.tabs.size(); ++t) {
        if (match.tab(s, t).counts.shown > 0)
          add_tab({.server = server, .space = s, .tab = t}, match);
      }
      if (!has_one_pane(space)) sum_up(start);
    }
  }

  void add_tab(SessionRow row, const SessionMatch& match) {
    const SpaceNode& space = servers_[row.server].space(row);
    const std::vector<PaneNode>& panes = space.tabs[row.tab].panes;
    const size_t start = rows_.size();
    if (space.tabs.size() > 1) {
      row.kind = RowKind::Tab;
      rows_.push_back(row);
    }
    // The row came by value and serves as a template: same places, now with the kind of a pane,
    // and its pane place is the loop counter.
    row.kind = RowKind::Leaf;
    for (row.pane = 0; row.pane < panes.size(); ++row.pane) {
      if (match.has_pane(row.space, row.tab, row.pane)) rows_.push_back(row);
    }
    // Without a tab heading rows_[start] would be a pane, and the sum would land in it.
    if (space.tabs.size() > 1) sum_up(start);
  }

  /// The row counts all that come behind it.
  void sum_up(size_t start) {
    SessionRow& row = rows_[start];
    const ConnectedServer& server = servers_[row.server];
    std::unordered_set<std::string_view> paused;  // each tab once, however many panes it has
    // Runs to the end of the list, so the sum must be made before the next sibling is added.
    // Headings are skipped: their panes stand here as well and would count twice.
    for (const SessionRow& below : std::span(rows_).subspan(start + 1)) {
      if (!below.is_pane()) continue;
      ++row.counts.panes;
      const PaneNode* leaf = server.leaf(below);
      row.counts.waiting += leaf && leaf->needs_you;
      if (!server.is_paused(below)) continue;
      const ProjectedRow& pane = server.pane(below);
      // A pane without a tab counts by its own id.
      paused.insert(pane.tab_id.empty() ? pane.pane_id : pane.tab_id);
    }
    row.counts.shown = row.counts.panes;
    row.counts.paused_tabs = static_cast<uint32_t>(paused.size());
  }

  const std::span<const ConnectedServer> servers_;
  const FilterWords& words_;
  const std::set<SlotId>& collapsed_;
  std::vector<SessionRow> rows_;
};

}  // namespace

std::vector<SessionRow> build_server_rows(std::span<const ConnectedServer> servers,
                                          const FilterWords& words,
                                          const std::set<SlotId>& collapsed) {
  return ServerRows(servers, words, collapsed).build();
}

}  // namespace corvel
