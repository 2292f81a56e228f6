// How a program in a pane, a coding agent or a build, reports what it is doing
// (OSC 7501): `state=working:progress=42:app=builder`. Each report stands alone.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace ondrel_vt {

enum class AgentState : uint8_t { Idle, Working, Done, Blocked, Error, Clear };

/// What a blocked agent asks for.
enum class AgentAskKind : uint8_t { Permission, Question, Auth, None };

struct AgentStatus {
  /// Names the reporter: segments separated by "/".
  std::optional<std::string> id;
  std::optional<std::string> app;
  std::optional<std::string> title;
  std::optional<std::string> msg;
  /// Percent.
  std::optional<uint8_t> progress;
  AgentAskKind kind = AgentAskKind::None;
  AgentState state = AgentState::Idle;
  friend bool operator==(const AgentStatus&, const AgentStatus&) = default;
};

/// Somebody asks whether reports are read.
struct AgentStatusQuery {
  friend bool operator==(const AgentStatusQuery&, const AgentStatusQuery&) = default;
};

/// None where any part that matters is wrong.
std::optional<AgentStatus> read_agent_status(std::string_view payload);

}  // namespace ondrel_vt
