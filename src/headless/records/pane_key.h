// Which pane is meant, across connections and restarts.
#pragma once
#include <compare>
#include <string>

#include "base/json/record.h"

namespace headless {

struct PaneKey {
  /// The key text of the terminal target that its connection leads to.
  std::string target;
  /// The brain that runs the pane.
  std::string instance_uuid;
  std::string pane_id;

  friend auto operator<=>(const PaneKey&, const PaneKey&) = default;
};

const json::Record& describe(json::For<PaneKey>);

}  // namespace headless
