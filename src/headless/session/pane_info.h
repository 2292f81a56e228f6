// One pane of a brain's session. Only the brain writes this record.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "headless/session/pane_reports.h"
#include "headless/session/seats_by_agent.h"
#include "headless/session/space_info.h"
#include "mux_proto/telemetry_tracker.h"

namespace headless {

struct PaneInfo {
  std::string pane_id;
  std::string terminal_id;
  std::string workspace_id;
  std::string tab_id;
  bool focused = false;
  std::optional<std::string> label;
  /// Counts the pane's changes, `attention_rev` those that may need the user.
  uint64_t revision = 0;
  std::optional<uint64_t> attention_rev;

  std::optional<std::string> agent;
  std::optional<std::string> display_agent;
  AgentStatus agent_status = AgentStatus::Unknown;
  std::optional<AgentSessionInfo> agent_session;
  /// What the agent reports of itself; null where it never did. It ages, so ask
  /// `telemetry->fresh_at(now)` for what is current.
  std::shared_ptr<const mux_proto::TelemetryTracker> telemetry;

  std::optional<std::string> cwd;
  std::optional<std::string> foreground_cwd;
  bool at_prompt = false;
  std::optional<std::string> host;
  /// The pane leads on to another machine.
  bool host_remote = false;
  std::optional<std::string> remote_cwd;
  std::optional<std::string> terminal_title;
  std::optional<std::string> terminal_title_stripped;
  std::optional<std::string> title;
  std::unordered_map<std::string, std::string> state_labels;
  std::map<std::string, std::string> tokens;
  bool dormant = false;
  bool resume_waiting = false;

  PaneLetters letters;
  bool letters_overdue = false;
  PaneNotes notes;
  bool shared_codex = false;
  SeatsByAgent<mux_proto::PaneSeat> seats;
  std::optional<ProgramStatus> program_status;
  std::optional<PaneProgress> progress;
  // The shell's last command.
  std::optional<int64_t> last_exit;
  std::optional<bool> last_failed;
  std::optional<std::string> last_command;

  std::optional<std::string> model;
  std::optional<std::string> role;
  std::optional<std::string> task;
  std::optional<ReportsTo> reports_to;

  static base::Result<PaneInfo> from_value(const json::Value& value) {
    return json::from_value<PaneInfo>(value);
  }
};

const json::Record& describe(json::For<PaneInfo>);
/// Reads a pane for somebody who follows its telemetry already.
bool read_without_telemetry(const json::Value& value, PaneInfo& pane);

}  // namespace headless
