/*
 * Maps a host key to a JSON object whose two strings must both be there; unknown keys are refused.
 */
#include "headless/records/host_key.h"

namespace headless {

const json::Record& describe(json::For<HostKey>) {
  static constexpr json::Field fields[] = {
      json::required<&HostKey::line>("line"),
      json::required<&HostKey::fingerprint>("fingerprint"),
  };
  static constexpr json::Record record{"struct HostKey", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
