// All sessions in one list: a single server is a tree (session_rows.h), with two commands below it
// that are added here, and several have a heading each (server_rows.h). What is typed leaves only
// what matches, and one row is selected. For that there are the same rules, however many servers
// there are:
//
// - Until the user chooses, it is the shown terminal, also one that comes behind the list.
// - What they type selects the terminal that they mean (jump/typed_name.h). Once it is deleted they
//   are back at what they had chosen before.
// - It stays the same thing wherever that moves to. Nothing takes the place of what has gone: Enter
//   leads nowhere until they choose again.
//
//   list.show({{.slot = here, .target = "local", .session = session}}, {here, shown_pane});
//   list.type("проект");
//   for (const SessionRow& row : list.rows()) ... list.title(row) ...
//
// A brain whose records don't fit together has panes only.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvel/palette/row_key.h"
#include "corvel/palette/session_rows.h"

namespace corvel {

class SessionList {
 public:
  /// Groups are open as in a list before.
  explicit SessionList(Expansion expansion = {}) : expansion_(std::move(expansion)) { rebuild(); }

  // ---- What there is. Each change makes the rows anew ----

  /// What the window works with.
  struct Active {
    SlotId server = SlotId::None;
    /// The pane that the window shows; none after its end.
    std::optional<PaneKey> pane = {};
    /// The space where that pane is, or was.
    PaneSpace space = {};
  };
  /// All servers that are connected. When there are none the list stays as it was.
  void show(std::vector<ConnectedServer> servers, Active active);
  void set_active(Active active);
  void set_server_label(SlotId server, std::string label);
  void set_favorites(std::set<PaneKey> favorites);

  bool has_several() const { return servers_.size() > 1; }
  const Active& active() const { return active_; }
  const std::set<PaneKey>& favorites() const { return favorites_; }
  /// The server whose tree is listed. Among several it's the one that the window works with, and an
  /// empty one while that is away.
  const ConnectedServer& server() const;
  /// The session of that server; null where only the panes are known.
  const ProjectedSession* session() const { return server().session.get(); }
  /// The brain of that server closes groups, and only as the user saw them.
  bool can_close() const { return session() && session()->safe_close; }
  bool is_current(const Source& source) const { return session() && session()->source == source; }
  /// Null for a server that isn't listed.
  const ConnectedServer* find_server(SlotId slot) const;
  /// Null where the pane doesn't run.
  const ProjectedRow* find_pane(SlotId server, std::string_view pane_id) const;

  // ---- Rows ----

  const std::vector<SessionRow>& rows() const { return rows_; }
  /// Grows whenever the rows were made anew.
  uint64_t generation() const { return generation_; }
  const ConnectedServer& server_of(const SessionRow& row) const { return servers_[row.server]; }
  RowKey key(const SessionRow& row) const;
  std::optional<size_t> find(const RowKey& key) const;
  std::string title(const SessionRow& row) const;
  std::string detail(const SessionRow& row) const;
  bool is_expanded(const SessionRow& row) const;
  bool is_paused(const SessionRow& row) const { return server_of(row).is_paused(row); }
  bool is_favorite(const PaneKey& pane) const { return favorites_.contains(pane); }

  // ---- The filter. It is typed and deleted at its end ----

  const std::string& filter() const { return filter_; }
  /// It's not the user who does it: where nothing is selected, nothing is afterwards.
  void clear_filter();
  const FilterWords& words() const { return words_; }
  void type(std::string_view text);
  void delete_char();

  // ---- The selection ----

  /// None where `selected` is nobody's choice.
  const std::optional<RowKey>& selected_key() const { return selection_.key; }
  /// None where the selected thing isn't listed.
  std::optional<size_t> selected() const { return selected_; }
  /// Null without one.
  const SessionRow* selected_row() const { return selected_ ? &rows_[*selected_] : nullptr; }
  /// The terminal to which Enter leads. Null where the selected row is something else, or it
  /// sleeps.
  const ProjectedRow* selected_terminal() const;
  /// There is none until the user chooses: what was selected is gone, or must be looked at again.
  bool is_cleared() const { return selection_.is_cleared && !selected_; }
  void clear_selection();
  void select(const RowKey& key);
  /// Stops at the ends.
  void move_selection(int64_t step);
  /// Shows the pane's names, too, and hides them the second time.
  void select_pane(const PaneKey& pane);
  struct Names {
    std::string pane;
    std::string tab;
    std::string space;
  };
  /// What the selected pane and its groups are called, while that is to be seen in full.
  std::optional<Names> names() const;
  /// The space that the selected row is in.
  const SpaceNode* selected_space() const;

  // ---- Groups ----

  void toggle(const SessionRow& row);
  void expand_all(bool expanded);
  /// Opens or closes the selected row, or goes to what it holds, or to what holds it.
  void expand_selected(bool expand);
  const Expansion& expansion() const { return expansion_; }

 private:
  struct Selection {
    /// None until there are rows, and where it was cleared.
    std::optional<RowKey> key = {};
    bool is_cleared = false;
    bool shows_names = false;
    Meant meant = Meant::Found;
  };

  bool is_active(const SessionRow& row) const;

  void rebuild();
  void make_rows();
  void add_panes();
  void add_commands();
  void filter_changed();
  bool can_toggle(const SessionRow& row) const;
  void mark_expanded(const RowTarget& target, bool expanded);
  std::string detail_among_servers(const SessionRow& row) const;
  /// Begins with `text`.
  std::string pane_detail(const SessionRow& row, std::string text) const;
  std::string new_session_detail() const;
  bool is(const SessionRow& row, const RowKey& key) const;
  template <class F>
  std::optional<size_t> find_first(F is_wanted) const;

  void select_anew();
  void find_selected();
  void select_typed_name();
  std::optional<size_t> default_row() const;
  /// Where there are no sessions at all, Enter leads to a new one. It isn't what the user has
  /// chosen, and sessions that come take its place.
  std::optional<size_t> only_choice() const;
  std::optional<size_t> find_shown(const RowKey& key) const;

  /// Until the first one is connected there is a single server of which nothing is known.
  std::vector<ConnectedServer> servers_ = std::vector<ConnectedServer>(1);
  Active active_;
  std::set<PaneKey> favorites_;
  Expansion expansion_;

  std::string filter_;
  FilterWords words_;

  std::vector<SessionRow> rows_;
  uint64_t generation_ = 0;
  Selection selection_;
  std::optional<size_t> selected_;
  /// The selection from before anything was typed.
  Selection held_;
};

}  // namespace corvel
