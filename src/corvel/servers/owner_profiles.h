// The servers that the user manages over SSH, as lists of them are shown.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvel {

struct OwnerProfileRow {
  /// The id of the route to the server.
  std::string id;
  /// The profile's name in the user's SSH configuration, if it has one, and where it leads.
  std::string label;
  std::string instance;
  /// The fingerprint of the gateway's certificate, where this client is paired with the server.
  std::optional<std::string> paired_fingerprint;

  bool is_paired() const { return paired_fingerprint.has_value(); }
};

/// In the order of the file. The error is a text for the user.
base::Result<std::vector<OwnerProfileRow>> load_owner_profiles(const std::string& config_dir);

}  // namespace corvel
