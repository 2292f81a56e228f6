// An SSH host key that somebody chose to trust.
#pragma once
#include <string>

#include "base/json/record.h"

namespace headless {

struct HostKey {
  /// The key as one line: its type, a blank and the Base64 form.
  std::string line;
  /// "SHA256:" and the Base64 form of the digest: what people compare.
  std::string fingerprint;
  friend bool operator==(const HostKey&, const HostKey&) = default;
};

const json::Record& describe(json::For<HostKey>);

}  // namespace headless
