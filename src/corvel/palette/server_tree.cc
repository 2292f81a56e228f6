/*
 * Keeps one flat list of rows for several servers, together with the selection in it. Whatever
 * changes the servers, the typed words or the folding first takes the key of the selected row,
 * then makes all rows anew, and then looks that key up again, because rows hold only places in the
 * current servers and mean nothing once these are replaced. The texts and states of a row are read
 * from the servers on demand. Whether the selection was found or chosen is remembered beside it,
 * and decides what later changes may do to it.
 */
#include "corvel/palette/server_tree.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "base/unicode/letter_case.h"

namespace corvel {

using RowKind = ServerRow::Kind;

/// It is shown by its pane alone.
static bool has_one_pane(const SpaceNode& space) {
  // Counts the whole space, not what matches. A space with three panes, one of them matching,
  // keeps its heading. add_spaces and pane_detail must agree on this test, or a space's label
  // would appear twice or not at all.
  return space.tabs.size() == 1 && space.tabs[0].panes.size() == 1;
}

// ---- What there is ----

void ServerTree::show(std::vector<ConnectedServer> servers, Active active) {
  std::vector<std::optional<SessionSearch>> searches(servers.size());
  for (size_t i = 0; i < servers.size(); ++i) {
    // The same session pointer means the same contents, so its search index can move over to the
    // new place of the server. Servers without a session never match here, as two null pointers
    // say nothing about their panes.
    auto same = std::ranges::find_if(servers_, [&](const ConnectedServer& before) {
      return before.session && before.session == servers[i].session;
    });
    if (same != servers_.end())
      searches[i] = std::move(searches_[static_cast<size_t>(same - servers_.begin())]);
  }
  // Must come before the servers are replaced: the key is read through places in the old ones.
  const std::optional<ServerRowKey> selected = selected_key();
  servers_ = std::move(servers);
  searches_ = std::move(searches);
  active_ = std::move(active);
  // While words are typed, a selected row that vanishes leaves no selection, so that Enter can't
  // open something else. is_open() already sees the new servers here.
  rebuild(selected, is_open() && !words_.empty() ? Lost::Clears : Lost::TakesAnother);
}

void ServerTree::set_filter(const FilterWords& words) {
  // The same words again must not undo a choice, since a new filter sets the selection back to
  // what is found.
  if (words.words == words_.words) return;
  const std::optional<ServerRowKey> selected = selected_key();
  words_ = words;
  meant_ = Meant::Found;
  rebuild(selected);
}

void ServerTree::set_collapsed(std::set<SlotId> servers) {
  const std::optional<ServerRowKey> selected = selected_key();
  collapsed_ = std::move(servers);
  rebuild(selected);
}

void ServerTree::toggle(SlotId server) {
  if (!words_.empty()) return;
  std::set<SlotId> collapsed = collapsed_;
  // erase() returns 0 where the server wasn't folded, and then it gets folded.
  if (collapsed.erase(server) == 0) collapsed.insert(server);
  set_collapsed(std::move(collapsed));
}

const ConnectedServer* ServerTree::find_server(SlotId slot) const {
  auto found = std::ranges::find(servers_, slot, &ConnectedServer::slot);
  return found == servers_.end() ? nullptr : &*found;
}

// ---- Making the rows ----

void ServerTree::rebuild(const std::optional<ServerRowKey>& selected, Lost lost) {
  rows_.clear();
  if (is_open()) {
    for (uint32_t i = 0; i < servers_.size(); ++i) add_server(i);
  }
  ++generation_;
  // Places have shifted, so the old index is worthless and only the key can find the row.
  selected_ = selected ? find(*selected) : std::nullopt;
  // Clears the selection if its row has just gone, or keeps it clear if that happened earlier. The
  // mark set here is what tells the next call: with "2" typed, a pane that goes in one update and
  // returns in the next stays unselected until set_filter resets the mark.
  if (lost == Lost::Clears && !selected_ && (selected || meant_ == Meant::Chosen)) {
    meant_ = Meant::Chosen;
    return;
  }
  // Whoever types looks for a pane.
  bool is_wanted = selected_ && (words_.empty() || rows_[*selected_].kind == RowKind::Pane);
  if (!is_wanted) {
    selected_ = default_row();
    meant_ = Meant::Found;
  }
  // Comes last, as it starts from the selection settled above.
  select_typed_name();
}

void ServerTree::select_typed_name() {
  auto look_at = [this](size_t index) {
    const ServerRow& row = rows_[index];
    // Only panes can be meant by a typed name; headings take no part.
    if (row.kind != RowKind::Pane) return Meant::Found;
    const bool is_near = servers_[row.server].slot == active_.server;
    return words_.name.look_at(pane_of(row), is_near, active_.space);
  };
  select_meant(rows_.size(), look_at, selected_, meant_);
}

void ServerTree::add_server(uint32_t index) {
  const ConnectedServer& server = servers_[index];
  std::optional<SessionSearch>& search = searches_[index];
  // Made on the first typed word and kept for later ones. It has to exist before add_panes, which
  // dereferences it whenever the label leaves words over.
  if (!words_.empty() && !search)
    search = server.session ? SessionSearch(*server.session) : SessionSearch(server.panes);
  // Words found in the label needn't occur further down. For "work ss" the label "work" leaves
  // only "ss", which the pane "ssh" satisfies.
  const WordsLeft left = words_.left_by(base::to_lower(server.label), words_.all());
  const size_t start = rows_.size();
  rows_.push_back({.kind = RowKind::Server, .server = index});
  server.session ? add_spaces(index, left) : add_panes(index, left);
  // Nothing below matched what was left, so the heading goes as well.
  if (left != 0 && rows_.size() == start + 1) return rows_.resize(start);
  sum_up(start);
  // Cut only after summing, so that a folded server still tells its totals. Typed words override
  // the folding.
  if (words_.empty() && collapsed_.contains(server.slot)) rows_.resize(start + 1);
}

void ServerTree::add_panes(uint32_t server, WordsLeft left) {
  for (uint32_t i = 0; i < servers_[server].panes.size(); ++i) {
    if (left == 0 || words_.left_by(searches_[server]->pane(i), left) == 0)
      rows_.push_back({.kind = RowKind::Pane, .server = server, .pane = i});
  }
}

void ServerTree::add_spaces(uint32_t server, WordsLeft left) {
  const ProjectedSession& session = *servers_[server].session;
  const std::optional<SessionSearch>& search = searches_[server];
  const SessionMatch match({.session = session,
                            .words = words_,
                            .search = search ? &*search : nullptr,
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

void ServerTree::add_tab(ServerRow row, const SessionMatch& match) {
  // Never null here: add_spaces calls this only for a server with a session, and the row comes
  // with the default kind, Pane, for which space_of() gives the space.
  const SpaceNode& space = *space_of(row);
  const std::vector<PaneNode>& panes = space.tabs[row.tab].panes;
  const size_t start = rows_.size();
  if (space.tabs.size() > 1) {
    row.kind = RowKind::Tab;
    rows_.push_back(row);
  }
  row.kind = RowKind::Pane;
  for (row.pane = 0; row.pane < panes.size(); ++row.pane) {
    if (match.has_pane(row.space, row.tab, row.pane)) rows_.push_back(row);
  }
  // Only with a tab heading is rows_[start] the row to sum into; otherwise it would be a pane.
  if (space.tabs.size() > 1) sum_up(start);
}

/// The row counts all that come behind it.
void ServerTree::sum_up(size_t start) {
  ServerRow& row = rows_[start];
  std::unordered_set<std::string_view> paused;  // each tab once, however many panes it has
  // Relies on nothing but descendants standing behind the heading yet. Space and tab rows are
  // passed over, or their panes would count again.
  for (const ServerRow& below : std::span(rows_).subspan(start + 1)) {
    if (below.kind != RowKind::Pane) continue;
    ++row.panes;
    const PaneNode* node = node_of(below);
    row.waiting += node && node->needs_you;
    if (!is_paused(below)) continue;
    const ProjectedRow& pane = pane_of(below);
    // The views point into the servers' own strings, which stay put while rows are made.
    paused.insert(pane.tab_id.empty() ? pane.pane_id : pane.tab_id);
  }
  row.paused_tabs = static_cast<uint32_t>(paused.size());
}

// ---- Looking into a row ----

const SpaceNode* ServerTree::space_of(const ServerRow& row) const {
  const ConnectedServer& server = servers_[row.server];
  bool has_space = server.session && row.kind != RowKind::Server;
  return has_space ? &server.session->spaces[row.space] : nullptr;
}

const PaneNode* ServerTree::node_of(const ServerRow& row) const {
  const SpaceNode* space = row.kind == RowKind::Pane ? space_of(row) : nullptr;
  return space ? &space->tabs[row.tab].panes[row.pane] : nullptr;
}

const ProjectedRow& ServerTree::pane_of(const ServerRow& row) const {
  const PaneNode* node = node_of(row);
  // The pane place has two meanings: within a tab where there is a session, otherwise within the
  // server's flat list. Only rows of kind Pane may come here, as others could index an empty list.
  return node ? node->row : servers_[row.server].panes[row.pane];
}

ServerRowKey ServerTree::key(const ServerRow& row) const {
  ServerRowKey key{.server = servers_[row.server].slot};
  if (row.kind == RowKind::Pane) {
    // The id alone, without space or tab, so a pane is still found after it moved to another tab.
    key.pane = pane_of(row).pane_id;
  } else if (const SpaceNode* space = space_of(row)) {
    key.space = space->id;
    if (row.kind == RowKind::Tab) key.tab = space->tabs[row.tab].id;
  }
  return key;
}

PaneKey ServerTree::pane_key(const ServerRow& row) const {
  const ProjectedRow& pane = pane_of(row);
  return {servers_[row.server].target, pane.instance_uuid, pane.pane_id};
}

std::optional<size_t> ServerTree::find(const ServerRowKey& key) const {
  auto found = std::ranges::find_if(rows_, [&](const ServerRow& row) {
    if (servers_[row.server].slot != key.server) return false;
    // Most rows are told apart without making a key.
    if (row.kind == RowKind::Pane) return pane_of(row).pane_id == key.pane;
    // A key with a pane id can't mean a heading, which saves building keys for those rows. A key
    // with just a server finds that server's heading.
    return key.pane.empty() && this->key(row) == key;
  });
  if (found == rows_.end()) return std::nullopt;
  return static_cast<size_t>(found - rows_.begin());
}

bool ServerTree::is_expanded(const ServerRow& row) const {
  return !words_.empty() || !collapsed_.contains(servers_[row.server].slot);
}

bool ServerTree::is_active(const ServerRow& row) const {
  // For a space or a tab this is true by the server alone, wherever the shown pane is. Callers
  // that need more check the kind themselves.
  return servers_[row.server].slot == active_.server &&
         (row.kind != RowKind::Pane || pane_of(row).pane_id == active_.pane_id);
}

bool ServerTree::is_paused(const ServerRow& row) const {
  const PausedMarks& paused = servers_[row.server].paused;
  if (row.kind == RowKind::Pane) {
    const ProjectedRow& pane = pane_of(row);
    // A pane is paused through its tab, so all panes of a paused tab are.
    return paused.has(pane.space_id, pane.tab_id.empty() ? pane.pane_id : pane.tab_id);
  }
  const SpaceNode* space = space_of(row);
  if (!space) return false;
  return row.kind == RowKind::Tab ? paused.has(space->id, space->tabs[row.tab].id)
                                  : paused.spaces.contains(space->id);
}

bool ServerTree::runs(const ServerRow& row) const {
  const PaneNode* node = node_of(row);
  // Without a node nothing is known of sleeping, so the answer is true.
  return !node || !node->hidden;
}

// ---- What it says ----

std::string ServerTree::title(const ServerRow& row) const {
  const SpaceNode* space = space_of(row);
  switch (row.kind) {
    case RowKind::Server: return servers_[row.server].label;
    case RowKind::Space: return space_title(*space);
    case RowKind::Tab: {
      // The number comes from sum_up() and counts the rows listed, not all panes of the tab.
      std::string text = fmt::format("{} ({})", tab_title(*space, row.tab), row.panes);
      return is_paused(row) ? fmt::format("‖ {} · Пауза", text) : text;
    }
    case RowKind::Pane: break;
  }
  return pane_of(row).title;
}

std::string ServerTree::detail(const ServerRow& row) const {
  if (row.kind == RowKind::Tab) return {};
  if (row.kind == RowKind::Pane) return pane_detail(row);
  // Both numbers are the panes that passed the filter: "work ss" gives "панели: 1" for a server
  // with two.
  std::string text = pane_count_caption({.panes = row.panes,
                                         .shown = row.panes,
                                         .waiting = row.waiting,
                                         .paused_tabs = row.paused_tabs});
  if (row.kind == RowKind::Server && is_active(row)) text += " · активный";
  return text;
}

std::string ServerTree::pane_detail(const ServerRow& row) const {
  const ProjectedRow& pane = pane_of(row);
  const PaneNode* node = node_of(row);
  std::string text;
  // Puts the dot only between parts that have text, so an empty directory leaves no trailing one.
  auto add = [&](std::string_view part) {
    if (!text.empty() && !part.empty()) text += " · ";
    text += part;
  };
  // Such a space has no heading, so its label goes here: "A · Ожидание · /home/me".
  if (const SpaceNode* space = space_of(row); space && has_one_pane(*space)) add(space->label);
  if (is_active(row)) add("Сейчас");
  if (is_paused(row)) add("‖ Пауза");
  if (node && node->open) add("●");
  add(session_state_word(node ? std::string_view(node->state) : "idle"));
  add(pane.directory);
  return text;
}

// ---- The selection ----

std::optional<ServerRowKey> ServerTree::selected_key() const {
  if (!selected_) return std::nullopt;
  return key(rows_[*selected_]);
}

std::optional<size_t> ServerTree::default_row() const {
  auto first = [this](auto is_wanted) -> std::optional<size_t> {
    auto found = std::ranges::find_if(rows_, is_wanted);
    if (found == rows_.end()) return std::nullopt;
    return static_cast<size_t>(found - rows_.begin());
  };
  auto is_pane = [](const ServerRow& row) { return row.kind == RowKind::Pane; };
  std::optional<size_t> chosen;
  if (words_.empty()) {
    // Or its server, where that is folded.
    chosen = first([&](const ServerRow& row) {
      // is_active() holds for every row of the shown server, so headings count only when folded,
      // where just the server's row is left.
      return is_active(row) && (is_pane(row) || !is_expanded(row));
    });
  }
  // Also the way taken while words are typed: the first match, wherever the shown pane is.
  if (!chosen) chosen = first(is_pane);
  if (!chosen) chosen = first([&](const ServerRow& row) { return is_active(row); });
  // The first row is the last resort; an empty list gives no selection.
  return chosen || rows_.empty() ? chosen : 0;
}

void ServerTree::select(const ServerRowKey& key, Meant meant) {
  std::optional<size_t> row = find(key);
  // An unknown key leaves the selection as it was.
  if (!row) return;
  selected_ = row;
  meant_ = meant;
  select_typed_name();
}

void ServerTree::move_selection(int64_t step) {
  auto is_pane = [](const ServerRow& row) { return row.kind == RowKind::Pane; };
  // If only headings match, they stay selectable, or the keys would do nothing.
  const bool only_panes = !words_.empty() && std::ranges::any_of(rows_, is_pane);
  auto can_be_selected = [&](const ServerRow& row) {
    return only_panes ? is_pane(row) : row.kind != RowKind::Tab;
  };
  if (step == 0) return;
  const int64_t direction = step < 0 ? -1 : 1;
  const auto count = static_cast<int64_t>(rows_.size());
  // Without a selection the walk starts just outside the list, and the loop below takes one step
  // whatever the size: down to the first selectable row or up to the last.
  int64_t row = selected_ ? static_cast<int64_t>(*selected_) : step < 0 ? count : -1;
  // Only selectable rows use up steps. In make, vim, the tab "Логи", tail, two steps down from
  // make end on tail.
  for (int64_t left = selected_ ? std::abs(step) : 1; left > 0;) {
    row += direction;
    // Each step has already been stored, so a step of 100 stops at the last row it could reach.
    if (row < 0 || row >= count) return;
    if (!can_be_selected(rows_[static_cast<size_t>(row)])) continue;
    selected_ = static_cast<size_t>(row);
    meant_ = Meant::Chosen;
    --left;
  }
}

}  // namespace corvel
