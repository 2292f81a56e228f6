// The sessions of one server as rows: its spaces, tabs and panes, and two commands. What is typed
// leaves only what matches, and one row is selected.
//
//   list.show({.target = "local", .session = session}, {});
//   list.type("проект");
//   for (const SessionRow& row : list.rows()) ... list.title(row) ...
//
// A brain whose records don't fit together has panes only.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvel/palette/row_key.h"
#include "corvel/palette/session_rows.h"

namespace corvel {

class SessionList {
 public:
  // ---- What there is. Each change makes the rows anew ----

  struct Contents {
    /// The key of the server.
    std::string target;
    /// Null where only the panes are known.
    std::shared_ptr<const ProjectedSession> session;
    std::vector<ProjectedRow> panes = {};
  };
  /// `active` is the pane that the window shows.
  void show(Contents contents, std::optional<PaneKey> active);
  /// The user's name for the server.
  void set_server_label(std::string label) { server_label_ = std::move(label); }
  void set_active(std::optional<PaneKey> pane);
  /// Where that pane is, or was.
  void set_shown_space(PaneSpace space);
  void set_paused(PausedMarks paused);
  void set_favorites(std::set<PaneKey> favorites);

  const std::string& target() const { return contents_.target; }
  /// Empty until it is known.
  const std::string& server_label() const { return server_label_; }
  /// Null where only the panes are known.
  const ProjectedSession* session() const { return contents_.session.get(); }
  /// The brain closes groups, and only as the user saw them.
  bool can_close() const { return session() && session()->safe_close; }
  bool is_current(const Source& source) const { return session() && session()->source == source; }
  /// Those that run.
  std::span<const ProjectedRow> panes() const;
  const ProjectedRow* find_pane(std::string_view pane_id) const;
  const std::optional<PaneKey>& active() const { return active_; }
  const std::set<PaneKey>& favorites() const { return favorites_; }

  // ---- Rows ----

  const std::vector<SessionRow>& rows() const { return rows_; }
  /// Grows whenever the rows were made anew.
  uint64_t generation() const { return generation_; }
  RowKey key(const SessionRow& row) const;
  std::optional<size_t> find(const RowKey& key) const;
  std::string title(const SessionRow& row) const;
  std::string detail(const SessionRow& row) const;
  bool is_expanded(const SessionRow& row) const;
  bool is_paused(const SessionRow& row) const;
  bool is_favorite(const PaneKey& pane) const { return favorites_.contains(pane); }

  // ---- The filter. It is typed and deleted at its end ----

  const std::string& filter() const { return filter_; }
  void clear_filter();
  const FilterWords& words() const { return words_; }
  void type(std::string_view text);
  void delete_char();

  // ---- The selection ----

  const std::optional<RowKey>& selected_key() const { return selection_.key; }
  /// Its row, if it is listed.
  std::optional<size_t> selected() const { return selected_; }
  /// There is none until the user chooses: what was selected is gone, or must be looked at again.
  bool is_cleared() const { return selection_.is_cleared; }
  Meant meant() const { return selection_.meant; }
  void clear_selection();
  void select(const RowKey& key);
  /// Stops at the ends.
  void move_selection(int64_t step);
  /// With its names, which a second time hides again.
  void select_pane(const PaneKey& pane);
  struct Names {
    std::string pane;
    std::string tab;
    std::string space;
  };
  /// Of the selected pane, while they are to be seen.
  std::optional<Names> names() const;
  /// The space that the selected row is in.
  const SpaceNode* selected_space() const;

  // ---- Groups ----

  void set_expanded(const RowTarget& target, bool expanded);
  void expand_all(bool expanded);
  /// Opens or closes the selected row, or goes to what it holds, or to what holds it.
  void expand_selected(bool expand);
  const std::set<RowTarget>& expanded() const { return expansion_.expanded; }
  void restore_expanded(std::set<RowTarget> expanded);

 private:
  struct Selection {
    /// None until there are rows, and where it was cleared.
    std::optional<RowKey> key = {};
    bool is_cleared = false;
    bool shows_names = false;
    Meant meant = Meant::Chosen;
  };
  /// What becomes of the selection when its row is gone.
  enum class Lost { Clears, TakesAnother };

  void rebuild(Lost lost);
  void add_panes();
  void add_commands();
  void repair_selection(Lost lost);
  void select_typed_name();
  std::optional<size_t> default_row() const;
  /// A new session, on a server that has none: Enter opens it. It isn't what the user has chosen,
  /// and sessions that come take its place.
  std::optional<size_t> only_choice() const;
  std::optional<size_t> find_pane_row(const PaneKey& pane) const;
  /// The same, or the group that hides it.
  std::optional<size_t> find_shown(const PaneKey& pane) const;
  void filter_changed();
  void mark_expanded(const RowTarget& target, bool expanded);
  std::string leaf_detail(const SessionRow& row) const;
  std::string new_session_detail() const;
  bool is(const SessionRow& row, const RowKey& key) const;
  const SpaceNode& space_of(const SessionRow& row) const { return session()->spaces[row.space]; }
  const TabNode& tab_of(const SessionRow& row) const { return space_of(row).tabs[row.tab]; }
  const ProjectedRow& pane_of(const SessionRow& row) const;

  Contents contents_;
  std::string server_label_;
  std::optional<PaneKey> active_;
  PaneSpace shown_space_;
  PausedMarks paused_;
  std::set<PaneKey> favorites_;
  Expansion expansion_;

  std::string filter_;
  FilterWords words_;
  /// Made when somebody types; lasts as long as the contents.
  std::optional<SessionSearch> search_;

  std::vector<SessionRow> rows_;
  uint64_t generation_ = 0;
  Selection selection_;
  std::optional<size_t> selected_;
  /// From before anything was typed.
  std::optional<Selection> held_;
};

}  // namespace corvel
