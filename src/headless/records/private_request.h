// What another program asks the private local helper for: to connect to a gateway of this machine,
// and to check that the expected brains are behind it.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "headless/records/place.h"

namespace headless::private_local {

/// The brain that a place of the gateway must lead to.
struct Expected {
  Route route;
  std::string instance;
  std::string uuid;
};

struct Request {
  // The server, as the list of servers has it.
  std::string id;
  std::string dial;
  std::string fingerprint;
  /// A token for pairing, needed while the server isn't in that list.
  std::optional<std::string> invitation;
  // The brain beside the gateway; any will do where these are missing.
  std::optional<std::string> instance;
  std::optional<std::string> instance_uuid;
  std::vector<Expected> places;
};

base::Result<Request> parse_request(std::string_view text);

const json::Record& describe(json::For<Expected>);
const json::Record& describe(json::For<Request>);

}  // namespace headless::private_local
