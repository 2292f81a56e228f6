/*
 * Turns the connected servers, the shown pane, the favorites and the typed filter into rows with
 * one selected row. Changes to these end in make_rows() and then find_selected(), because
 * selected_ is an index into rows_ and means nothing once the rows are replaced; selection_.key is
 * what lasts. Rows hold indexes into servers_, so keys, titles and details are worked out through
 * server_of(). While words are typed, the earlier selection waits in held_. One server gives a
 * tree or plain panes with commands below, several come from build_server_rows() without commands,
 * and much of the code branches on has_several().
 */
#include "corvel/palette/session_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/control_chars.h"
#include "base/search_words.h"
#include "base/trim.h"
#include "base/unicode/graphemes.h"
#include "base/unicode/letter_case.h"
#include "corvel/palette/server_rows.h"

namespace corvel {

using ListRowKind = SessionRow::Kind;

// ---- What there is ----

void SessionList::show(std::vector<ConnectedServer> servers, Active active) {
  for (ConnectedServer& server : servers) {
    // Servers are matched by their session pointer, so a server that comes again with the same
    // session keeps its `texts`. Two servers without a session would match too, hence the null
    // check. This has to come before servers_ is replaced.
    auto same = std::ranges::find(servers_, server.session, &ConnectedServer::session);
    if (server.session && same != servers_.end()) server.texts = same->texts;
  }
  // Read before servers_ changes. Going from one server to several, or back, gives wholly
  // different rows, so the names are hidden and a selection that the user didn't choose is made
  // again.
  const bool had_several = has_several();
  // servers_ never becomes empty here, and servers_[0] is used without a check elsewhere.
  if (!servers.empty()) servers_ = std::move(servers);
  if (has_several() != had_several) {
    selection_.shows_names = false;
    select_anew();
  }
  // This also rebuilds the rows, for the new servers and the new pane together.
  set_active(std::move(active));
}

void SessionList::set_active(Active active) {
  // Another terminal may have come behind the list.
  const bool has_come = active.pane && active.pane != active_.pane;
  active_ = std::move(active);
  // A pane that merely ended doesn't count as having come, so the selection stays as it is then.
  // It has to be dropped before rebuild(), which looks for the default row.
  if (has_come) select_anew();
  rebuild();
}

void SessionList::set_server_label(SlotId server, std::string label) {
  for (ConnectedServer& known : servers_)
    if (known.slot == server) known.label = label;
  // A label is more than text on a row: select_typed_name() compares what is typed with it, so the
  // selection may move as well.
  rebuild();
}

void SessionList::set_favorites(std::set<PaneKey> favorites) {
  // Equal favorites leave generation_ alone, so nobody who watches it sees a change.
  if (favorites == favorites_) return;
  favorites_ = std::move(favorites);
  rebuild();
}

const ConnectedServer& SessionList::server() const {
  // Static because a reference to it is returned.
  static const ConnectedServer away;
  // A single server is returned whatever active_.server says.
  if (!has_several()) return servers_[0];
  const ConnectedServer* current = find_server(active_.server);
  return current ? *current : away;
}

const ConnectedServer* SessionList::find_server(SlotId slot) const {
  auto found = std::ranges::find(servers_, slot, &ConnectedServer::slot);
  return found == servers_.end() ? nullptr : &*found;
}

const ProjectedRow* SessionList::find_pane(SlotId server, std::string_view pane_id) const {
  const ConnectedServer* known = find_server(server);
  if (!known) return nullptr;
  // Only the id is compared here. Whoever needs the very same pane must compare instance_uuid too,
  // as find_shown() does. Don't keep the pointer past the next show().
  auto found = std::ranges::find(known->running(), pane_id, &ProjectedRow::pane_id);
  return found == known->running().end() ? nullptr : &*found;
}

bool SessionList::is_active(const SessionRow& row) const {
  const ConnectedServer& server = server_of(row);
  if (server.slot != active_.server) return false;
  // Spaces and tabs are never active, even when they hold the shown pane.
  return row.kind == ListRowKind::Server ||
         (row.is_pane() && active_.pane && server.pane(row).pane_id == active_.pane->pane_id);
}

// ---- Rows ----

void SessionList::rebuild() {
  make_rows();
  find_selected();
}

void SessionList::make_rows() {
  ++generation_;
  if (has_several()) {
    // The commands are left out among several servers, which is why code for them can use
    // servers_[0].
    rows_ = build_server_rows(servers_, words_, expansion_.collapsed_servers);
    return;
  }
  const ConnectedServer& server = servers_[0];
  if (server.session) {
    rows_ = build_session_tree_rows({.session = *server.session,
                                     .words = words_,
                                     .search = words_.empty() ? nullptr : &server.search(),
                                     .left = words_.all(),
                                     .paused = server.paused,
                                     .favorites = favorites_},
                                    expansion_);
  } else {
    rows_.clear();
    // add_commands() must come after this, because add_panes() takes every row in rows_ for a
    // pane.
    add_panes();
  }
  add_commands();
}

void SessionList::add_panes() {
  const ConnectedServer& server = servers_[0];
  for (uint32_t i = 0; i < server.panes.size(); ++i) {
    // A pane stays when its own text leaves none of the words over. The row keeps the index into
    // server.panes, not a position among the rows.
    if (words_.empty() || words_.left_by(server.search().pane(i), words_.all()) == 0)
      rows_.push_back({.kind = ListRowKind::Pane, .pane = i});
  }
  if (favorites_.empty()) return;
  // Stable, so both halves keep their order: with the third of three panes as a favorite, the rows
  // are 3, 1, 2.
  std::ranges::stable_partition(
      rows_, [this](const SessionRow& row) { return is_favorite(*key(row).pane()); });
}

void SessionList::add_commands() {
  // The commands are matched by the whole typed text, not word by word: "оТсо" becomes "отсо",
  // which is within "отсоединиться", so Detach stays and New goes. An empty filter is within every
  // name and leaves both.
  const std::string typed = base::to_lower(base::trim(filter_));
  auto is_found = [&](std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view name) { return name.contains(typed); });
  };
  if (is_found({"новая сессия", "new session"})) rows_.push_back({.kind = ListRowKind::New});
  // Without a shown pane there is nothing to detach from.
  if (active_.pane && is_found({"отсоединиться", "detach (leave process running)"}))
    rows_.push_back({.kind = ListRowKind::Detach});
}

RowKey SessionList::key(const SessionRow& row) const {
  const ConnectedServer& server = server_of(row);
  // Reads the server's session, so it must be called for spaces and tabs alone.
  auto branch = [&](std::optional<std::string> tab) {
    return RowKey::Branch{server.session->source, {server.space(row).id, std::move(tab)}};
  };
  switch (row.kind) {
    case ListRowKind::Server: return {server.slot, RowKey::Server{}};
    case ListRowKind::Space: return {server.slot, branch(std::nullopt)};
    case ListRowKind::Tab: return {server.slot, branch(server.tab(row).id)};
    case ListRowKind::Leaf:
    case ListRowKind::Pane: {
      const ProjectedRow& pane = server.pane(row);
      return {server.slot, PaneKey{server.target, pane.instance_uuid, pane.pane_id}};
    }
    case ListRowKind::New: return {server.slot, RowKey::Command::New};
    case ListRowKind::Detach: break;
  }
  return {server.slot, RowKey::Command::Detach};
}

bool SessionList::is(const SessionRow& row, const RowKey& key) const {
  // Most rows are told apart by their ids, without making a key.
  const ConnectedServer& server = server_of(row);
  if (server.slot != key.server) return false;
  if (const PaneKey* pane = key.pane()) {
    if (!row.is_pane() || server.pane(row).pane_id != pane->pane_id) return false;
  } else if (const RowKey::Branch* branch = key.branch()) {
    if (!row.is_branch() || server.space(row).id != branch->target.space) return false;
  }
  // The checks above only rule rows out. The full comparison decides, since a key also holds the
  // tab, the target and the instance.
  return this->key(row) == key;
}

template <class F>
std::optional<size_t> SessionList::find_first(F is_wanted) const {
  auto found = std::ranges::find_if(rows_, is_wanted);
  if (found == rows_.end()) return std::nullopt;
  return static_cast<size_t>(found - rows_.begin());
}

std::optional<size_t> SessionList::find(const RowKey& key) const {
  return find_first([&](const SessionRow& row) { return is(row, key); });
}

// ---- What they say ----

std::string SessionList::title(const SessionRow& row) const {
  const ConnectedServer& server = server_of(row);
  switch (row.kind) {
    case ListRowKind::Server: return server.label;
    case ListRowKind::Space: return space_title(server.space(row));
    case ListRowKind::Tab: {
      std::string text = tab_title(server.space(row), row.tab);
      // Among several servers a tab has no detail, so its title carries the count and the pause:
      // "Логи" with one pane becomes "Логи (1)", and "‖ Логи (1) · Пауза" when paused.
      if (!has_several()) return text;
      text += fmt::format(" ({})", row.counts.panes);
      return is_paused(row) ? fmt::format("‖ {} · Пауза", text) : text;
    }
    case ListRowKind::Leaf:
    case ListRowKind::Pane: return server.pane(row).title;
    case ListRowKind::New: return "Новая сессия";
    case ListRowKind::Detach: break;
  }
  return "Отсоединиться";
}

std::string SessionList::detail(const SessionRow& row) const {
  if (has_several()) return detail_among_servers(row);
  const ConnectedServer& server = servers_[0];
  switch (row.kind) {
    case ListRowKind::Server: break;
    case ListRowKind::Space: {
      const SpaceNode& space = server.space(row);
      std::string panes = pane_count_caption(row.counts);
      // Such a tab has no row of its own, so counting it would only puzzle.
      if (has_plain_tab(space)) return fmt::format("{} · {}", space.id, panes);
      // Fewer tabs are shown than there are when a filter hides some: one of two reads "1 из 2",
      // otherwise it is just "2".
      std::string tabs = row.counts.shown_tabs < space.tabs.size()
                             ? fmt::format("{} из {}", row.counts.shown_tabs, space.tabs.size())
                             : fmt::to_string(space.tabs.size());
      return fmt::format("{} · вкладки: {} · {}", space.id, tabs, panes);
    }
    case ListRowKind::Tab:
      return fmt::format("{} · {}", server.tab(row).id, pane_count_caption(row.counts));
    case ListRowKind::Leaf: return pane_detail(row, server.pane(row).pane_id);
    case ListRowKind::Pane: {
      const std::string& directory = server.pane(row).directory;
      if (!is_paused(row)) return directory;
      return directory.empty() ? "‖ Пауза" : fmt::format("‖ Пауза · {}", directory);
    }
    case ListRowKind::New: return new_session_detail();
    case ListRowKind::Detach: break;
  }
  return "Процесс продолжит работу";
}

std::string SessionList::detail_among_servers(const SessionRow& row) const {
  if (row.kind == ListRowKind::Tab) return {};
  if (row.is_pane()) {
    // A pane outside a tree has no space to ask for.
    const SpaceNode* space = row.is_in_tree() ? &server_of(row).space(row) : nullptr;
    return pane_detail(row, space && has_one_pane(*space) ? space->label : "");
  }
  std::string panes = pane_count_caption(row.counts);
  return is_active(row) ? panes + " · активный" : panes;
}

std::string SessionList::pane_detail(const SessionRow& row, std::string text) const {
  const PaneNode* leaf = server_of(row).leaf(row);
  // Puts the separator only between two parts that aren't empty, so a missing beginning or
  // directory leaves no stray dot.
  auto add = [&](std::string_view part) {
    if (!text.empty() && !part.empty()) text += " · ";
    text += part;
  };
  if (is_active(row)) add("Сейчас");
  if (is_paused(row)) add("‖ Пауза");
  if (leaf && leaf->open) add("●");
  // A pane without a node in a tree has no known state and is told as idle.
  add(session_state_word(leaf ? std::string_view(leaf->state) : "idle"));
  add(server_of(row).pane(row).directory);
  return text;
}

std::string SessionList::new_session_detail() const {
  const ConnectedServer& server = servers_[0];
  const std::string label = server.label.empty() ? "Сервер" : server.label;
  if (!server.session) return label;
  // Null when no pane is shown and also when the shown one doesn't run; both give the general text
  // below.
  const ProjectedRow* here =
      active_.pane ? find_pane(active_.server, active_.pane->pane_id) : nullptr;
  if (!here) return fmt::format("{} · Space Corvel", label);
  return fmt::format("Текущая панель · {} · {} · {}", here->space_label, here->space_id,
                     here->directory);
}

// ---- The filter ----

void SessionList::type(std::string_view text) {
  filter_ += base::without_controls(base::fit_search(filter_, text));
  filter_changed();
}

void SessionList::delete_char() {
  if (filter_.empty()) return;
  // Cuts at the start of the last grapheme, so a letter goes together with its combining marks and
  // no UTF-8 sequence is left half.
  filter_.resize(base::previous_grapheme(filter_, filter_.size()));
  filter_changed();
}

void SessionList::clear_filter() {
  if (filter_.empty()) return;
  // Must be read before filter_changed(), which puts the selection from held_ back. If nothing was
  // selected before the call, that one is cleared again.
  const bool was_cleared = selection_.is_cleared;
  filter_.clear();
  filter_changed();
  if (was_cleared) clear_selection();
}

void SessionList::filter_changed() {
  const bool was_filtering = !words_.empty();
  FilterWords words(filter_);
  // Text that leaves the words the same changes neither rows nor selection.
  if (words.words == words_.words) return;
  words_ = std::move(words);
  // What was folded under one filter is open again under the next.
  expansion_.collapsed_in_filter.clear();
  // Not rebuild(): the selection has to be swapped between making the rows and looking for the
  // selected one, and find() below needs the new rows.
  make_rows();
  if (!was_filtering) {
    // The first words put the selection aside and start with an empty one.
    held_ = std::exchange(selection_, {});
  } else if (words_.empty()) {
    selection_ = std::exchange(held_, {});
    // words_ is empty by now, which select_anew() requires. A restored selection stays only if the
    // user chose it; otherwise the shown terminal is looked up afresh.
    select_anew();
  } else {
    selection_.meant = Meant::Found;
    // A key that the new words hide is dropped quietly. Left in place, find_selected() would take
    // it for something gone and clear the selection, and the first match wouldn't be selected.
    if (selection_.key && !find(*selection_.key)) selection_.key.reset();
  }
  find_selected();
}

// ---- The selection ----

/// The rows are others than before, but what Enter leads to stays the same.
void SessionList::find_selected() {
  selected_ = selection_.key ? find_shown(*selection_.key) : std::nullopt;
  if (selection_.key && !selected_) {
    // Nothing takes the place of what has gone, but for a command that can't be given any more.
    const bool was_command = selection_.key->command();
    selection_ = {};
    if (!was_command) clear_selection();
  }
  // This assigns selected_ too. No key is stored for such a row, so the next rebuild asks again
  // and a session that comes can end it.
  const bool has_only_choice = !selected_ && (selected_ = only_choice());
  if (!selected_ && !is_cleared()) selected_ = default_row();
  // If a folded group stands in for a hidden pane, the key becomes that of the group, so opening
  // the group later keeps the group selected.
  if (selected_ && !has_only_choice) selection_.key = key(rows_[*selected_]);
  // Last, because a typed name may overrule the row found above.
  select_typed_name();
}

/// Unless the user has chosen something, or typed.
void SessionList::select_anew() {
  // Does nothing while words are typed; filter_changed() calls it once they are gone.
  if (words_.empty() && selection_.meant != Meant::Chosen) selection_ = {};
}

void SessionList::select_typed_name() {
  if (words_.empty()) return;
  const std::optional<size_t> before = selected_;
  // Tells how well a row fits the typed name. Groups and commands are merely Found.
  auto look_at = [this](size_t index) {
    const SessionRow& row = rows_[index];
    if (!row.is_pane()) return Meant::Found;
    const ConnectedServer& server = server_of(row);
    return words_.name.look_at(server.pane(row), server.label, server.slot == active_.server,
                               active_.space);
  };
  select_meant(rows_.size(), look_at, selected_, selection_.meant);
  // Only a move replaces the key, and with it the names are hidden.
  if (selected_ != before) selection_ = {.key = key(rows_[*selected_]), .meant = selection_.meant};
}

std::optional<size_t> SessionList::only_choice() const {
  auto is_empty = [](const ConnectedServer& server) {
    // A server whose session is unknown doesn't count as empty, so its mere absence doesn't make
    // New the only choice.
    return server.session && server.session->spaces.empty();
  };
  if (!std::ranges::all_of(servers_, is_empty)) return std::nullopt;
  return find_first(
      [this](const SessionRow& row) { return row.kind == ListRowKind::New || is_active(row); });
}

std::optional<size_t> SessionList::default_row() const {
  std::optional<size_t> row;
  // First the shown terminal, or the folded group that hides it.
  if (words_.empty() && active_.pane) row = find_shown({active_.server, *active_.pane});
  // Whoever comes to a server without terminals wants one there.
  const ConnectedServer* server = find_server(active_.server);
  if (!row && words_.empty() && has_several() && server && server->running().empty())
    row = find({active_.server});
  // One server's groups are folded until somebody looks into them.
  if (!row && (has_several() || !words_.empty())) row = find_first(&SessionRow::is_pane);
  if (row) return row;
  // The first row of all. Without words a command isn't taken by default, but "new" typed leaves
  // only "Новая сессия", and that is selected.
  return find_first([this](const SessionRow& row) { return !words_.empty() || !row.is_command(); });
}

/// The row of the thing, or of the folded group that hides it. None where the thing has gone.
std::optional<size_t> SessionList::find_shown(const RowKey& key) const {
  std::optional<size_t> row = find(key);
  const PaneKey* pane = key.pane();
  const ProjectedRow* hidden = row || !pane ? nullptr : find_pane(key.server, pane->pane_id);
  // The same id in another instance is another pane, so no group stands in for it.
  if (!hidden || hidden->instance_uuid != pane->instance_uuid) return row;
  // Takes the topmost folded group. With the pane in "Сборка" of "Проект", that is "Проект" while
  // it is folded, and "Сборка" once "Проект" is open.
  return find_first([&](const SessionRow& row) {
    const ConnectedServer& server = server_of(row);
    if (server.slot != key.server || !can_toggle(row) || is_expanded(row)) return false;
    return row.kind == ListRowKind::Server ||
           (server.space(row).id == hidden->space_id &&
            (row.kind == ListRowKind::Space || server.tab(row).id == hidden->tab_id));
  });
}

void SessionList::clear_selection() {
  // Chosen, so that a terminal which comes later doesn't undo it through select_anew().
  selection_ = {.is_cleared = true, .meant = Meant::Chosen};
  selected_ = only_choice();
}

void SessionList::select(const RowKey& key) {
  selection_ = {.key = key, .meant = Meant::Chosen};
  // Looks for the row itself, not for a group that hides it. The fresh Selection also hides the
  // names.
  selected_ = find(key);
}

void SessionList::move_selection(int64_t step) {
  // Among several servers a tab is only a heading, and whoever types looks for a pane.
  const bool only_panes = !words_.empty() && find_first(&SessionRow::is_pane);
  auto can_be_selected = [&](const SessionRow& row) {
    return !has_several() || (only_panes ? row.is_pane() : row.kind != ListRowKind::Tab);
  };
  if (step == 0) return;
  const int64_t direction = step < 0 ? -1 : 1;
  const auto count = static_cast<int64_t>(rows_.size());
  // Without a selected row it starts just outside the list: up enters at the last row, down at the
  // first. Any step then counts as one.
  int64_t row = selected_ ? static_cast<int64_t>(*selected_) : step < 0 ? count : -1;
  std::optional<size_t> to = selected_;
  for (int64_t left = selected_ ? std::abs(step) : 1; left > 0;) {
    row += direction;
    if (row < 0 || row >= count) break;
    // Rows that are passed over don't use up the step.
    if (!can_be_selected(rows_[static_cast<size_t>(row)])) continue;
    to = static_cast<size_t>(row);
    --left;
  }
  // When there is nowhere to go, the old row is selected again, which makes a default row the
  // user's choice.
  if (to) select(key(rows_[*to]));
}

void SessionList::select_pane(const PaneKey& pane) {
  const RowKey key{server().slot, pane};
  // A pane inside a folded group has no row, and then nothing changes.
  if (!find(key)) return;
  // Read before select(), which resets the flag.
  const bool had_names = selection_.key == key && selection_.shows_names;
  select(key);
  selection_.shows_names = !had_names;
}

const ProjectedRow* SessionList::selected_terminal() const {
  const SessionRow* row = selected_row();
  if (!row || !row->is_pane()) return nullptr;
  const ConnectedServer& server = server_of(*row);
  // A sleeping pane has a row but isn't among the running ones, so this gives null for it.
  return find_pane(server.slot, server.pane(*row).pane_id);
}

std::optional<SessionList::Names> SessionList::names() const {
  const ProjectedRow* pane = selection_.shows_names ? selected_terminal() : nullptr;
  if (!pane) return std::nullopt;
  return Names{pane->title, pane->tab_label, pane->space_label};
}

const SpaceNode* SessionList::selected_space() const {
  const SessionRow* row = selected_row();
  return row && row->is_in_tree() ? &server_of(*row).space(*row) : nullptr;
}

// ---- Groups ----

bool SessionList::is_expanded(const SessionRow& row) const {
  const ConnectedServer& server = server_of(row);
  if (row.kind == ListRowKind::Server)
    return !words_.empty() || !expansion_.collapsed_servers.contains(server.slot);
  // From here on the row must be a space or a tab, which can_toggle() makes sure of for callers
  // that ask it first.
  RowTarget target{server.space(row).id};
  if (row.kind == ListRowKind::Tab) target.tab = server.tab(row).id;
  return expansion_.is_expanded(server.session->source.instance_uuid, target, !words_.empty());
}

void SessionList::toggle(const SessionRow& row) {
  if (!can_toggle(row)) return;
  // `row` may lie in rows_, which rebuild() replaces, so what is needed of it is taken before.
  const RowKey key = this->key(row);
  std::set<SlotId>& folded = expansion_.collapsed_servers;
  if (const RowKey::Branch* branch = key.branch()) {
    mark_expanded(branch->target, !is_expanded(row));
  } else if (folded.erase(key.server) == 0) {
    folded.insert(key.server);
  }
  rebuild();
}

/// Among several servers only those open and close, and only while nothing is typed.
bool SessionList::can_toggle(const SessionRow& row) const {
  return has_several() ? row.kind == ListRowKind::Server && words_.empty() : row.is_branch();
}

/// A group of the listed tree.
void SessionList::mark_expanded(const RowTarget& target, bool expanded) {
  // The two sets mean opposite things: without words groups are folded and the open ones are
  // marked, with words they are open and the folded ones are marked.
  std::set<RowTarget>& marks = words_.empty()
                                   ? expansion_.expanded[servers_[0].session->source.instance_uuid]
                                   : expansion_.collapsed_in_filter;
  // Opening without words and folding with words insert a mark; the other two cases erase it.
  if (expanded == words_.empty()) {
    marks.insert(target);
  } else {
    marks.erase(target);
  }
}

void SessionList::expand_all(bool expanded) {
  const ConnectedServer& server = this->server();
  if (has_several() || !server.session) return;
  for (const SpaceNode& space : server.session->spaces) {
    mark_expanded({space.id, std::nullopt}, expanded);
    for (const TabNode& tab : space.tabs) mark_expanded({space.id, tab.id}, expanded);
  }
  // Folding takes the rows of tabs and panes away. A selected tab would then count as gone and
  // clear the selection, so its space is selected first.
  if (const SpaceNode* space = expanded ? nullptr : selected_space())
    selection_.key = {server.slot, RowKey::Branch{server.session->source, {space->id, {}}}};
  rebuild();
}

void SessionList::expand_selected(bool expand) {
  if (!selected_) return;
  // A copy, because toggle() and select() work on the list that the row came from.
  const SessionRow row = rows_[*selected_];
  if (can_toggle(row) && is_expanded(row) != expand) return toggle(row);
  if (has_several() || !row.is_in_tree()) return;
  if (expand) {
    // Goes in only if the next row is a tab or a pane; another space or a command means that the
    // group shows nothing.
    const size_t next = *selected_ + 1;
    bool goes_in = row.is_branch() && next < rows_.size() && rows_[next].is_in_tree() &&
                   rows_[next].kind != ListRowKind::Space;
    if (goes_in) move_selection(1);
    return;
  }
  const ConnectedServer& server = server_of(row);
  const SpaceNode& space = server.space(row);
  // The parent is the space, except for a pane whose tab has a row. A space is its own parent
  // here, so a folded one stays selected.
  RowTarget parent{space.id};
  if (row.kind == ListRowKind::Leaf && !has_plain_tab(space)) parent.tab = server.tab(row).id;
  select({server.slot, RowKey::Branch{server.session->source, std::move(parent)}});
}

}  // namespace corvel
