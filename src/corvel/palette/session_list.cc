#include "corvel/palette/session_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/control_chars.h"
#include "base/search_words.h"
#include "base/trim.h"
#include "base/unicode/graphemes.h"
#include "base/unicode/letter_case.h"

namespace corvel {

using ListRowKind = SessionRow::Kind;

// ---- What there is ----

void SessionList::show(Contents contents, std::optional<PaneKey> active) {
  contents_ = std::move(contents);
  active_ = std::move(active);
  search_.reset();
  rebuild(Lost::Clears);
}

void SessionList::set_active(std::optional<PaneKey> pane) {
  if (pane == active_) return;
  active_ = std::move(pane);
  rebuild(Lost::TakesAnother);  // only "Отсоединиться" may have gone
}

void SessionList::set_shown_space(PaneSpace space) {
  if (space == shown_space_) return;
  shown_space_ = std::move(space);
  select_typed_name();
}

void SessionList::set_paused(PausedMarks paused) {
  if (paused == paused_) return;
  paused_ = std::move(paused);
  rebuild(Lost::Clears);
}

void SessionList::set_favorites(std::set<PaneKey> favorites) {
  if (favorites == favorites_) return;
  favorites_ = std::move(favorites);
  rebuild(Lost::Clears);
}

std::span<const ProjectedRow> SessionList::panes() const {
  return session() ? session()->rows : contents_.panes;
}

const ProjectedRow* SessionList::find_pane(std::string_view pane_id) const {
  auto found = std::ranges::find(panes(), pane_id, &ProjectedRow::pane_id);
  return found == panes().end() ? nullptr : &*found;
}

// ---- Rows ----

void SessionList::rebuild(Lost lost) {
  if (!words_.empty() && !search_)
    search_ = session() ? SessionSearch(*session()) : SessionSearch(contents_.panes);
  if (session()) {
    rows_ = build_session_tree_rows({.session = *session(),
                                     .words = words_,
                                     .search = search_ ? &*search_ : nullptr,
                                     .left = words_.all(),
                                     .paused = paused_,
                                     .favorites = favorites_},
                                    expansion_);
  } else {
    rows_.clear();
    add_panes();
  }
  add_commands();
  ++generation_;
  repair_selection(lost);
}

void SessionList::add_panes() {
  for (uint32_t i = 0; i < contents_.panes.size(); ++i) {
    if (words_.empty() || words_.left_by(search_->pane(i), words_.all()) == 0)
      rows_.push_back({.kind = ListRowKind::Pane, .pane = i});
  }
  if (favorites_.empty()) return;
  std::ranges::stable_partition(
      rows_, [this](const SessionRow& row) { return is_favorite(*key(row).pane()); });
}

void SessionList::add_commands() {
  const std::string typed = base::to_lower(base::trim(filter_));
  auto is_found = [&](std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view name) { return name.contains(typed); });
  };
  if (is_found({"новая сессия", "new session"})) rows_.push_back({.kind = ListRowKind::New});
  if (active_ && is_found({"отсоединиться", "detach (leave process running)"}))
    rows_.push_back({.kind = ListRowKind::Detach});
}

const ProjectedRow& SessionList::pane_of(const SessionRow& row) const {
  return row.kind == ListRowKind::Pane ? contents_.panes[row.pane]
                                       : tab_of(row).panes[row.pane].row;
}

RowKey SessionList::key(const SessionRow& row) const {
  auto pane_key = [&] {
    const ProjectedRow& pane = pane_of(row);
    return PaneKey{contents_.target, pane.instance_uuid, pane.pane_id};
  };
  switch (row.kind) {
    case ListRowKind::Space:
      return {RowKey::Branch{session()->source, {space_of(row).id, std::nullopt}}};
    case ListRowKind::Tab:
      return {RowKey::Branch{session()->source, {space_of(row).id, tab_of(row).id}}};
    case ListRowKind::Leaf:
      return {RowKey::Leaf{session()->source, {space_of(row).id, tab_of(row).id}, pane_key()}};
    case ListRowKind::Pane: return {RowKey::Pane{pane_key()}};
    case ListRowKind::New: return {RowKey::Command::New};
    case ListRowKind::Detach: break;
  }
  return {RowKey::Command::Detach};
}

bool SessionList::is(const SessionRow& row, const RowKey& key) const {
  // Most rows are told apart by their ids, without making a key.
  if (const PaneKey* pane = key.pane()) {
    if (!row.is_pane() || pane_of(row).pane_id != pane->pane_id) return false;
  } else if (const RowKey::Branch* branch = key.branch()) {
    if (!row.is_branch() || space_of(row).id != branch->target.space) return false;
  }
  return this->key(row) == key;
}

std::optional<size_t> SessionList::find(const RowKey& key) const {
  auto found = std::ranges::find_if(rows_, [&](const SessionRow& row) { return is(row, key); });
  if (found == rows_.end()) return std::nullopt;
  return static_cast<size_t>(found - rows_.begin());
}

// ---- What they say ----

std::string SessionList::title(const SessionRow& row) const {
  switch (row.kind) {
    case ListRowKind::Space: return space_title(space_of(row));
    case ListRowKind::Tab: return tab_title(space_of(row), row.tab);
    case ListRowKind::Leaf:
    case ListRowKind::Pane: return pane_of(row).title;
    case ListRowKind::New: return "Новая сессия";
    case ListRowKind::Detach: break;
  }
  return "Отсоединиться";
}

std::string SessionList::detail(const SessionRow& row) const {
  switch (row.kind) {
    case ListRowKind::Space: {
      const SpaceNode& space = space_of(row);
      std::string panes = pane_count_caption(row.counts);
      if (has_plain_tab(space)) return fmt::format("{} · {}", space.id, panes);
      std::string tabs = row.counts.shown_tabs < space.tabs.size()
                             ? fmt::format("{} из {}", row.counts.shown_tabs, space.tabs.size())
                             : fmt::to_string(space.tabs.size());
      return fmt::format("{} · вкладки: {} · {}", space.id, tabs, panes);
    }
    case ListRowKind::Tab:
      return fmt::format("{} · {}", tab_of(row).id, pane_count_caption(row.counts));
    case ListRowKind::Leaf: return leaf_detail(row);
    case ListRowKind::Pane: {
      const std::string& directory = pane_of(row).directory;
      if (!is_paused(row)) return directory;
      return directory.empty() ? "‖ Пауза" : fmt::format("‖ Пауза · {}", directory);
    }
    case ListRowKind::New: return new_session_detail();
    case ListRowKind::Detach: break;
  }
  return "Процесс продолжит работу";
}

std::string SessionList::leaf_detail(const SessionRow& row) const {
  const PaneNode& pane = tab_of(row).panes[row.pane];
  std::string text = pane.row.pane_id;
  auto add = [&](std::string_view part) { text.append(" · ").append(part); };
  if (key(row).pane() && active_ == *key(row).pane()) add("Сейчас");
  if (is_paused(row)) add("‖ Пауза");
  if (pane.open) add("●");
  add(session_state_word(pane.state));
  if (!pane.row.directory.empty()) add(pane.row.directory);
  return text;
}

std::string SessionList::new_session_detail() const {
  const std::string_view server =
      server_label_.empty() ? "Сервер" : std::string_view(server_label_);
  if (!session()) return std::string(server);
  const ProjectedRow* here = active_ ? find_pane(active_->pane_id) : nullptr;
  if (!here) return fmt::format("{} · Space Corvel", server);
  return fmt::format("Текущая панель · {} · {} · {}", here->space_label, here->space_id,
                     here->directory);
}

bool SessionList::is_expanded(const SessionRow& row) const {
  RowTarget target{space_of(row).id};
  if (row.kind == ListRowKind::Tab) target.tab = tab_of(row).id;
  return expansion_.is_expanded(target, !words_.empty());
}

bool SessionList::is_paused(const SessionRow& row) const {
  switch (row.kind) {
    case ListRowKind::Space: return paused_.spaces.contains(space_of(row).id);
    case ListRowKind::Tab:
    case ListRowKind::Leaf: return paused_.has(space_of(row).id, tab_of(row).id);
    case ListRowKind::Pane: {
      const ProjectedRow& pane = pane_of(row);
      return paused_.has(pane.space_id, pane.tab_id.empty() ? pane.pane_id : pane.tab_id);
    }
    default: return false;
  }
}

// ---- The filter ----

void SessionList::type(std::string_view text) {
  filter_ += base::without_controls(base::fit_search(filter_, text));
  filter_changed();
}

void SessionList::delete_char() {
  if (filter_.empty()) return;
  filter_.resize(base::previous_grapheme(filter_, filter_.size()));
  filter_changed();
}

void SessionList::clear_filter() {
  if (filter_.empty()) return;
  filter_.clear();
  filter_changed();
}

void SessionList::filter_changed() {
  const bool was_filtering = !words_.empty();
  FilterWords words(filter_);
  if (words.words == words_.words) return;
  words_ = std::move(words);
  expansion_.collapsed_in_filter.clear();
  Lost lost = Lost::TakesAnother;
  if (!was_filtering) {
    held_ = std::exchange(selection_, {});
  } else if (words_.empty() && held_) {
    selection_ = *std::exchange(held_, {});
    lost = Lost::Clears;
  }
  selection_.meant = Meant::Found;
  rebuild(lost);
}

// ---- The selection ----

void SessionList::repair_selection(Lost lost) {
  selected_ = selection_.key ? find(*selection_.key) : std::nullopt;
  if (!selected_ && selection_.key && lost == Lost::Clears) clear_selection();
  if (!selected_ && !selection_.is_cleared) {
    selected_ = default_row();
    selection_ = {.meant = selection_.meant};
    if (selected_) selection_.key = key(rows_[*selected_]);
  }
  if (!selected_) selected_ = only_choice();
  select_typed_name();
}

void SessionList::select_typed_name() {
  const std::optional<size_t> before = selected_;
  auto look_at = [this](size_t row) {
    return rows_[row].is_pane() ? words_.name.look_at(pane_of(rows_[row]), true, shown_space_)
                                : Meant::Found;
  };
  select_meant(rows_.size(), look_at, selected_, selection_.meant);
  if (selected_ != before) selection_ = {.key = key(rows_[*selected_]), .meant = selection_.meant};
}

std::optional<size_t> SessionList::only_choice() const {
  const bool is_alone =
      session() && session()->spaces.empty() && !rows_.empty() && rows_[0].kind == ListRowKind::New;
  return is_alone ? std::optional<size_t>(0) : std::nullopt;
}

std::optional<size_t> SessionList::default_row() const {
  auto find_kind = [this](std::initializer_list<ListRowKind> kinds) -> std::optional<size_t> {
    auto found = std::ranges::find_if(rows_, [&](const SessionRow& row) {
      return std::ranges::find(kinds, row.kind) != kinds.end();
    });
    if (found == rows_.end()) return std::nullopt;
    return static_cast<size_t>(found - rows_.begin());
  };
  if (!words_.empty()) {
    std::optional<size_t> leaf = find_kind({ListRowKind::Leaf});
    return leaf || rows_.empty() ? leaf : 0;
  }
  std::optional<size_t> active = active_ ? find_shown(*active_) : std::nullopt;
  return active ? active : find_kind({ListRowKind::Pane, ListRowKind::Space, ListRowKind::Tab});
}

std::optional<size_t> SessionList::find_shown(const PaneKey& pane) const {
  if (std::optional<size_t> row = find_pane_row(pane)) return row;
  const ProjectedRow* folded = session() ? find_pane(pane.pane_id) : nullptr;
  if (!folded || folded->instance_uuid != pane.instance_uuid) return std::nullopt;
  auto find_group = [&](std::optional<std::string> tab) {
    return find({RowKey::Branch{session()->source, {folded->space_id, std::move(tab)}}});
  };
  std::optional<size_t> tab = find_group(folded->tab_id);
  return tab ? tab : find_group(std::nullopt);
}

std::optional<size_t> SessionList::find_pane_row(const PaneKey& pane) const {
  auto found = std::ranges::find_if(rows_, [&](const SessionRow& row) {
    return row.is_pane() && pane_of(row).pane_id == pane.pane_id && *key(row).pane() == pane;
  });
  if (found == rows_.end()) return std::nullopt;
  return static_cast<size_t>(found - rows_.begin());
}

void SessionList::clear_selection() {
  selection_ = {.is_cleared = true};
  selected_ = only_choice();
}

void SessionList::select(const RowKey& key) {
  selection_ = {.key = key};
  selected_ = find(key);
}

void SessionList::move_selection(int64_t step) {
  if (step == 0 || rows_.empty()) return;
  const auto last = static_cast<int64_t>(rows_.size()) - 1;
  int64_t to = selected_ ? static_cast<int64_t>(*selected_) + step : step < 0 ? last : 0;
  selected_ = static_cast<size_t>(std::clamp<int64_t>(to, 0, last));
  selection_ = {.key = key(rows_[*selected_])};
}

void SessionList::select_pane(const PaneKey& pane) {
  std::optional<size_t> row = find_pane_row(pane);
  if (!row) return;
  bool is_same = selected_ == row;
  selection_ = {.key = key(rows_[*row]), .shows_names = !is_same || !selection_.shows_names};
  selected_ = row;
}

std::optional<SessionList::Names> SessionList::names() const {
  if (!selection_.shows_names || !selected_) return std::nullopt;
  const ProjectedRow* pane = find_pane(pane_of(rows_[*selected_]).pane_id);
  if (!pane) return std::nullopt;
  return Names{pane->title, pane->tab_label, pane->space_label};
}

const SpaceNode* SessionList::selected_space() const {
  if (!session() || !selected_) return nullptr;
  const SessionRow& row = rows_[*selected_];
  return row.is_in_tree() ? &space_of(row) : nullptr;
}

// ---- Groups ----

void SessionList::set_expanded(const RowTarget& target, bool expanded) {
  mark_expanded(target, expanded);
  rebuild(Lost::Clears);
}

void SessionList::mark_expanded(const RowTarget& target, bool expanded) {
  std::set<RowTarget>& marks =
      words_.empty() ? expansion_.expanded : expansion_.collapsed_in_filter;
  if (expanded == words_.empty()) {
    marks.insert(target);
  } else {
    marks.erase(target);
  }
}

void SessionList::expand_all(bool expanded) {
  if (!session()) return;
  for (const SpaceNode& space : session()->spaces) {
    mark_expanded({space.id, std::nullopt}, expanded);
    for (const TabNode& tab : space.tabs) mark_expanded({space.id, tab.id}, expanded);
  }
  if (const SpaceNode* space = expanded ? nullptr : selected_space())
    selection_ = {.key = RowKey{RowKey::Branch{session()->source, {space->id, std::nullopt}}}};
  rebuild(Lost::Clears);
}

void SessionList::expand_selected(bool expand) {
  if (!selected_ || !rows_[*selected_].is_in_tree()) return;
  const SessionRow row = rows_[*selected_];
  if (row.is_branch() && is_expanded(row) != expand)
    return set_expanded(selection_.key->branch()->target, expand);
  if (expand) {
    const size_t next = *selected_ + 1;
    bool goes_in = row.is_branch() && next < rows_.size() && rows_[next].is_in_tree() &&
                   rows_[next].kind != ListRowKind::Space;
    if (goes_in) move_selection(1);
    return;
  }
  RowTarget parent{space_of(row).id};
  if (row.kind == ListRowKind::Leaf && !has_plain_tab(space_of(row))) parent.tab = tab_of(row).id;
  select({RowKey::Branch{session()->source, std::move(parent)}});
}

void SessionList::restore_expanded(std::set<RowTarget> expanded) {
  expansion_.expanded = std::move(expanded);
  rebuild(Lost::Clears);
}

}  // namespace corvel
