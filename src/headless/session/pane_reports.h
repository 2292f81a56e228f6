// What a brain tells about a pane beside its terminal: notes and letters, whom
// it reports to, the progress and the status of its program, and the session of
// its agent.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace headless {

struct PaneNotes {
  uint32_t total = 0;
  uint32_t unread = 0;
  std::optional<uint32_t> last_id;
  uint32_t unanswered = 0;
  std::optional<uint32_t> unanswered_id;
  std::optional<uint64_t> unanswered_ms;
  friend bool operator==(const PaneNotes&, const PaneNotes&) = default;
};

/// Why letters wait instead of being typed into the pane.
enum class HeldReason { FieldOff, NoPasteMode, StalePaste, FieldHasText, StateUnread, Other };

struct PaneLetters {
  uint32_t own = 0;
  uint32_t far = 0;
  uint32_t queued = 0;
  uint32_t bounced = 0;
  std::optional<uint64_t> since;
  std::optional<HeldReason> held;
  bool untyped = false;
  friend bool operator==(const PaneLetters&, const PaneLetters&) = default;
};

struct ReportsTo {
  std::string to;
  std::string by;
  friend bool operator==(const ReportsTo&, const ReportsTo&) = default;
};

enum class ProgressState { Normal, Error, Indeterminate, Paused };

struct PaneProgress {
  ProgressState state = ProgressState::Normal;
  /// As the program gave it, which may be above 100.
  std::optional<uint8_t> percent;
  friend bool operator==(const PaneProgress&, const PaneProgress&) = default;
};

enum class ProgramState { Idle, Working, Done, Blocked, Error, Other };

struct ProgramStatus {
  ProgramState state = ProgramState::Idle;
  std::optional<std::string> kind;
  std::optional<std::string> msg;
  std::optional<std::string> app;
  std::optional<std::string> title;
  std::optional<uint8_t> progress;
  friend bool operator==(const ProgramStatus&, const ProgramStatus&) = default;
};

struct AgentSessionInfo {
  std::string source;
  std::string agent;
  std::string kind;
  std::string value;
  friend bool operator==(const AgentSessionInfo&, const AgentSessionInfo&) = default;
};

const json::Record& describe(json::For<PaneNotes>);
const json::Names& describe(json::For<HeldReason>);
/// Whatever isn't null is a reason: what has no name here is `Other`.
bool read_json(const json::Value& value, HeldReason& reason, json::Problem&);
const json::Record& describe(json::For<PaneLetters>);
const json::Record& describe(json::For<ReportsTo>);
const json::Names& describe(json::For<ProgressState>);
const json::Record& describe(json::For<PaneProgress>);
const json::Names& describe(json::For<ProgramState>);
const json::Record& describe(json::For<ProgramStatus>);
const json::Record& describe(json::For<AgentSessionInfo>);

}  // namespace headless
