// The list in which the user finds a pane by typing: the panes, the query, what matches it, and
// which of that is selected. Plain data; the main window has one while the list is open.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/jump/jump_search.h"

namespace corvel {

/// Names an entry, whatever else changes.
struct JumpKey {
  std::string instance_uuid;
  std::string pane_id;
  SlotId connection = SlotId::None;
  friend auto operator<=>(const JumpKey&, const JumpKey&) = default;
};
JumpKey key_of(const JumpEntry& entry);

struct JumpRow {
  Meant meant = Meant::Found;
  uint64_t rank_sum = 0;
  uint8_t worst_rank = 0;
  /// The number of its entry.
  size_t entry = 0;
};

class JumpModel {
 public:
  /// `favorites` are pane ids of the brain `favorites_source`, which is an instance.
  JumpModel(ActivePaneKey opened_for, SlotId connection, std::string favorites_source,
            std::set<std::string> favorites);

  // ---- What it shows ----

  const std::vector<JumpRow>& rows() const { return rows_; }
  const JumpEntry& entry(const JumpRow& row) const { return entries_[row.entry]; }
  std::optional<size_t> selected() const { return selected_; }
  std::optional<JumpKey> selected_entry() const;
  const std::string& query() const { return query_; }
  /// The places where the query was found in this row's entry.
  std::vector<JumpMatch> matches(const JumpRow& row) const;
  const std::vector<base::SearchWord>& terms() const { return normalized_.terms; }
  /// What the user reads instead of the rows, or above them; empty when there is nothing to say.
  const std::string& status() const { return status_; }
  bool is_favorite(const JumpEntry& entry) const;
  /// The pane that was shown when the list was opened.
  bool is_current(const JumpEntry& entry) const;
  const ActivePaneKey& opened_for() const { return opened_for_; }
  SlotId active_connection() const { return active_connection_; }

  // ---- Changing it. Each tells by `scroll_to_selection` that the selection has to be seen ----

  /// The entries come in the order of connections and panes. Favourites of the active connection
  /// are put first.
  void set_entries(std::vector<JumpEntry> entries, SlotId active_connection);
  void append_text(std::string_view text);
  void apply_query(std::string_view query);
  void move_selection(int delta);
  void set_status(std::string text) { status_ = std::move(text); }

  /// Under which the worker sends every change of its panes, until it is told to stop.
  uint64_t request = 0;
  /// The entries come from several connections, and not from the answer to `request`.
  bool is_merged = false;
  /// The space of the pane that the window shows.
  PaneSpace shown_space;
  bool scroll_to_selection = true;

 private:
  void rebuild_rows(const std::optional<JumpKey>& keep);
  std::optional<JumpRow> match(size_t entry) const;
  std::optional<size_t> find_row(const JumpKey& key) const;
  void select(const std::optional<JumpKey>& keep);

  const ActivePaneKey opened_for_;
  SlotId active_connection_;
  const std::string favorites_source_;
  const std::set<std::string> favorites_;

  std::vector<JumpEntry> entries_;
  std::vector<JumpHaystack> haystacks_;
  std::string query_;
  JumpQuery normalized_;
  std::vector<JumpRow> rows_;
  std::optional<size_t> selected_;
  Meant meant_ = Meant::Found;
  /// The selected pane has left the list: until the user chooses, none is selected.
  bool is_lost_ = false;
  std::string status_ = "Загрузка панелей…";
};

}  // namespace corvel
