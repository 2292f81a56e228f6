/*
 * Gives the JSON form of what the client resumes, and the test for a terminal's identity strings.
 * That test stands apart: the table of fields doesn't call it.
 */
#include "headless/records/last_active.h"

#include "base/control_chars.h"
#include "base/trim.h"

namespace headless {

bool is_terminal_identity(std::string_view text) {
  return !base::is_blank(text) && !base::has_control(text);
}

// Only binding and revision may be missing; pinned has to be there in spite of its default.
const json::Record& describe(json::For<ExactTerminal>) {
  static constexpr json::Field fields[] = {
      json::required<&ExactTerminal::source>("source"),
      json::optional<&ExactTerminal::binding>("binding"),
      json::optional<&ExactTerminal::revision>("revision"),
      json::required<&ExactTerminal::pinned>("pinned"),
      json::required<&ExactTerminal::instance>("instance"),
      json::required<&ExactTerminal::uuid>("uuid"),
      json::required<&ExactTerminal::boot>("boot"),
      json::required<&ExactTerminal::pane>("pane"),
  };
  static constexpr json::Record record{"struct Exact", json::Unknown::Refused, fields};
  return record;
}

const json::Choices& describe(json::For<LastActive>) {
  // Position ties a name to its alternative: "Exact" to ExactTerminal, "Servers" to ServersList.
  static constexpr std::string_view names[] = {"Exact", "Servers"};
  static constexpr json::Choices table = json::choices<LastActive>("", names);
  return table;
}

}  // namespace headless
