// The devices of a headless server as its owner sees them, and what the owner
// may ask of the server's gateway about them.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "base/json/record.h"

namespace headless::owner {

/// A device that asks to be admitted. It goes back unchanged with the decision.
struct Ask {
  uint64_t key = 0;
  std::string id;
  std::string name;
  bool corvel = false;
  std::string guard;
  friend bool operator==(const Ask&, const Ask&) = default;
};

/// An admitted device. It goes back unchanged with a request about it.
struct Device {
  std::string id;
  std::string name;
  bool corvel = false;
  /// "full" is full terminal access, anything else only viewing.
  std::string rights;
  /// "none" is no access to files, anything else reading them.
  std::string files;
  std::string guard;
  friend bool operator==(const Device&, const Device&) = default;
};

struct DeviceInfo {
  Device device;
  std::string platform;
  // The first and the last connection in seconds of Unix time; 0 where there was none.
  uint64_t first = 0;
  uint64_t last = 0;
  std::string address;
  uint64_t count = 0;
  std::string inviter;
  /// In seconds of Unix time; none: the device's key stays valid.
  std::optional<uint64_t> expires;
  bool connected = false;
  bool letters = false;
  /// The owner's own computer.
  bool own = false;
  friend bool operator==(const DeviceInfo&, const DeviceInfo&) = default;
};

// ---- Action ----

struct ReadSnapshot {
  friend bool operator==(const ReadSnapshot&, const ReadSnapshot&) = default;
};
struct Invite {
  std::string id;
  friend bool operator==(const Invite&, const Invite&) = default;
};
/// Pairs this client with the server.
struct PairClient {
  std::string id;
  std::string nonce;
  bool read = false;
  friend bool operator==(const PairClient&, const PairClient&) = default;
};
struct Decide {
  Ask ask;
  bool allow = false;
  bool read = false;
  friend bool operator==(const Decide&, const Decide&) = default;
};
struct SetFiles {
  Device device;
  bool read = false;
  friend bool operator==(const SetFiles&, const SetFiles&) = default;
};
struct Revoke {
  Device device;
  friend bool operator==(const Revoke&, const Revoke&) = default;
};
using Action = std::variant<ReadSnapshot, Invite, PairClient, Decide, SetFiles, Revoke>;

const json::Record& describe(json::For<Ask>);
const json::Record& describe(json::For<Device>);
const json::Record& describe(json::For<DeviceInfo>);
const json::Choices& describe(json::For<Action>);

}  // namespace headless::owner
