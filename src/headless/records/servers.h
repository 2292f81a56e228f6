// The paired gateway servers: what `servers.json` and the key files beside it
// hold.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "base/json/record.h"

namespace headless {

/// How to reach a server and how to know it again.
struct Server {
  std::string id;
  /// Host and port, joined by ":".
  std::string dial;
  std::string fingerprint;
  friend bool operator==(const Server&, const Server&) = default;
};

struct ServerList {
  uint32_t version = 1;
  std::vector<Server> servers;
  friend bool operator==(const ServerList&, const ServerList&) = default;
};

/// SHA-256 of a server's id and the invitation's token: proves that a key the
/// server issues later is a new one.
using TokenCheck = std::array<uint8_t, 32>;

/// A pairing was begun; the server has not issued its own key yet.
struct PendingKey {
  Server server;
  TokenCheck check{};
  friend bool operator==(const PendingKey&, const PendingKey&) = default;
};
struct IssuedKey {
  Server server;
  std::string token;
  friend bool operator==(const IssuedKey&, const IssuedKey&) = default;
};
/// The same two steps for a server on an address of this machine, whose key the
/// system protects.
struct LocalPendingKey {
  Server server;
  TokenCheck check{};
  friend bool operator==(const LocalPendingKey&, const LocalPendingKey&) = default;
};
struct LocalProtectedKey {
  Server server;
  std::string protected_key;
  friend bool operator==(const LocalProtectedKey&, const LocalProtectedKey&) = default;
};
/// One server's key file.
using KeyRecord = std::variant<PendingKey, IssuedKey, LocalPendingKey, LocalProtectedKey>;

const json::Record& describe(json::For<Server>);
const json::Record& describe(json::For<ServerList>);
const json::Record& describe(json::For<PendingKey>);
const json::Record& describe(json::For<IssuedKey>);
const json::Record& describe(json::For<LocalPendingKey>);
const json::Record& describe(json::For<LocalProtectedKey>);
const json::Choices& describe(json::For<KeyRecord>);

}  // namespace headless
