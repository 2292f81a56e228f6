// The machines that a headless server reaches over SSH by itself, and what it
// finds and plans there.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "headless/records/host_key.h"
#include "headless/records/place.h"

namespace headless::owner {

/// How the server reaches a machine. How this client reaches a server is an `SshTarget`.
struct Target {
  std::string name;
  std::string host;
  std::string user;
  uint16_t port = 0;
  /// The brain on the machine.
  std::string instance;
  /// Where the server has its private key; empty: it asks its SSH agent.
  std::string identity;
  friend bool operator==(const Target&, const Target&) = default;
};

struct Machine {
  /// Also the name of its place.
  std::string id;
  uint64_t revision = 0;
  Target target;
  HostKey key;
  bool enabled = false;
  friend bool operator==(const Machine&, const Machine&) = default;
};

/// What the server saw on a machine.
struct Inspection {
  /// Decimal digits.
  std::string uid;
  std::string arch;
  std::string path;
  /// None: there is no brain.
  std::optional<std::string> version;
  friend bool operator==(const Inspection&, const Inspection&) = default;
};

/// How the server would install a brain on a machine. Goes back unchanged.
struct InstallPlan {
  Route route;
  Inspection inspection;
  std::string version;
  std::string sha256;
  friend bool operator==(const InstallPlan&, const InstallPlan&) = default;
};

const json::Record& describe(json::For<Target>);
const json::Record& describe(json::For<Machine>);
const json::Record& describe(json::For<Inspection>);
const json::Record& describe(json::For<InstallPlan>);

}  // namespace headless::owner
