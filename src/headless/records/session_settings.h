// What `session-settings.json` holds: what the window shows at start, and the
// favourite panes.
#pragma once
#include <set>
#include <string>

#include "headless/records/pane_key.h"

namespace headless {

enum class StartupChoice { LastPanel, LocalList };

struct SessionSettings {
  StartupChoice startup = StartupChoice::LastPanel;
  std::set<PaneKey> favorites;

  /// The file's text: indented, without a final line feed.
  std::string serialize() const;

  friend bool operator==(const SessionSettings&, const SessionSettings&) = default;
};

const json::Names& describe(json::For<StartupChoice>);
const json::Record& describe(json::For<SessionSettings>);

}  // namespace headless
