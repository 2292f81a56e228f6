/*
 * Gives places and the panes on them their JSON form, with all fields required and unknown ones
 * refused.
 */
#include "headless/records/place.h"

namespace headless {

const json::Record& describe(json::For<Route>) {
  static constexpr json::Field fields[] = {
      json::required<&Route::id>("id"),
      json::required<&Route::revision>("revision"),
  };
  static constexpr json::Record record{"struct Route", json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<PlacePane>) {
  static constexpr json::Field fields[] = {
      json::required<&PlacePane::place>("place"),
      json::required<&PlacePane::uuid>("uuid"),
      json::required<&PlacePane::pane>("pane"),
  };
  // The name is the same as in the table of the client's `PaneKey`, but the fields differ, so
  // neither reads the other's text.
  static constexpr json::Record record{"struct PaneKey", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
