/*
 * Provides a first caption policy and the JSON form of policies and pane summaries. Both records
 * demand all their fields and refuse unknown ones, so half a policy is an error and isn't filled
 * up from first_policy(). Only agent_kind needs a reader and a writer of its own, because JSON has
 * null where the struct has an empty string.
 */
#include "headless/records/owner_captions.h"

namespace headless::owner {

using json::required;
using enum json::Unknown;

// What isn't named here, such as enabled and scroll, keeps the false or empty default of the
// struct.
Policy first_policy() {
  return {.endpoint = "http://127.0.0.1:8080/v1",
          .model = "local-model",
          .seconds = 60,
          .no_think = true,
          .reuse = true,
          .tree = true,
          .status = true};
}

const json::Record& describe(json::For<Policy>) {
  static constexpr json::Field fields[] = {
      required<&Policy::enabled>("enabled"),   required<&Policy::places>("places"),
      required<&Policy::muted>("muted"),       required<&Policy::gemini>("gemini"),
      required<&Policy::endpoint>("endpoint"), required<&Policy::model>("model"),
      required<&Policy::seconds>("seconds"),   required<&Policy::no_think>("no_think"),
      required<&Policy::reuse>("reuse"),       required<&Policy::tree>("tree"),
      required<&Policy::status>("status"),     required<&Policy::scroll>("scroll"),
  };
  static constexpr json::Record record{"struct Policy", Refused, fields};
  return record;
}

// The kind is null where no agent runs.
static bool read_agent_kind(const json::Value& value, void* pane, json::Problem& problem) {
  std::string& kind = static_cast<PaneSummary*>(pane)->agent_kind;
  // Cleared first, so that null leaves no kind from an earlier read behind.
  kind.clear();
  return value.is_null() || json::read(value, kind, problem);
}
// The reverse of read_agent_kind(); a kind that was read as "" goes out as null.
static json::Value write_agent_kind(const void* pane) {
  const std::string& kind = static_cast<const PaneSummary*>(pane)->agent_kind;
  return kind.empty() ? json::Value() : json::Value(kind);
}

const json::Record& describe(json::For<PaneSummary>) {
  // agent_kind may be null, but its key has to be there.
  static constexpr json::Field fields[] = {
      required<&PaneSummary::place>("place"),
      required<&PaneSummary::uuid>("uuid"),
      required<&PaneSummary::pane_id>("pane_id"),
      required<&PaneSummary::label>("label"),
      required<&PaneSummary::workspace>("workspace"),
      required<&PaneSummary::tab>("tab"),
      {"agent_kind", json::Field::Absent::Refused, read_agent_kind, write_agent_kind},
      required<&PaneSummary::muted>("muted"),
  };
  static constexpr json::Record record{"struct PaneSummary", Refused, fields};
  return record;
}

}  // namespace headless::owner
