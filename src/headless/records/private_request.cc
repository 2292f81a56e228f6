/*
 * Reads another program's request for a connection from JSON. `parse_request` goes through the
 * table of Request, which uses that of Expected for each place.
 */
#include "headless/records/private_request.h"

namespace headless::private_local {

const json::Record& describe(json::For<Expected>) {
  static constexpr json::Field fields[] = {
      json::required<&Expected::route>("route"),
      json::required<&Expected::instance>("instance"),
      json::required<&Expected::uuid>("uuid"),
  };
  static constexpr json::Record record{"struct Expected", json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<Request>) {
  // Id, dial and fingerprint are required. The rest may be missing: without `places`, no further
  // brain is expected.
  static constexpr json::Field fields[] = {
      json::required<&Request::id>("id"),
      json::required<&Request::dial>("dial"),
      json::required<&Request::fingerprint>("fingerprint"),
      json::optional<&Request::invitation>("invitation"),
      json::optional<&Request::instance>("instance"),
      json::optional<&Request::instance_uuid>("instance_uuid"),
      json::defaulted<&Request::places>("places"),
  };
  static constexpr json::Record record{"struct Request", json::Unknown::Refused, fields};
  return record;
}

base::Result<Request> parse_request(std::string_view text) {
  // Checks the form only: names, types and required fields. What the values mean, such as whether
  // the fingerprint fits the server, is left to the caller.
  return json::from_text<Request>(text);
}

}  // namespace headless::private_local
