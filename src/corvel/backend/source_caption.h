// What the window says of its connections.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <variant>

namespace corvel {

/// The names that the connection of the shown pane may have; empty where it has none.
struct SourceNames {
  /// In the pool of connections, if the pane's connection is there.
  std::string_view pooled;
  /// The text key of the window's own connection, "local" for a brain of this machine.
  std::string_view source_key;
  /// Given to it by the user.
  std::string_view given;
  /// The server's own, for a connection to another machine.
  std::string_view server;
  /// What its worker said when it was attached.
  std::string_view attached;
};
std::string source_caption(const SourceNames& names);

/// How one of the window's connections is doing.
struct SourceState {
  struct Idle {};
  struct Connecting {};
  struct Attached {
    size_t panes = 0;
  };
  struct Failed {
    std::string_view text;
  };
  std::variant<Idle, Connecting, Attached, Failed> now;
};
/// The same in lists of connections: "● 3 панели".
std::string pool_entry_caption(const SourceState& state);

}  // namespace corvel
