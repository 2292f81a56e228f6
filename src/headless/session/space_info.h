// The spaces and tabs of a brain's session. Only the brain writes these records.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "headless/session/seats_by_agent.h"

namespace headless {

/// What the agents in a pane, a tab or a space are doing.
enum class AgentStatus { None, Idle, Working, Blocked, Done, Unknown };
enum class DirectionTag { In, Out, Unknown };

/// The checkout that a space was made for.
struct WorkspaceWorktreeInfo {
  std::string repo_key;
  std::string repo_name;
  std::string repo_root;
  std::string checkout_path;
  bool is_linked_worktree = false;
};

/// A space.
struct WorkspaceInfo {
  std::string workspace_id;
  std::string label;
  bool focused = false;
  uint32_t number = 0;
  uint64_t pane_count = 0;
  uint64_t tab_count = 0;
  std::string active_tab_id;
  AgentStatus agent_status = AgentStatus::Unknown;
  std::optional<WorkspaceWorktreeInfo> worktree;
  std::optional<std::string> cwd;
  std::optional<std::string> dispatcher;
  std::map<std::string, std::string> tokens;
  SeatsByAgent<mux_proto::SeatChoice> subs;
};

struct TabInfo {
  std::string tab_id;
  std::string workspace_id;
  std::string label;
  bool focused = false;
  uint32_t number = 0;
  uint64_t pane_count = 0;
  AgentStatus agent_status = AgentStatus::Unknown;
  DirectionTag loop = DirectionTag::In;
};

const json::Names& describe(json::For<AgentStatus>);
const json::Names& describe(json::For<DirectionTag>);
const json::Record& describe(json::For<WorkspaceWorktreeInfo>);
const json::Record& describe(json::For<WorkspaceInfo>);
const json::Record& describe(json::For<TabInfo>);

}  // namespace headless
