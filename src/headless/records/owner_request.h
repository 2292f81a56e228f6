// What the owner of a headless server may ask of it, in versions 2 and 3 of the protocol:
//
//   OwnerRequest request{.version = 3, .instance = "main", .boot = boot, .revision = 7,
//                        .action = RenameMachine{"build", "Build server"}};
//
// The records that the server sent (devices, machines, plans) go back unchanged. Version 1 has the
// few actions of owner_devices.h.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "headless/records/owner_state.h"

namespace headless::owner {

// ---- Who may connect ----

namespace access {

// The shared invitation is named by its generation.
struct Public {
  std::string generation;
  uint64_t seconds = 0;
  /// The address that the invitation names.
  std::string host;
};
struct Close {
  std::string generation;
};
/// Every device loses its key, and a new invitation is made.
struct ChangeLock {
  std::string generation;
  std::string host;
};

struct Decide {
  Ask ask;
  bool allow = false;
  bool full = false;
  bool read = false;
};
struct Rights {
  Device device;
  bool full = false;
};
struct Files {
  Device device;
  bool read = false;
};
struct Expiry {
  Device device;
  /// None: the key stays valid.
  std::optional<uint64_t> seconds;
};
struct Letters {
  Device device;
  bool on = false;
};
struct Own {
  Device device;
  bool on = false;
};
struct Rekey {
  Device device;
};
struct Revoke {
  Device device;
};

using AccessOp = std::variant<Public, Close, ChangeLock, Decide, Rights, Files, Expiry, Letters,
                              Own, Rekey, Revoke>;

const json::Choices& describe(json::For<AccessOp>);

}  // namespace access

using access::AccessOp;

struct Access {
  AccessOp op;
};

// ---- The server's own machines ----

struct Discover {
  Target target;
};
struct Trust {
  Target target;
  HostKey key;
  /// The machine that this one takes the place of.
  std::optional<std::string> replace;
};
struct RenameMachine {
  std::string id;
  std::string name;
};
struct EnableMachine {
  std::string id;
  bool enabled = false;
};
struct RemoveMachine {
  std::string id;
};
struct InspectMachine {
  std::string id;
};
struct PlanInstall {
  std::string id;
};
struct Install {
  InstallPlan plan;
};

// ---- Captions ----

struct SetCaptions {
  Policy policy;
  /// A new key for the model.
  std::optional<std::string> key;
};
struct TestModel {};

// ---- Only in version 3 ----

struct SetServerPrefs {
  ServerPrefs prefs;
};
struct ListPanes {
  std::string place;
};
/// Several changes of one device at once. None leaves a setting as it is.
struct DevicePatch {
  Device device;
  std::optional<bool> rights;
  std::optional<bool> files;
  /// In seconds. "No limit" is a request of its own, `access::Expiry`.
  std::optional<uint64_t> expiry;
  std::optional<bool> letters;
  std::optional<bool> own;
};
struct UpdateDevice {
  DevicePatch patch;
};

using OwnerAction = std::variant<ReadSnapshot, Access, Discover, Trust, RenameMachine,
                                 EnableMachine, RemoveMachine, InspectMachine, PlanInstall, Install,
                                 SetCaptions, TestModel, SetServerPrefs, ListPanes, UpdateDevice>;

struct OwnerRequest {
  uint32_t version = 3;
  std::string instance;
  /// The gateway's run, as the answer named it that the request is based on. So is the revision.
  /// Empty for a snapshot.
  std::string boot;
  uint64_t revision = 0;
  OwnerAction action;
};

/// Whether version 2 doesn't know the action.
bool is_only_in_version_3(const OwnerAction& action);

/// The same in version 1, which knows no revision.
struct OwnerRequestV1 {
  uint32_t version = 1;
  std::string instance;
  std::string boot;
  Action action;
};

const json::Choices& describe(json::For<OwnerAction>);
const json::Record& describe(json::For<OwnerRequest>);
const json::Record& describe(json::For<OwnerRequestV1>);

}  // namespace headless::owner
