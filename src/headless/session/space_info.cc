/*
 * Tells the JSON layer how the records and enums of a session are written: one describe() overload
 * for each type, picked by its json::For tag. A record's table ties member names to struct fields
 * and says which of them must be there; an enum's table lists its names. The tables are static
 * constexpr, so the references handed out stay valid for the whole run.
 */
#include "headless/session/space_info.h"

namespace headless {

using json::defaulted;
using json::required;
using enum json::Unknown;

const json::Names& describe(json::For<AgentStatus>) {
  // The place in the list is the enumerator's value: "working" is at 2, as is
  // AgentStatus::Working. Keep both in the same order. Unknown comes last in the enum and has no
  // name here.
  static constexpr std::string_view names[] = {"none", "idle", "working", "blocked", "done"};
  static constexpr json::Names table{names, /*others_allowed=*/true};
  return table;
}

// As above, the order follows the enum: "in" is 0 and "out" is 1.
const json::Names& describe(json::For<DirectionTag>) {
  static constexpr std::string_view names[] = {"in", "out"};
  static constexpr json::Names table{names, /*others_allowed=*/true};
  return table;
}

// A worktree is given whole or not at all: its five members are required, while the member of
// WorkspaceInfo that holds it may be left out.
const json::Record& describe(json::For<WorkspaceWorktreeInfo>) {
  static constexpr json::Field fields[] = {
      required<&WorkspaceWorktreeInfo::repo_key>("repo_key"),
      required<&WorkspaceWorktreeInfo::repo_name>("repo_name"),
      required<&WorkspaceWorktreeInfo::repo_root>("repo_root"),
      required<&WorkspaceWorktreeInfo::checkout_path>("checkout_path"),
      required<&WorkspaceWorktreeInfo::is_linked_worktree>("is_linked_worktree"),
  };
  static constexpr json::Record record{"struct WorkspaceWorktreeInfo", Ignored, fields};
  return record;
}

// The id is the one member that a space must have. The seats go through a converter of their own,
// seat_choice_from_value.
const json::Record& describe(json::For<WorkspaceInfo>) {
  static constexpr json::Field fields[] = {
      required<&WorkspaceInfo::workspace_id>("workspace_id"),
      defaulted<&WorkspaceInfo::label>("label"),
      defaulted<&WorkspaceInfo::focused>("focused"),
      defaulted<&WorkspaceInfo::number>("number"),
      defaulted<&WorkspaceInfo::pane_count>("pane_count"),
      defaulted<&WorkspaceInfo::tab_count>("tab_count"),
      defaulted<&WorkspaceInfo::active_tab_id>("active_tab_id"),
      defaulted<&WorkspaceInfo::agent_status>("agent_status"),
      defaulted<&WorkspaceInfo::worktree>("worktree"),
      defaulted<&WorkspaceInfo::cwd>("cwd"),
      defaulted<&WorkspaceInfo::dispatcher>("dispatcher"),
      defaulted<&WorkspaceInfo::tokens>("tokens"),
      seats_field<&WorkspaceInfo::subs, mux_proto::seat_choice_from_value>("subs"),
  };
  static constexpr json::Record record{"struct WorkspaceInfo", Ignored, fields};
  return record;
}

// A tab needs two ids, its own and that of its space; the second is what ties it to a
// WorkspaceInfo.
const json::Record& describe(json::For<TabInfo>) {
  static constexpr json::Field fields[] = {
      required<&TabInfo::tab_id>("tab_id"),
      required<&TabInfo::workspace_id>("workspace_id"),
      defaulted<&TabInfo::label>("label"),
      defaulted<&TabInfo::focused>("focused"),
      defaulted<&TabInfo::number>("number"),
      defaulted<&TabInfo::pane_count>("pane_count"),
      defaulted<&TabInfo::agent_status>("agent_status"),
      defaulted<&TabInfo::loop>("loop"),
  };
  static constexpr json::Record record{"struct TabInfo", Ignored, fields};
  return record;
}

}  // namespace headless
