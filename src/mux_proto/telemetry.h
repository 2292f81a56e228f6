// What an agent that runs in a pane reports of itself: who it is, its latest
// readings and its current task. A brain publishes the record with each pane of
// its session state; telemetry_tracker.h keeps it up to date.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace mux_proto {

/// The largest whole number that survives a JSON double. Ages stop here.
inline constexpr uint64_t largest_exact = (uint64_t{1} << 53) - 1;
uint64_t add_ages(uint64_t age_ms, uint64_t more_ms);

enum class TelemetrySource : uint8_t {
  ClaudeStatusline,
  ClaudeTranscript,
  CodexRollout,
  ClaudeQuota,
  CodexQuota,
  CodexRateLimits,
  MachineSampler,
  ExplicitTaskEvent,
  PaneRoster,
};

enum class TaskPhase : uint8_t { Plan, Implement, Test, Review };

enum class ReadingMetric : uint8_t {
  ContextUsedBp,
  InputTokens,
  OutputTokens,
  CacheReadTokens,
  CacheWriteTokens,
  OutputMilliTokensPerSecond,
  QuotaSessionUsedBp,
  QuotaWeekUsedBp,
  // A pane's telemetry holds the eight above; those below describe a machine or a brain.
  CpuUsedBp,
  MemoryUsedBytes,
  MemoryTotalBytes,
  PollDurationMs,
  AgentsWorking,
  AgentsAttention,
  AgentsDone,
  AgentsIdle,
  AttentionWaitMs,
  GpuUsedBp,
  GpuMemoryUsedBytes,
  GpuMemoryTotalBytes,
  GpuTemperatureDeciC,
  GpuPowerMilliW,
  NetworkReceiveBytesPerSecond,
  NetworkSendBytesPerSecond,
  DiskBytesPerSecond,
  VolumeCFreeBytes,
  VolumeDFreeBytes,
};

struct Stamp {
  std::string epoch;  // a run of the reporter; sequence numbers compare only within one
  uint64_t sequence = 0;
  std::optional<uint64_t> measured_unix_ms;
  uint64_t received_unix_ms = 0;
  uint64_t age_ms = 0;
  uint64_t ttl_ms = 0;

  bool is_valid() const;
  friend bool operator==(const Stamp&, const Stamp&) = default;
};

struct Reading {
  ReadingMetric metric = ReadingMetric::ContextUsedBp;
  uint64_t value = 0;
  TelemetrySource source = TelemetrySource::ClaudeStatusline;
  Stamp stamp;
  std::optional<uint64_t> resets_unix_ms;

  /// Does the source report this metric, and is the value within its bounds?
  bool is_valid() const;
  friend bool operator==(const Reading&, const Reading&) = default;
};

struct Task {
  std::optional<TaskPhase> phase;
  std::optional<uint16_t> progress_bp;
  TelemetrySource source = TelemetrySource::ExplicitTaskEvent;
  Stamp stamp;

  bool is_valid() const;
  friend bool operator==(const Task&, const Task&) = default;
};

struct Identity {
  std::string pane;
  std::string session;
  std::string backend;
  std::string host;
  std::optional<std::string> profile;
  std::optional<std::string> account;

  bool is_valid() const;
  friend bool operator==(const Identity&, const Identity&) = default;
};

struct Telemetry {
  uint16_t version = 1;
  Identity identity;
  std::vector<Reading> readings;
  std::optional<Task> task;

  /// Whoever reads a record drops it whole unless this holds.
  bool is_valid() const;
  /// Lets so much time pass for every reading and the task.
  void add_age(uint64_t milliseconds);
  friend bool operator==(const Telemetry&, const Telemetry&) = default;
};

/// The telemetry in a pane's "telemetry" member; none where it can't be read or isn't valid.
std::optional<Telemetry> read_pane_telemetry(const json::Value& value);

const json::Names& describe(json::For<TelemetrySource>);
const json::Names& describe(json::For<TaskPhase>);
const json::Names& describe(json::For<ReadingMetric>);
const json::Record& describe(json::For<Stamp>);
const json::Record& describe(json::For<Reading>);
const json::Record& describe(json::For<Task>);
const json::Record& describe(json::For<Identity>);
const json::Record& describe(json::For<Telemetry>);

}  // namespace mux_proto
