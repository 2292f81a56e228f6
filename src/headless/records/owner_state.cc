/*
 * Gives the server's answers their JSON form: a table for each type says under which names its
 * members are read and written, and which may be missing. The small tables serve the larger ones,
 * up to a whole answer, which holds a snapshot and, from version 2 on, an outcome. Versions 1, 2
 * and 3 have separate tables for the whole answer, and the caller picks one by the type that it
 * asks for. The tables are static constants, so a returned reference stays valid after the call.
 * Records refuse fields that they don't name, except the empty outcome `Done`.
 */
#include "headless/records/owner_state.h"

namespace headless::owner {

using json::defaulted;
using json::optional;
using json::required;
using enum json::Unknown;

// `update` is the only field here that may be missing. A new member of AdminSnapshot needs a line
// in this table, and as `required` it would make answers without it fail.
const json::Record& describe(json::For<AdminSnapshot>) {
  static constexpr json::Field fields[] = {
      required<&AdminSnapshot::boot>("boot"),
      required<&AdminSnapshot::instance>("instance"),
      required<&AdminSnapshot::version>("version"),
      required<&AdminSnapshot::address>("address"),
      required<&AdminSnapshot::port>("port"),
      required<&AdminSnapshot::fingerprint>("fingerprint"),
      required<&AdminSnapshot::clients>("clients"),
      defaulted<&AdminSnapshot::update>("update"),
      required<&AdminSnapshot::mux_ready>("mux_ready"),
      required<&AdminSnapshot::mux_version>("mux_version"),
      required<&AdminSnapshot::asks>("asks"),
      required<&AdminSnapshot::devices>("devices"),
  };
  // The name differs from the C++ type, and the table of `Snapshot` below has the same one. It
  // can't tell the two records apart.
  static constexpr json::Record record{"struct Snapshot", Refused, fields};
  return record;
}

// A server that tells nothing about an invitation still has to send all three fields, with an
// empty generation. A missing field is an error, not an empty state.
const json::Record& describe(json::For<PairState>) {
  static constexpr json::Field fields[] = {
      required<&PairState::generation>("generation"),
      required<&PairState::seconds_left>("seconds_left"),
      required<&PairState::spent>("spent"),
  };
  static constexpr json::Record record{"struct PairState", Refused, fields};
  return record;
}

// All three fields may be missing, so `{}` is a valid record. A fourth name is still refused.
const json::Record& describe(json::For<ServerPrefs>) {
  static constexpr json::Field fields[] = {
      defaulted<&ServerPrefs::display_name>("display_name"),
      defaulted<&ServerPrefs::invite_host>("invite_host"),
      defaulted<&ServerPrefs::default_invite_ttl>("default_invite_ttl"),
  };
  static constexpr json::Record record{"struct ServerPrefs", Refused, fields};
  return record;
}

// ---- The server's parameters, for reading ----

const json::Record& describe(json::For<Setting>) {
  // The form for version 2. It refuses the `section`, `kind` and `route` of a SettingV3, so the
  // two kinds of list can't be read as each other.
  static constexpr json::Field fields[] = {
      required<&Setting::id>("id"),
      required<&Setting::value>("value"),
      required<&Setting::source>("source"),
      required<&Setting::note>("note"),
  };
  static constexpr json::Record record{"struct Setting", Refused, fields};
  return record;
}

// The names match the enumerators by position: "pair_here" is third, as is
// `SettingSection::PairHere`. A new enumerator needs its name at the same place, or the names
// after it shift to the wrong values.
const json::Names& describe(json::For<SettingSection>) {
  static constexpr std::string_view names[] = {"overview",  "host", "pair_here", "access",
                                               "machines",  "ai",   "service",   "sessions",
                                               "mux_owner", "cli"};
  static constexpr json::Names table{names};
  return table;
}

const json::Names& describe(json::For<SettingKind>) {
  static constexpr std::string_view names[] = {"read",        "next",      "form",  "once",
                                               "transaction", "protected", "format"};
  static constexpr json::Names table{names};
  return table;
}

// Has its own order, again that of the enumerators: "access" is the fifth name here but the fourth
// among the sections, so the two lists can't be swapped.
const json::Names& describe(json::For<SettingRoute>) {
  static constexpr std::string_view names[] = {"overview", "server_prefs", "machines", "ai",
                                               "access",   "pair_here",    "service",  "sessions"};
  static constexpr json::Names table{names};
  return table;
}

// Only the route may be missing, for a setting that names no page. Section and kind have initial
// values in the struct, but the text must still give them.
const json::Record& describe(json::For<SettingV3>) {
  static constexpr json::Field fields[] = {
      required<&SettingV3::id>("id"),           required<&SettingV3::value>("value"),
      required<&SettingV3::source>("source"),   required<&SettingV3::note>("note"),
      required<&SettingV3::section>("section"), required<&SettingV3::kind>("kind"),
      optional<&SettingV3::route>("route"),
  };
  static constexpr json::Record record{"struct SettingV3", Refused, fields};
  return record;
}

// ---- What the server did with a request ----

static const json::Record& describe(json::For<Done>) {
  // The one record here that ignores unknown fields: `{"kind":"done","more":1}` still reads as
  // Done, while the same extra field in a message is refused.
  static constexpr json::Record record{"struct variant Outcome::Done", Ignored, {}};
  return record;
}

// This and the other descriptions of single outcomes are static, as the header declares only those
// of the two variants. An outcome gets its "kind" from the variant's table, not from its own.
static const json::Record& describe(json::For<Invitation>) {
  static constexpr json::Field fields[] = {required<&Invitation::payload>("payload")};
  static constexpr json::Record record{"struct variant Outcome::Invitation", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<MachineKey>) {
  static constexpr json::Field fields[] = {
      required<&MachineKey::target>("target"),
      required<&MachineKey::key>("key"),
  };
  static constexpr json::Record record{"struct variant Outcome::Key", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Inspected>) {
  static constexpr json::Field fields[] = {required<&Inspected::status>("status")};
  static constexpr json::Record record{"struct variant Outcome::Inspected", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Planned>) {
  static constexpr json::Field fields[] = {required<&Planned::plan>("plan")};
  static constexpr json::Record record{"struct variant Outcome::Plan", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Message>) {
  static constexpr json::Field fields[] = {required<&Message::message>("message")};
  static constexpr json::Record record{"struct variant Outcome::Message", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<Panes>) {
  static constexpr json::Field fields[] = {
      required<&Panes::place>("place"),
      required<&Panes::panes>("panes"),
  };
  static constexpr json::Record record{"struct variant OutcomeV3::Panes", Refused, fields};
  return record;
}

// The names follow the order of the alternatives in `Outcome`: "key" is third and stands for
// MachineKey, "plan" is fifth and stands for Planned. When the variant changes, this list must
// change in the same place.
const json::Choices& describe(json::For<Outcome>) {
  static constexpr std::string_view names[] = {"done",      "invitation", "key",
                                               "inspected", "plan",       "message"};
  static constexpr json::Choices table =
      json::choices<Outcome>("kind", names, "internally tagged enum Outcome");
  return table;
}

// The first six names repeat those of `Outcome` in the same order, and "panes" comes last, as in
// the variant. Version 2 has no such name, so a list of panes can't be read as an `Outcome`.
const json::Choices& describe(json::For<OutcomeV3>) {
  static constexpr std::string_view names[] = {"done", "invitation", "key",  "inspected",
                                               "plan", "message",    "panes"};
  static constexpr json::Choices table =
      json::choices<OutcomeV3>("kind", names, "internally tagged enum OutcomeV3");
  return table;
}

// ---- Whole answers ----

const json::Record& describe(json::For<Snapshot>) {
  // `devices` holds DeviceInfo records, while the `devices` inside `server` are plain Device
  // records. Both lists are required, even when they are empty.
  static constexpr json::Field fields[] = {
      required<&Snapshot::server>("server"),     required<&Snapshot::revision>("revision"),
      required<&Snapshot::devices>("devices"),   required<&Snapshot::pairing>("pairing"),
      required<&Snapshot::machines>("machines"), required<&Snapshot::policy>("policy"),
      required<&Snapshot::has_key>("has_key"),   required<&Snapshot::model_health>("model_health"),
      required<&Snapshot::settings>("settings"),
  };
  static constexpr json::Record record{"struct Snapshot", Refused, fields};
  return record;
}

// Differs from version 2 in the required `prefs` and in the form of the settings. Neither version
// reads the other's snapshot: one misses `prefs`, the other refuses it.
const json::Record& describe(json::For<SnapshotV3>) {
  static constexpr json::Field fields[] = {
      required<&SnapshotV3::server>("server"),
      required<&SnapshotV3::revision>("revision"),
      required<&SnapshotV3::devices>("devices"),
      required<&SnapshotV3::pairing>("pairing"),
      required<&SnapshotV3::machines>("machines"),
      required<&SnapshotV3::policy>("policy"),
      required<&SnapshotV3::has_key>("has_key"),
      required<&SnapshotV3::model_health>("model_health"),
      required<&SnapshotV3::prefs>("prefs"),
      required<&SnapshotV3::settings>("settings"),
  };
  static constexpr json::Record record{"struct SnapshotV3", Refused, fields};
  return record;
}

// Here `snapshot` is the gateway's AdminSnapshot alone, not a whole Snapshot, and the invitation
// stands beside it because version 1 has no outcome.
const json::Record& describe(json::For<ResponseV1>) {
  static constexpr json::Field fields[] = {
      required<&ResponseV1::version>("version"),
      required<&ResponseV1::snapshot>("snapshot"),
      optional<&ResponseV1::invitation>("invitation"),
  };
  static constexpr json::Record record{"struct Response", Refused, fields};
  return record;
}

// The outcome is required, so an answer to a request that yields nothing must still carry one,
// such as `{"kind":"done"}`.
const json::Record& describe(json::For<Response>) {
  static constexpr json::Field fields[] = {
      required<&Response::version>("version"),
      required<&Response::snapshot>("snapshot"),
      required<&Response::result>("result"),
  };
  static constexpr json::Record record{"struct Response", Refused, fields};
  return record;
}

const json::Record& describe(json::For<ResponseV3>) {
  static constexpr json::Field fields[] = {
      required<&ResponseV3::version>("version"),
      required<&ResponseV3::snapshot>("snapshot"),
      required<&ResponseV3::result>("result"),
  };
  static constexpr json::Record record{"struct ResponseV3", Refused, fields};
  return record;
}

}  // namespace headless::owner
