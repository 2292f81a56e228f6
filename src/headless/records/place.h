// Places: the machines that one headless server leads to. The server itself is
// the place "local", any other is named by its id.
#pragma once
#include <cstdint>
#include <string>

#include "base/json/record.h"

namespace headless {

/// A place as it was when somebody chose it: another revision is another place.
struct Route {
  std::string id;
  uint64_t revision = 0;
  friend bool operator==(const Route&, const Route&) = default;
};

/// A pane as servers name it; the client's own name for one is a `PaneKey`.
struct PlacePane {
  std::string place;
  /// The brain that runs the pane.
  std::string uuid;
  std::string pane;
  friend bool operator==(const PlacePane&, const PlacePane&) = default;
};

const json::Record& describe(json::For<Route>);
const json::Record& describe(json::For<PlacePane>);

}  // namespace headless
