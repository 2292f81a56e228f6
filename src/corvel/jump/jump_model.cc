/*
 * Holds the list of panes to jump to, filters and ranks it by a query, and keeps track of the
 * selected row. Entries and haystacks share one index; rows refer to entries by it, and the
 * selection is an index into the rows. New entries and new queries both go through rebuild_rows,
 * which ends in select. Since indexes change on the way, a selection that should survive is
 * carried as a JumpKey.
 */
#include "corvel/jump/jump_model.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "base/control_chars.h"
#include "base/search_words.h"

namespace corvel {

// The connection is part of the key, so one pane seen through two connections counts as two
// entries.
JumpKey key_of(const JumpEntry& entry) {
  return {entry.row.instance_uuid, entry.row.pane_id, entry.connection};
}

JumpModel::JumpModel(ActivePaneKey opened_for, SlotId connection, std::string favorites_source,
                     std::set<std::string> favorites)
    : opened_for_(std::move(opened_for)),
      active_connection_(connection),
      favorites_source_(std::move(favorites_source)),
      favorites_(std::move(favorites)) {}

// ---- What it shows ----

std::optional<JumpKey> JumpModel::selected_entry() const {
  if (!selected_) return {};
  return key_of(entry(rows_[*selected_]));
}

std::vector<JumpMatch> JumpModel::matches(const JumpRow& row) const {
  return collect_matches(haystacks_[row.entry], normalized_);
}

// Favorites are stored as bare pane ids, which mean something only for the instance they came
// from, on the active connection.
bool JumpModel::is_favorite(const JumpEntry& entry) const {
  return entry.connection == active_connection_ && entry.row.instance_uuid == favorites_source_ &&
         favorites_.contains(entry.row.pane_id);
}

bool JumpModel::is_current(const JumpEntry& entry) const {
  return entry.connection == active_connection_ &&
         entry.row.instance_uuid == opened_for_.pane.instance_uuid &&
         entry.row.pane_id == opened_for_.pane.pane_id;
}

// ---- Entries ----

void JumpModel::set_entries(std::vector<JumpEntry> entries, SlotId active_connection) {
  // Set first, because is_favorite compares with it in the partition below.
  active_connection_ = active_connection;
  // Taken before the entries are replaced: the old rows point into the old entries.
  const std::optional<JumpKey> keep = selected_entry();
  const std::optional<size_t> before = selected_;

  // Of entries with the same key the first stays.
  std::set<JumpKey> seen;
  std::erase_if(entries,
                [&](const JumpEntry& entry) { return !seen.insert(key_of(entry)).second; });
  // Favorites come first, and both groups keep the order they came in. An empty query shows this
  // order, and it settles ties in a ranked list.
  std::ranges::stable_partition(entries,
                                [&](const JumpEntry& entry) { return is_favorite(entry); });
  entries_ = std::move(entries);
  haystacks_.clear();
  haystacks_.reserve(entries_.size());
  for (const JumpEntry& entry : entries_) haystacks_.emplace_back(entry);
  rebuild_rows(keep);
  // Compares row numbers, not panes: a pane that stays selected but moves from row 3 to row 5 is
  // scrolled to.
  if (selected_ && selected_ != before) scroll_to_selection = true;
}

// ---- The query ----

void JumpModel::append_text(std::string_view text) {
  apply_query(query_ + base::sanitize_control_chars(base::fit_search(query_, text)));
}

void JumpModel::apply_query(std::string_view query) {
  // Setting the same query again leaves a selection made by hand alone.
  if (query == query_) return;
  query_ = query;
  normalized_ = JumpQuery(query_);
  if (selected_) is_lost_ = false;
  meant_ = Meant::Found;
  scroll_to_selection = true;
  // Passes no key, so a new query doesn't hold on to the pane selected before.
  if (!entries_.empty()) rebuild_rows({});
}

std::optional<JumpRow> JumpModel::match(size_t entry) const {
  constexpr uint8_t not_together = 3;
  const JumpHaystack& haystack = haystacks_[entry];
  JumpRow row{.entry = entry};
  // Every word must be found in some field, or the entry is left out. Lower ranks are better:
  // words with ranks 0 and 2 give a sum of 2 and a worst rank of 2.
  for (const base::SearchWord& term : normalized_.terms) {
    std::optional<JumpMatch> best = haystack.best_field(term);
    if (!best) return {};
    row.rank_sum += best->rank;
    row.worst_rank = std::max(row.worst_rank, best->rank);
  }
  const JumpEntry& pane = entries_[entry];
  row.meant = normalized_.name.look_at(pane.row, pane.server_label,
                                       pane.connection == active_connection_, shown_space);
  if (!normalized_.is_phrase()) return row;
  // Words that stand together count as one hit, with the rank of its field and a sum of 0.
  // Otherwise the worst rank is at least 3, however well each word matched alone.
  if (std::optional<JumpMatch> phrase = haystack.phrase_field(normalized_.text)) {
    row.rank_sum = 0;
    row.worst_rank = phrase->rank;
  } else {
    row.worst_rank = std::max(row.worst_rank, not_together);
  }
  return row;
}

void JumpModel::rebuild_rows(const std::optional<JumpKey>& keep) {
  rows_.clear();
  for (size_t i = 0; i < entries_.size(); ++i)
    if (std::optional<JumpRow> row = match(i)) rows_.push_back(*row);
  // Without words the rows stay in the order of the entries.
  if (!normalized_.terms.empty()) {
    std::ranges::sort(rows_, {}, [](const JumpRow& row) {
      // Compared from left to right. The entry's index comes last and is unique, so the order is
      // definite although the sort isn't stable.
      return std::tuple(row.meant, row.worst_rank, row.rank_sum, row.entry);
    });
  }
  select(keep);
}

// ---- The selection ----

std::optional<size_t> JumpModel::find_row(const JumpKey& key) const {
  auto found =
      std::ranges::find(rows_, key, [&](const JumpRow& row) { return key_of(entry(row)); });
  if (found == rows_.end()) return {};
  return static_cast<size_t>(found - rows_.begin());
}

void JumpModel::select(const std::optional<JumpKey>& keep) {
  selected_.reset();
  if (keep) {
    selected_ = find_row(*keep);
    // A pane that has gone is not replaced by the first row. is_lost_ also holds back that default
    // in later calls without a key, until something is selected again.
    is_lost_ = !selected_;
    if (is_lost_) meant_ = Meant::Chosen;
  } else if (!is_lost_ && !rows_.empty()) {
    selected_ = 0;
  }
  select_meant(
      rows_.size(), [this](size_t row) { return rows_[row].meant; }, selected_, meant_);
  if (selected_) is_lost_ = false;
  // Loss is asked about before emptiness: if the selected pane was the last one open, the text
  // says that it has gone.
  status_ = selected_ ? ""
            : is_lost_ ? "Панели больше нет в списке. Выберите другую."
            : entries_.empty() ? "Открытых панелей нет"
                               : "Нет совпадений";
}

void JumpModel::move_selection(int delta) {
  if (delta == 0 || rows_.empty()) return;
  const auto last = static_cast<int64_t>(rows_.size()) - 1;
  // Without a selection, up starts at the last row and down at the first, whatever the size of
  // delta. Signed numbers let row 2 moved by -5 become -3, which the clamp turns into 0.
  int64_t to = selected_ ? static_cast<int64_t>(*selected_) + delta : delta < 0 ? last : 0;
  selected_ = static_cast<size_t>(std::clamp<int64_t>(to, 0, last));
  meant_ = Meant::Chosen;
  is_lost_ = false;
  status_.clear();
  scroll_to_selection = true;
}

}  // namespace corvel
