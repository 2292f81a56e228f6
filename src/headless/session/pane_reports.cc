/*
 * Holds the tables by which the reports about a pane are read from JSON and written to it. In a
 * record the order of the fields counts, because values may also come as an array, and members it
 * doesn't know are passed over. In a list of names the position is the value of the enum, so both
 * must change together.
 */
#include "headless/session/pane_reports.h"

namespace headless {

using json::defaulted;
using json::required;
using enum json::Unknown;

// No member is required: `{"total":3}` leaves the rest at zero or null.
const json::Record& describe(json::For<PaneNotes>) {
  static constexpr json::Field fields[] = {
      defaulted<&PaneNotes::total>("total"),
      defaulted<&PaneNotes::unread>("unread"),
      defaulted<&PaneNotes::last_id>("last_id"),
      defaulted<&PaneNotes::unanswered>("unanswered"),
      defaulted<&PaneNotes::unanswered_id>("unanswered_id"),
      defaulted<&PaneNotes::unanswered_ms>("unanswered_ms"),
  };
  static constexpr json::Record record{"struct PaneNotes", Ignored, fields};
  return record;
}

const json::Names& describe(json::For<HeldReason>) {
  // In the order of HeldReason. `Other` has no name and must stay right behind the last one, at 5.
  static constexpr std::string_view names[] = {"field_off", "no_paste_mode", "stale_paste",
                                               "field_has_text", "state_unread"};
  static constexpr json::Names table{names, /*others_allowed=*/true};
  return table;
}

bool read_json(const json::Value& value, HeldReason& reason, json::Problem& problem) {
  // Stays at `Other` for what is no string, such as 7 or `{}`. A string without a name here, even
  // "STATE_UNREAD", ends there too, so a reason is never lost and reading never fails.
  auto index = static_cast<size_t>(HeldReason::Other);
  if (value.string()) json::read_name(describe(json::For<HeldReason>{}), value, index, problem);
  reason = static_cast<HeldReason>(index);
  return true;
}

const json::Record& describe(json::For<PaneLetters>) {
  // By position from left to right, row by row: `[1,2,3]` sets `own`, `far` and `queued`.
  static constexpr json::Field fields[] = {
      defaulted<&PaneLetters::own>("own"),         defaulted<&PaneLetters::far>("far"),
      defaulted<&PaneLetters::queued>("queued"),   defaulted<&PaneLetters::bounced>("bounced"),
      defaulted<&PaneLetters::since>("since"),     defaulted<&PaneLetters::held>("held"),
      defaulted<&PaneLetters::untyped>("untyped"),
  };
  static constexpr json::Record record{"struct PaneLetters", Ignored, fields};
  return record;
}

const json::Record& describe(json::For<ReportsTo>) {
  // `["boss"]` is enough and leaves `by` empty, but `{"by":"me"}` fails for want of `to`.
  static constexpr json::Field fields[] = {
      required<&ReportsTo::to>("to"),
      defaulted<&ReportsTo::by>("by"),
  };
  static constexpr json::Record record{"struct ReportsTo", Ignored, fields};
  return record;
}

const json::Names& describe(json::For<ProgressState>) {
  // No others are allowed, unlike in the two other lists: "Paused" with a capital fails the
  // progress it stands in.
  static constexpr std::string_view names[] = {"normal", "error", "indeterminate", "paused"};
  static constexpr json::Names table{names};
  return table;
}

const json::Record& describe(json::For<PaneProgress>) {
  // `percent` has eight bits, so 250 is kept and 256 fails the whole record.
  static constexpr json::Field fields[] = {
      required<&PaneProgress::state>("state"),
      defaulted<&PaneProgress::percent>("percent"),
  };
  static constexpr json::Record record{"struct PaneProgress", Ignored, fields};
  return record;
}

const json::Names& describe(json::For<ProgramState>) {
  // As with the held reasons, `Other` follows the last name and takes what isn't listed.
  static constexpr std::string_view names[] = {"idle", "working", "done", "blocked", "error"};
  static constexpr json::Names table{names, /*others_allowed=*/true};
  return table;
}

const json::Record& describe(json::For<ProgramStatus>) {
  // Only `state` is required. A status with nothing but `msg` can't be read, and the pane then has
  // none.
  static constexpr json::Field fields[] = {
      required<&ProgramStatus::state>("state"),  defaulted<&ProgramStatus::kind>("kind"),
      defaulted<&ProgramStatus::msg>("msg"),     defaulted<&ProgramStatus::app>("app"),
      defaulted<&ProgramStatus::title>("title"), defaulted<&ProgramStatus::progress>("progress"),
  };
  static constexpr json::Record record{"struct ProgramStatus", Ignored, fields};
  return record;
}

const json::Record& describe(json::For<AgentSessionInfo>) {
  // All four are required, and the pane's field for it isn't lenient: a session without `kind`
  // fails the whole pane.
  static constexpr json::Field fields[] = {
      required<&AgentSessionInfo::source>("source"),
      required<&AgentSessionInfo::agent>("agent"),
      required<&AgentSessionInfo::kind>("kind"),
      required<&AgentSessionInfo::value>("value"),
  };
  static constexpr json::Record record{"struct AgentSessionInfo", Ignored, fields};
  return record;
}

}  // namespace headless
