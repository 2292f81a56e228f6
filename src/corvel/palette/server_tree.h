// The sessions of all connected servers in one list, where there are several. It opens terminals
// and creates new ones; everything else is done in the list of a single server (session_list.h).
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/palette/server_row_key.h"
#include "corvel/palette/session_rows.h"

namespace corvel {

struct ConnectedServer {
  SlotId slot = SlotId::None;
  /// For the user.
  std::string label;
  /// Its target key.
  std::string target;
  /// Null where only the panes are known.
  std::shared_ptr<const ProjectedSession> session;
  std::vector<ProjectedRow> panes = {};
  PausedMarks paused = {};
};

struct ServerRow {
  enum class Kind : uint8_t { Server, Space, Tab, Pane };
  Kind kind = Kind::Pane;
  // Places, each in its parent.
  uint32_t server = 0;
  uint32_t space = 0;
  uint32_t tab = 0;
  uint32_t pane = 0;
  /// Of all that is below it.
  uint32_t panes = 0;
  uint32_t waiting = 0;
  uint32_t paused_tabs = 0;
};

class ServerTree {
 public:
  /// The pane that the window shows, and its server.
  struct Active {
    SlotId server = SlotId::None;
    std::string pane_id = {};
    /// Where it is, or was.
    PaneSpace space = {};
  };
  /// Fewer than two make no list.
  void show(std::vector<ConnectedServer> servers, Active active);
  bool is_open() const { return servers_.size() > 1; }
  void set_filter(const FilterWords& words);
  /// Only while nothing is typed: then all are expanded.
  void toggle(SlotId server);
  const std::set<SlotId>& collapsed() const { return collapsed_; }
  void set_collapsed(std::set<SlotId> servers);

  /// Null where there is none.
  const ConnectedServer* find_server(SlotId slot) const;
  const ConnectedServer& server_of(const ServerRow& row) const { return servers_[row.server]; }
  /// Null for a server, and where only its panes are known.
  const SpaceNode* space_of(const ServerRow& row) const;

  // ---- Rows ----

  const std::vector<ServerRow>& rows() const { return rows_; }
  /// Grows whenever the rows were made anew.
  uint64_t generation() const { return generation_; }
  ServerRowKey key(const ServerRow& row) const;
  std::optional<size_t> find(const ServerRowKey& key) const;
  std::string title(const ServerRow& row) const;
  std::string detail(const ServerRow& row) const;
  bool is_expanded(const ServerRow& row) const;
  bool is_paused(const ServerRow& row) const;
  /// Of a pane.
  PaneKey pane_key(const ServerRow& row) const;
  /// False for a pane that sleeps.
  bool runs(const ServerRow& row) const;

  // ---- The selection ----

  /// None where what was found has gone, until the user types or chooses.
  std::optional<size_t> selected() const { return selected_; }
  /// Null without one.
  const ServerRow* selected_row() const { return selected_ ? &rows_[*selected_] : nullptr; }
  void select(const ServerRowKey& key, Meant meant = Meant::Chosen);
  /// Stops at the ends. While something is typed it goes over the panes that match, if any do.
  void move_selection(int64_t step);

 private:
  /// What becomes of the selection when its row is gone.
  enum class Lost { Clears, TakesAnother };
  void rebuild(const std::optional<ServerRowKey>& selected, Lost lost = Lost::TakesAnother);
  void select_typed_name();
  void add_server(uint32_t index);
  void add_panes(uint32_t server, WordsLeft left);
  void add_spaces(uint32_t server, WordsLeft left);
  void add_tab(ServerRow row, const SessionMatch& match);
  void sum_up(size_t start);

  /// Null where only the panes are known.
  const PaneNode* node_of(const ServerRow& row) const;
  const ProjectedRow& pane_of(const ServerRow& row) const;
  bool is_active(const ServerRow& row) const;
  std::string pane_detail(const ServerRow& row) const;
  std::optional<ServerRowKey> selected_key() const;
  std::optional<size_t> default_row() const;

  std::vector<ConnectedServer> servers_;
  /// One for each server, made when somebody types.
  std::vector<std::optional<SessionSearch>> searches_;
  Active active_;
  std::set<SlotId> collapsed_;
  FilterWords words_;

  std::vector<ServerRow> rows_;
  uint64_t generation_ = 0;
  std::optional<size_t> selected_;
  Meant meant_ = Meant::Found;
};

}  // namespace corvel
