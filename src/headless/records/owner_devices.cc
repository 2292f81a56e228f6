/*
 * Describes in JSON what an owner sees of the devices and what can be asked about them. Ask and
 * Device have records of their own because they travel whole inside the actions: Decide carries an
 * Ask, SetFiles and Revoke carry a Device. An action is one object, in which the key "action"
 * names the alternative and the fields of that alternative stand beside it. The records of the
 * alternatives are static, so other files reach them only by way of Action.
 */
#include "headless/records/owner_devices.h"

namespace headless::owner {

using json::optional;
using json::required;
using enum json::Unknown;

const json::Record& describe(json::For<Ask>) {
  static constexpr json::Field fields[] = {
      required<&Ask::key>("key"),     required<&Ask::id>("id"),
      required<&Ask::name>("name"),   required<&Ask::corvel>("corvel"),
      required<&Ask::guard>("guard"),
  };
  static constexpr json::Record record{"struct Ask", Refused, fields};
  return record;
}

// All six fields are required, also when the device comes back inside a request. A revoke whose
// device lacks guard can't be read.
const json::Record& describe(json::For<Device>) {
  static constexpr json::Field fields[] = {
      required<&Device::id>("id"),         required<&Device::name>("name"),
      required<&Device::corvel>("corvel"), required<&Device::rights>("rights"),
      required<&Device::files>("files"),   required<&Device::guard>("guard"),
  };
  static constexpr json::Record record{"struct Device", Refused, fields};
  return record;
}

// Only expires may be missing. A device that has never connected still needs first and last, with
// 0 in them.
const json::Record& describe(json::For<DeviceInfo>) {
  static constexpr json::Field fields[] = {
      required<&DeviceInfo::device>("device"),
      required<&DeviceInfo::platform>("platform"),
      required<&DeviceInfo::first>("first"),
      required<&DeviceInfo::last>("last"),
      required<&DeviceInfo::address>("address"),
      required<&DeviceInfo::count>("count"),
      required<&DeviceInfo::inviter>("inviter"),
      optional<&DeviceInfo::expires>("expires"),
      required<&DeviceInfo::connected>("connected"),
      required<&DeviceInfo::letters>("letters"),
      required<&DeviceInfo::own>("own"),
  };
  static constexpr json::Record record{"struct DeviceInfo", Refused, fields};
  return record;
}

// The one action that lets unknown keys pass: {"action":"snapshot","x":1} is still a snapshot,
// while an "x" in an invite is refused.
static const json::Record& describe(json::For<ReadSnapshot>) {
  static constexpr json::Record record{"struct variant Action::Snapshot", Ignored, {}};
  return record;
}

static const json::Record& describe(json::For<Invite>) {
  static constexpr json::Field fields[] = {required<&Invite::id>("id")};
  static constexpr json::Record record{"struct variant Action::Invite", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<PairClient>) {
  static constexpr json::Field fields[] = {
      required<&PairClient::id>("id"),
      required<&PairClient::nonce>("nonce"),
      required<&PairClient::read>("read"),
  };
  static constexpr json::Record record{"struct variant Action::Pair", Refused, fields};
  return record;
}

// read is required even where allow is false.
static const json::Record& describe(json::For<Decide>) {
  static constexpr json::Field fields[] = {
      required<&Decide::ask>("ask"),
      required<&Decide::allow>("allow"),
      required<&Decide::read>("read"),
  };
  static constexpr json::Record record{"struct variant Action::Decide", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<SetFiles>) {
  static constexpr json::Field fields[] = {
      required<&SetFiles::device>("device"),
      required<&SetFiles::read>("read"),
  };
  static constexpr json::Record record{"struct variant Action::Files", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Revoke>) {
  static constexpr json::Field fields[] = {required<&Revoke::device>("device")};
  static constexpr json::Record record{"struct variant Action::Revoke", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<Action>) {
  // The names are a bare list, so they have to keep the order of the alternatives in Action:
  // "pair" is third here, as PairClient is there. A new alternative needs its name at the same
  // position.
  static constexpr std::string_view names[] = {"snapshot", "invite", "pair",
                                               "decide",   "files",  "revoke"};
  static constexpr json::Choices table =
      json::choices<Action>("action", names, "internally tagged enum Action");
  return table;
}

}  // namespace headless::owner
