// The session of one brain as it was sent: the raw objects of its spaces, tabs
// and panes, replaced by full states and changed by deltas.
//
//   SessionState state = TRY(SessionState::from_value(reply, version, clock.now()));
//   mirror.store(decode_session_states(state));
//   ...
//   auto changed = apply_delta_to_snapshot(state, event.data, snapshot, clock.now());
//
// The objects stay raw so that members which this client doesn't know survive
// every change. Belongs to the worker thread of its connection.
#pragma once
#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/value.h"
#include "base/result.h"
#include "headless/session/snapshot.h"
#include "headless/session/telemetry_feed.h"

namespace headless {

/// A delta does not follow the held revision: a full state is needed.
struct RevisionGap {
  uint64_t held = 0;
  uint64_t received = 0;
  friend bool operator==(const RevisionGap&, const RevisionGap&) = default;
};
using DeltaError = std::variant<std::string, RevisionGap>;

class SessionState {
 public:
  /// Reads a full state. One that doesn't name the brain's version gets `default_version`.
  static base::Result<SessionState> from_value(json::Value message,
                                               std::string_view default_version, base::Instant now);

  /// Takes a newer full state of the same brain, or fails and stays as it was.
  /// Telemetry is followed across it.
  base::Result<> replace_full(json::Value message, std::string_view default_version,
                              base::Instant now);

  /// Applies the next delta. True when it changed anything; an old one changes
  /// nothing. After an error only telemetry counts as old.
  std::expected<bool, DeltaError> apply_delta(const json::Value& delta, base::Instant now);

  const std::string& instance() const { return instance_; }
  uint64_t revision() const { return revision_; }

  friend std::shared_ptr<const DecodedSnapshot> decode_session_states(const SessionState& state);

 private:
  template <class Info>
  struct Held {
    json::Value raw;
    std::shared_ptr<const Info> info;  // null where the object doesn't read
    bool changed = true;               // since `info` was read
    bool telemetry_changed = true;     // likewise; only panes have any
  };
  struct HeldPane : Held<PaneInfo> {
    TelemetryFeed telemetry;
  };

  static base::Result<SessionState> read_lists(json::Value message,
                                               std::string_view default_version);
  bool apply_op(const json::Value& op);
  void reread_changed(base::Instant now);
  void expire_telemetry(base::Instant now);

  std::string instance_;
  std::string version_;
  std::vector<Held<WorkspaceInfo>> spaces_;
  std::vector<Held<TabInfo>> tabs_;
  std::vector<HeldPane> panes_;
  uint64_t revision_ = 0;
};

/// The records that the held objects read as. What doesn't read is left out.
std::shared_ptr<const DecodedSnapshot> decode_session_states(const SessionState& state);

/// Applies a delta, and puts a new snapshot in place of the old one if it changed anything.
std::expected<bool, DeltaError> apply_delta_to_snapshot(
    SessionState& state, const json::Value& delta, std::shared_ptr<const DecodedSnapshot>& snapshot,
    base::Instant now);

}  // namespace headless
