/*
 * Describes in JSON the machines that a server reaches over SSH and the steps towards installing a
 * brain there. The records nest: a Machine holds its Target and host key, and an InstallPlan holds
 * the Inspection that it goes with. Unknown keys are refused at each of these levels.
 */
#include "headless/records/owner_machines.h"

namespace headless::owner {

using json::optional;
using json::required;
using enum json::Unknown;

// identity is required although it may be empty: the use of the SSH agent is written as "", not by
// leaving the key out.
const json::Record& describe(json::For<Target>) {
  static constexpr json::Field fields[] = {
      required<&Target::name>("name"),         required<&Target::host>("host"),
      required<&Target::user>("user"),         required<&Target::port>("port"),
      required<&Target::instance>("instance"), required<&Target::identity>("identity"),
  };
  static constexpr json::Record record{"struct Target", Refused, fields};
  return record;
}

const json::Record& describe(json::For<Machine>) {
  static constexpr json::Field fields[] = {
      required<&Machine::id>("id"),           required<&Machine::revision>("revision"),
      required<&Machine::target>("target"),   required<&Machine::key>("key"),
      required<&Machine::enabled>("enabled"),
  };
  static constexpr json::Record record{"struct Machine", Refused, fields};
  return record;
}

// A machine without a brain is one whose version is missing, so this field alone is optional.
const json::Record& describe(json::For<Inspection>) {
  static constexpr json::Field fields[] = {
      required<&Inspection::uid>("uid"),
      required<&Inspection::arch>("arch"),
      required<&Inspection::path>("path"),
      optional<&Inspection::version>("version"),
  };
  static constexpr json::Record record{"struct Inspection", Refused, fields};
  return record;
}

// The plan has a version of its own, the one to install. It is required, unlike the version inside
// inspection.
const json::Record& describe(json::For<InstallPlan>) {
  static constexpr json::Field fields[] = {
      required<&InstallPlan::route>("route"),
      required<&InstallPlan::inspection>("inspection"),
      required<&InstallPlan::version>("version"),
      required<&InstallPlan::sha256>("sha256"),
  };
  static constexpr json::Record record{"struct InstallPlan", Refused, fields};
  return record;
}

}  // namespace headless::owner
