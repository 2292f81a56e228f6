// What a headless server answers its owner: its whole state, and what it did
// with the request. Versions 1, 2 and 3 of the protocol answer in three forms.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "headless/records/owner_captions.h"
#include "headless/records/owner_devices.h"
#include "headless/records/owner_machines.h"

namespace headless::owner {

/// What the server's gateway says about itself.
struct AdminSnapshot {
  /// Another one after every start of the gateway.
  std::string boot;
  std::string instance;
  std::string version;
  std::string address;
  uint16_t port = 0;
  /// SHA-256 of the gateway's TLS certificate, in lower-case hexadecimal digits.
  std::string fingerprint;
  uint64_t clients = 0;
  std::string update;
  // The server's brain can be used when it is ready and has a version.
  bool mux_ready = false;
  std::string mux_version;
  std::vector<Ask> asks;
  std::vector<Device> devices;
};

/// The server's shared invitation.
struct PairState {
  /// Empty: the server tells nothing about one.
  std::string generation;
  /// Counted from the moment of the answer.
  uint64_t seconds_left = 0;
  bool spent = false;
};

struct ServerPrefs {
  std::string display_name;
  std::string invite_host;
  /// In seconds.
  uint64_t default_invite_ttl = 600;
  friend bool operator==(const ServerPrefs&, const ServerPrefs&) = default;
};

// ---- The server's parameters, for reading ----

struct Setting {
  std::string id;
  std::string value;
  std::string source;
  std::string note;
};

enum class SettingSection {
  Overview,
  Host,
  PairHere,
  Access,
  Machines,
  Ai,
  Service,
  Sessions,
  MuxOwner,
  Cli,
};
enum class SettingKind { Read, Next, Form, Once, Transaction, Protected, Format };
/// The page on which a setting is changed.
enum class SettingRoute {
  Overview,
  ServerPrefs,
  Machines,
  Ai,
  Access,
  PairHere,
  Service,
  Sessions
};

struct SettingV3 {
  std::string id;
  std::string value;
  std::string source;
  std::string note;
  SettingSection section = SettingSection::Overview;
  SettingKind kind = SettingKind::Read;
  std::optional<SettingRoute> route;
};

// ---- What the server did with a request ----

struct Done {};
struct Invitation {
  std::string payload;
};
/// The host key that a machine showed.
struct MachineKey {
  Target target;
  HostKey key;
};
struct Inspected {
  Inspection status;
};
struct Planned {
  InstallPlan plan;
};
struct Message {
  std::string message;
};
struct Panes {
  std::string place;
  std::vector<PaneSummary> panes;
};
using Outcome = std::variant<Done, Invitation, MachineKey, Inspected, Planned, Message>;
using OutcomeV3 = std::variant<Done, Invitation, MachineKey, Inspected, Planned, Message, Panes>;

// ---- Whole answers ----

struct Snapshot {
  AdminSnapshot server;
  uint64_t revision = 0;
  std::vector<DeviceInfo> devices;
  PairState pairing;
  std::vector<Machine> machines;
  Policy policy;
  /// The server holds a key for the model that writes captions.
  bool has_key = false;
  std::string model_health;
  std::vector<Setting> settings;
};

struct SnapshotV3 {
  AdminSnapshot server;
  uint64_t revision = 0;
  std::vector<DeviceInfo> devices;
  PairState pairing;
  std::vector<Machine> machines;
  Policy policy;
  bool has_key = false;
  std::string model_health;
  ServerPrefs prefs;
  std::vector<SettingV3> settings;
};

struct ResponseV1 {
  uint32_t version = 0;
  AdminSnapshot snapshot;
  std::optional<std::string> invitation;
};
struct Response {
  uint32_t version = 0;
  Snapshot snapshot;
  Outcome result;
};
struct ResponseV3 {
  uint32_t version = 0;
  SnapshotV3 snapshot;
  OutcomeV3 result;
};

const json::Record& describe(json::For<AdminSnapshot>);
const json::Record& describe(json::For<PairState>);
const json::Record& describe(json::For<ServerPrefs>);
const json::Record& describe(json::For<Setting>);
const json::Names& describe(json::For<SettingSection>);
const json::Names& describe(json::For<SettingKind>);
const json::Names& describe(json::For<SettingRoute>);
const json::Record& describe(json::For<SettingV3>);
const json::Choices& describe(json::For<Outcome>);
const json::Choices& describe(json::For<OutcomeV3>);
const json::Record& describe(json::For<Snapshot>);
const json::Record& describe(json::For<SnapshotV3>);
const json::Record& describe(json::For<ResponseV1>);
const json::Record& describe(json::For<Response>);
const json::Record& describe(json::For<ResponseV3>);

}  // namespace headless::owner
