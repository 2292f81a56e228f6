// A server over SSH as people enter it, in one line: "me@example.org:22", or the name of a host in
// their SSH configuration, then maybe the gateway's instance and its port.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace corvel {

struct ServerLine {
  /// The first word; empty where there is none.
  std::string entry;
  std::string instance = "main";
  uint16_t port = 27027;
};
/// The error is a text for the user.
base::Result<ServerLine> parse_server_line(std::string_view text);

}  // namespace corvel
