// Answers a gateway's owner: who may connect, the shared invitation, what new ones begin with.
// Other gateways also lead to machines over SSH and have captions written by a language model. Who
// asks for these here is told that there are none.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "peers/gateway/house.h"

namespace gateway {

/// As they were kept, or those of a new gateway.
headless::owner::ServerPrefs read_server_prefs(const Options& options);

/// Any thread may ask.
class OwnerDesk {
 public:
  static base::Result<OwnerDesk> open(House& house, uint16_t port, std::string fingerprint);

  /// The reply in the request's version; none where the request is refused, out of date or unknown.
  std::optional<std::string> answer(std::string_view request) const;

 private:
  class Work;
  OwnerDesk(House& house, uint16_t port, std::string fingerprint, std::string boot)
      : house_(house), port_(port), fingerprint_(std::move(fingerprint)), boot_(std::move(boot)) {}

  /// The version of the brain beside us, if it runs.
  using RunningMux = std::optional<std::string>;
  std::optional<std::string> answer_old(std::string_view request, const RunningMux& mux) const;
  std::optional<std::string> answer_new(std::string_view request, const RunningMux& mux) const;
  headless::owner::SnapshotV3 snapshot(const RunningMux& mux) const;

  House& house_;
  uint16_t port_;
  std::string fingerprint_;
  /// Names this run of the gateway.
  std::string boot_;
};

}  // namespace gateway
