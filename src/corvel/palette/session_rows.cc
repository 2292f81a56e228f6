/*
 * Turns a session and its match into a flat list of rows, and answers what a row is about. A
 * TreeBuilder matches the whole session once, then walks spaces, tabs and panes and appends a row
 * for each that is listed and not hidden by a closed group. Rows hold only positions and counts,
 * so ConnectedServer has to look them up in the same session they were built from. The functions
 * at the end make the captions.
 */
#include "corvel/palette/session_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/trim.h"

namespace corvel {

using Kind = SessionRow::Kind;

const SessionSearch& ConnectedServer::search() const {
  // Once made, the texts are returned without a look at whether the session or the panes have
  // changed, so whoever replaces those must reset `texts` too.
  if (!texts) {
    SessionSearch made = session ? SessionSearch(*session) : SessionSearch(panes);
    texts = std::make_shared<SessionSearch>(std::move(made));
  }
  return *texts;
}

const PaneNode* ConnectedServer::leaf(const SessionRow& row) const {
  return row.kind == Kind::Leaf ? &tab(row).panes[row.pane] : nullptr;
}

const ProjectedRow& ConnectedServer::pane(const SessionRow& row) const {
  const PaneNode* leaf = this->leaf(row);
  return leaf ? leaf->row : panes[row.pane];
}

bool ConnectedServer::is_paused(const SessionRow& row) const {
  if (row.is_pane()) {
    const ProjectedRow& pane = this->pane(row);
    // A pane without a tab id is looked up among the paused tabs by its own id. A space that is
    // paused as a whole covers it as well.
    return paused.has(pane.space_id, pane.tab_id.empty() ? pane.pane_id : pane.tab_id);
  }
  if (row.kind == Kind::Tab) return paused.has(space(row).id, tab(row).id);
  return row.kind == Kind::Space && paused.spaces.contains(space(row).id);
}

bool Expansion::is_expanded(const std::string& instance_uuid, const RowTarget& target,
                            bool is_filtering) const {
  // The default flips with the filter: without one a group is closed until it is in `expanded`,
  // and with one it is open until it is in `collapsed_in_filter`. An unknown instance has all its
  // groups closed.
  if (is_filtering) return !collapsed_in_filter.contains(target);
  auto brain = expanded.find(instance_uuid);
  return brain != expanded.end() && brain->second.contains(target);
}

namespace {

class TreeBuilder {
 public:
  TreeBuilder(const SessionMatch::Query& query, const Expansion& expansion)
      : session_(query.session),
        match_(query),
        expansion_(expansion),
        is_filtering_(!query.words.empty()) {}

  std::vector<SessionRow> build() {
    for_favorites_first(
        session_.spaces.size(), [&](uint32_t i) -> auto& { return match_.space(i); },
        [&](uint32_t i) { add_space(i); });
    // Moves the rows out, so a builder is good for one call.
    return std::move(rows_);
  }

 private:
  /// Calls `add` for each group that is listed.
  template <class GroupOf, class Add>
  static void for_favorites_first(size_t count, GroupOf group_of, Add add) {
    // Two passes instead of a sort keep the session's order within both halves: of three listed
    // groups where only number 2 has a favourite, the order is 2, 0, 1.
    for (bool wants_favorites : {true, false}) {
      for (uint32_t i = 0; i < count; ++i) {
        const SessionMatch::Group& group = group_of(i);
        if (group.is_listed && group.has_favorite == wants_favorites) add(i);
      }
    }
  }

  void add_space(uint32_t index) {
    const SpaceNode& space = session_.spaces[index];
    rows_.push_back({.kind = Kind::Space, .space = index, .counts = match_.space(index).counts});
    // The space's own row is already in, so a closed space still shows its heading and counts. The
    // empty second part of the target tells a space from its tabs.
    if (!is_expanded({space.id, std::nullopt})) return;
    for_favorites_first(
        space.tabs.size(), [&](uint32_t i) -> auto& { return match_.tab(index, i); },
        [&](uint32_t i) { add_tab(index, i); });
  }

  void add_tab(uint32_t space, uint32_t index) {
    const SpaceNode& parent = session_.spaces[space];
    // A plain tab gets no row, and its expansion isn't asked either: without a heading nobody
    // could open it. Its panes follow the space's row directly.
    if (!has_plain_tab(parent)) {
      rows_.push_back({.kind = Kind::Tab,
                       .space = space,
                       .tab = index,
                       .counts = match_.tab(space, index).counts});
      if (!is_expanded({parent.id, parent.tabs[index].id})) return;
    }
    const std::vector<PaneNode>& panes = parent.tabs[index].panes;
    for (bool wants_favorites : {true, false}) {
      for (uint32_t i = 0; i < panes.size(); ++i) {
        if (match_.has_pane(space, index, i) && match_.is_favorite(panes[i]) == wants_favorites)
          rows_.push_back({.kind = Kind::Leaf, .space = space, .tab = index, .pane = i});
      }
    }
  }

  bool is_expanded(const RowTarget& target) const {
    return expansion_.is_expanded(session_.source.instance_uuid, target, is_filtering_);
  }

  const ProjectedSession& session_;
  const SessionMatch match_;
  const Expansion& expansion_;
  const bool is_filtering_;
  std::vector<SessionRow> rows_;
};

}  // namespace

std::vector<SessionRow> build_session_tree_rows(const SessionMatch::Query& query,
                                                const Expansion& expansion) {
  return TreeBuilder(query, expansion).build();
}

// ---- What they are called ----

bool has_plain_tab(const SpaceNode& space) {
  // The label "1" counts as no name, just like a blank one. With two or more tabs each needs its
  // heading, whatever it is called.
  if (space.tabs.size() != 1) return false;
  std::string_view label = base::trim(space.tabs[0].label);
  return label.empty() || label == "1";
}

const std::string& space_title(const SpaceNode& space) {
  return base::is_blank(space.label) ? space.id : space.label;
}

std::string tab_title(const SpaceNode& space, size_t tab) {
  const std::string& label = space.tabs[tab].label;
  // Positions start at 0 and titles at 1, so the unnamed tab at position 2 is called "Вкладка 3".
  return base::is_blank(label) ? fmt::format("Вкладка {}", tab + 1) : label;
}

std::string_view session_state_word(std::string_view state) {
  constexpr std::pair<std::string_view, std::string_view> words[] = {
      {"working", "Работает"}, {"blocked", "Ждёт ответа"}, {"idle", "Ожидание"},
      {"done", "Готово"},      {"dormant", "Спит"},        {"error", "Ошибка"},
  };
  auto found = std::ranges::find(words, state, [](const auto& word) { return word.first; });
  return found == std::end(words) ? "Состояние неизвестно" : found->second;
}

std::string pane_count_caption(const GroupCounts& counts) {
  // The second number appears only when the filter hides something: 3 panes, all shown, with one
  // paused tab give "панели: 3 · пауза: 1".
  std::string text = counts.shown < counts.panes
                         ? fmt::format("панели: {} из {}", counts.shown, counts.panes)
                         : fmt::format("панели: {}", counts.panes);
  if (counts.waiting > 0) text += fmt::format(" · ждут: {}", counts.waiting);
  if (counts.paused_tabs > 0) text += fmt::format(" · пауза: {}", counts.paused_tabs);
  return text;
}

}  // namespace corvel
