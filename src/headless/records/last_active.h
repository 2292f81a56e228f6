// What the client resumes at its next start: the value in `last-active-v1.json`.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "headless/records/source_kind.h"

namespace headless {

/// One terminal, with all that proves it is still the same one.
struct ExactTerminal {
  SourceKind source;
  /// SHA-256 of the server entry that the connection was opened from.
  std::optional<std::array<uint8_t, 32>> binding;
  /// The revision of a fleet place.
  std::optional<uint64_t> revision;
  bool pinned = false;
  std::string instance;
  std::string uuid;
  std::string boot;
  std::string pane;
  friend bool operator==(const ExactTerminal&, const ExactTerminal&) = default;
};
/// The user last went back to the list of servers.
struct ServersList {
  friend bool operator==(const ServersList&, const ServersList&) = default;
};
/// May this be the `instance`, `uuid`, `boot` or `pane` of a terminal that is remembered?
bool is_terminal_identity(std::string_view text);

using LastActive = std::variant<ExactTerminal, ServersList>;

const json::Record& describe(json::For<ExactTerminal>);
const json::Choices& describe(json::For<LastActive>);

}  // namespace headless
