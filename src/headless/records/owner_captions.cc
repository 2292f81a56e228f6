#include "headless/records/owner_captions.h"

namespace headless::owner {

using json::required;
using enum json::Unknown;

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

const json::Record& describe(json::For<PaneSummary>) {
  static constexpr json::Field fields[] = {
      required<&PaneSummary::place>("place"),           required<&PaneSummary::uuid>("uuid"),
      required<&PaneSummary::pane_id>("pane_id"),       required<&PaneSummary::label>("label"),
      required<&PaneSummary::workspace>("workspace"),   required<&PaneSummary::tab>("tab"),
      required<&PaneSummary::agent_kind>("agent_kind"), required<&PaneSummary::muted>("muted"),
  };
  static constexpr json::Record record{"struct PaneSummary", Refused, fields};
  return record;
}

}  // namespace headless::owner
