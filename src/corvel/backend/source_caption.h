// What the window calls the connection whose pane it shows.
#pragma once
#include <string>
#include <string_view>

namespace corvel {

/// The names that a connection may have; empty where it has none.
struct ConnectionNames {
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
std::string source_caption(const ConnectionNames& names);

}  // namespace corvel
