// Asks a brain for a new tab or a new space.
#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "headless/mux/connection.h"
#include "headless/session/pane_info.h"

namespace headless {

struct Placement {
  /// Where the first shell starts.
  std::optional<std::string> cwd;
  /// Empty: the brain chooses one.
  std::string label;
};

/// The first pane of what was created, or why there is none. Waits up to 10 s.
std::expected<PaneInfo, RequestError> create_tab(MuxConnection& connection, std::string_view space,
                                                 const std::optional<Placement>& placement);
std::expected<PaneInfo, RequestError> create_space(MuxConnection& connection,
                                                   const std::optional<Placement>& placement);

}  // namespace headless
