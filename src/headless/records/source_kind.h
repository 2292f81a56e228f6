// Where a terminal connection comes from. The window's pool, the remembered
// terminal and the paused tabs tell connections apart by it.
#pragma once
#include <memory>
#include <string>
#include <variant>

#include "base/json/record.h"

namespace headless {

/// A paired gateway server, by its id in the list of servers.
struct FarWss {
  std::string server_id;
  friend bool operator==(const FarWss&, const FarWss&) = default;
};
/// A server reached over SSH, by the id of its management profile's route.
struct FarSsh {
  std::string route_id;
  friend bool operator==(const FarSsh&, const FarSsh&) = default;
};
struct FleetPlace;
/// The brain on this machine.
struct LocalMux {
  /// Which of several; empty for the default one.
  std::string instance;
  friend bool operator==(const LocalMux&, const LocalMux&) = default;
};
/// A brain inside a WSL distribution.
struct WslMux {
  std::string distro;
  std::string instance;
  friend bool operator==(const WslMux&, const WslMux&) = default;
};

using SourceKind = std::variant<FarWss, FarSsh, FleetPlace, LocalMux, WslMux>;

/// A place of the fleet that another source leads to.
struct FleetPlace {
  /// Never null in a source that was read or is used.
  std::shared_ptr<const SourceKind> parent;
  std::string route_id;
  friend bool operator==(const FleetPlace& a, const FleetPlace& b);
};

const json::Record& describe(json::For<FarWss>);
const json::Record& describe(json::For<FarSsh>);
const json::Record& describe(json::For<FleetPlace>);
const json::Record& describe(json::For<LocalMux>);
const json::Record& describe(json::For<WslMux>);
const json::Choices& describe(json::For<SourceKind>);

}  // namespace headless
