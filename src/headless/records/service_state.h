// What a program on a server tells of the account it runs in: the machine, the gateway that is
// installed there, its service and its releases.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "headless/records/owner_state.h"

namespace headless::service {

struct Probe {
  uint32_t uid = 0;
  /// "x86_64" or "aarch64"
  std::string arch;
  bool installed = false;
  /// Installed by a client, with a service and releases that are checked.
  bool managed = false;
  bool running = false;
  /// The account's services go on when it logs out.
  bool linger = false;
  /// One line for the user.
  std::string summary;
  /// The path of the gateway; empty where none is installed.
  std::string gateway;
  friend bool operator==(const Probe&, const Probe&) = default;
};

/// Texts here are kept as they come, also unknown ones.
struct Managed {
  /// "enabled", "disabled", or another word of the service manager.
  std::string autostart;
  std::string generation;
  /// "Official", or the digest of the key that signs Preview releases.
  std::string channel;
  /// The source of releases is the pinned one.
  bool verified = false;
  bool recovery = false;
  std::string phase;
  /// The version whose update was refused.
  std::string blocked;
  /// The newest version that waits to be installed.
  std::string queued;
  std::string queued_digest;
};

struct Details {
  /// Goes back with a change, which is refused when anything is different by then.
  std::string guard;
  std::string version;
  std::optional<owner::AdminSnapshot> live;
  std::optional<Managed> managed;
};

struct State {
  Probe probe;
  std::optional<Details> details;
};

const json::Record& describe(json::For<Probe>);
const json::Record& describe(json::For<Managed>);
const json::Record& describe(json::For<Details>);
const json::Record& describe(json::For<State>);

}  // namespace headless::service
