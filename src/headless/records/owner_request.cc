/*
 * Describes in JSON the requests of an owner to a server, from the envelope down to the single
 * operation. An OwnerRequest holds an OwnerAction, and the action Access in turn holds an
 * AccessOp. Both choices are tagged: a key in the object names the alternative, whose fields stand
 * beside that key. Decide, Files and Revoke in the namespace access are types of their own, apart
 * from similar actions about devices in the enclosing namespace. The records refuse unknown keys,
 * so a new field has to be known to the reader before anybody sends it.
 */
#include "headless/records/owner_request.h"

namespace headless::owner {

using json::optional;
using json::required;
using enum json::Unknown;

// ---- Who may connect ----

namespace access {

// Public, Close and ChangeLock carry a generation; the operations after them name an ask or a
// device instead.
static const json::Record& describe(json::For<Public>) {
  static constexpr json::Field fields[] = {
      required<&Public::generation>("generation"),
      required<&Public::seconds>("seconds"),
      required<&Public::host>("host"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Public", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Close>) {
  static constexpr json::Field fields[] = {
      required<&Close::generation>("generation"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Close", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<ChangeLock>) {
  static constexpr json::Field fields[] = {
      required<&ChangeLock::generation>("generation"),
      required<&ChangeLock::host>("host"),
  };
  static constexpr json::Record record{"struct variant AccessOp::ChangeLock", Refused, fields};
  return record;
}

// Unlike the Decide among the device actions, this one has to say full as well, so neither text
// can be read as the other. All three answers are required, even where allow is false.
static const json::Record& describe(json::For<Decide>) {
  static constexpr json::Field fields[] = {
      required<&Decide::ask>("ask"),
      required<&Decide::allow>("allow"),
      required<&Decide::full>("full"),
      required<&Decide::read>("read"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Decide", Refused, fields};
  return record;
}

// Rights are a flag in this request, whereas a Device shows them as text, with "full" for full
// access.
static const json::Record& describe(json::For<Rights>) {
  static constexpr json::Field fields[] = {
      required<&Rights::device>("device"),
      required<&Rights::full>("full"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Rights", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Files>) {
  static constexpr json::Field fields[] = {
      required<&Files::device>("device"),
      required<&Files::read>("read"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Files", Refused, fields};
  return record;
}

// seconds may be left out, and the request is still read; device may not.
static const json::Record& describe(json::For<Expiry>) {
  static constexpr json::Field fields[] = {
      required<&Expiry::device>("device"),
      optional<&Expiry::seconds>("seconds"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Expiry", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Letters>) {
  static constexpr json::Field fields[] = {
      required<&Letters::device>("device"),
      required<&Letters::on>("on"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Letters", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Own>) {
  static constexpr json::Field fields[] = {
      required<&Own::device>("device"),
      required<&Own::on>("on"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Own", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Rekey>) {
  static constexpr json::Field fields[] = {
      required<&Rekey::device>("device"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Rekey", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Revoke>) {
  static constexpr json::Field fields[] = {
      required<&Revoke::device>("device"),
  };
  static constexpr json::Record record{"struct variant AccessOp::Revoke", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<AccessOp>) {
  // Position is all that ties a name to its alternative, so this list has to keep the order of
  // AccessOp. An exchange of "rekey" and "revoke", whose fields have the same name, would not show
  // up as a missing key.
  static constexpr std::string_view names[] = {"public", "close", "change_lock", "decide",
                                               "rights", "files", "expiry",      "letters",
                                               "own",    "rekey", "revoke"};
  static constexpr json::Choices table =
      json::choices<AccessOp>("kind", names, "internally tagged enum AccessOp");
  return table;
}

}  // namespace access

// ---- Actions ----

static const json::Record& describe(json::For<Access>) {
  // op is an object with a tag of its own, "kind", one level below the tag "action". To close
  // access a client writes "action":"access" and, inside op, "kind":"close" with the generation.
  static constexpr json::Field fields[] = {
      required<&Access::op>("op"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::Access", Refused, fields};
  return record;
}

// Discover and Trust take a whole target, while the actions from RenameMachine to PlanInstall
// refer to a machine by its id.
static const json::Record& describe(json::For<Discover>) {
  static constexpr json::Field fields[] = {
      required<&Discover::target>("target"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::Discover", Refused, fields};
  return record;
}

// Repeats the target next to the key, so the request doesn't lean on an earlier Discover. replace
// is the only part that may be missing.
static const json::Record& describe(json::For<Trust>) {
  static constexpr json::Field fields[] = {
      required<&Trust::target>("target"),
      required<&Trust::key>("key"),
      optional<&Trust::replace>("replace"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::Trust", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<RenameMachine>) {
  static constexpr json::Field fields[] = {
      required<&RenameMachine::id>("id"),
      required<&RenameMachine::name>("name"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::RenameMachine", Refused,
                                       fields};
  return record;
}

static const json::Record& describe(json::For<EnableMachine>) {
  static constexpr json::Field fields[] = {
      required<&EnableMachine::id>("id"),
      required<&EnableMachine::enabled>("enabled"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::EnableMachine", Refused,
                                       fields};
  return record;
}

static const json::Record& describe(json::For<RemoveMachine>) {
  static constexpr json::Field fields[] = {
      required<&RemoveMachine::id>("id"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::RemoveMachine", Refused,
                                       fields};
  return record;
}

static const json::Record& describe(json::For<InspectMachine>) {
  static constexpr json::Field fields[] = {
      required<&InspectMachine::id>("id"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::InspectMachine", Refused,
                                       fields};
  return record;
}

static const json::Record& describe(json::For<PlanInstall>) {
  static constexpr json::Field fields[] = {
      required<&PlanInstall::id>("id"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::PlanInstall", Refused, fields};
  return record;
}

// Takes the plan itself and no id: the route in the plan says where to install.
static const json::Record& describe(json::For<Install>) {
  static constexpr json::Field fields[] = {
      required<&Install::plan>("plan"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::Install", Refused, fields};
  return record;
}

// The policy has no field for a key, so the key travels beside it. It may be left out, but the
// policy has to be complete.
static const json::Record& describe(json::For<SetCaptions>) {
  static constexpr json::Field fields[] = {
      required<&SetCaptions::policy>("policy"),
      optional<&SetCaptions::key>("key"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::SetCaptions", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<SetServerPrefs>) {
  static constexpr json::Field fields[] = {
      required<&SetServerPrefs::prefs>("prefs"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::SetServerPrefs", Refused,
                                       fields};
  return record;
}

static const json::Record& describe(json::For<ListPanes>) {
  static constexpr json::Field fields[] = {
      required<&ListPanes::place>("place"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::ListPanes", Refused, fields};
  return record;
}

// Only device is required. Each setting may be missing independently of the others, so a patch can
// carry a single change, and one with nothing but a device can be read too.
static const json::Record& describe(json::For<DevicePatch>) {
  static constexpr json::Field fields[] = {
      required<&DevicePatch::device>("device"),   optional<&DevicePatch::rights>("rights"),
      optional<&DevicePatch::files>("files"),     optional<&DevicePatch::expiry>("expiry"),
      optional<&DevicePatch::letters>("letters"), optional<&DevicePatch::own>("own"),
  };
  static constexpr json::Record record{"struct DevicePatch", Refused, fields};
  return record;
}

// The patch stays an object of its own under "patch"; its fields don't stand beside the tag.
static const json::Record& describe(json::For<UpdateDevice>) {
  static constexpr json::Field fields[] = {
      required<&UpdateDevice::patch>("patch"),
  };
  static constexpr json::Record record{"struct variant OwnerAction::UpdateDevice", Refused, fields};
  return record;
}

// True for the last three names of the table below and false for the rest. An alternative that is
// added to OwnerAction counts as known to earlier versions until it is listed here. The records
// don't call this: version and action are read independently of each other.
bool is_only_in_version_3(const OwnerAction& action) {
  return std::holds_alternative<SetServerPrefs>(action) ||
         std::holds_alternative<ListPanes>(action) || std::holds_alternative<UpdateDevice>(action);
}

const json::Choices& describe(json::For<OwnerAction>) {
  // These have to keep the order of the alternatives in OwnerAction. Several names are shorter
  // than their types, such as "rename" for RenameMachine and "captions" for SetCaptions; the text
  // holds the name from this list, so renaming a type leaves the format as it is.
  static constexpr std::string_view names[] = {
      "snapshot", "access",     "discover",         "trust",      "rename",
      "enable",   "remove",     "inspect",          "plan",       "install",
      "captions", "test_model", "set_server_prefs", "list_panes", "update_device"};
  static constexpr json::Choices table =
      json::choices<OwnerAction>("action", names, "internally tagged enum OwnerAction");
  return table;
}

// The field "action" holds an object whose tag is called "action" too, so a request to inspect a
// machine contains "action":{"action":"inspect", ...} with the id inside.
const json::Record& describe(json::For<OwnerRequest>) {
  static constexpr json::Field fields[] = {
      required<&OwnerRequest::version>("version"), required<&OwnerRequest::instance>("instance"),
      required<&OwnerRequest::boot>("boot"),       required<&OwnerRequest::revision>("revision"),
      required<&OwnerRequest::action>("action"),
  };
  static constexpr json::Record record{"struct OwnerRequest", Refused, fields};
  return record;
}

// The same envelope without revision, under the same record name. As revision is required above
// and unknown here, a text that fits one of the two records is refused by the other. The number in
// version isn't compared with the form here.
const json::Record& describe(json::For<OwnerRequestV1>) {
  static constexpr json::Field fields[] = {
      required<&OwnerRequestV1::version>("version"),
      required<&OwnerRequestV1::instance>("instance"),
      required<&OwnerRequestV1::boot>("boot"),
      required<&OwnerRequestV1::action>("action"),
  };
  static constexpr json::Record record{"struct OwnerRequest", Refused, fields};
  return record;
}

}  // namespace headless::owner
