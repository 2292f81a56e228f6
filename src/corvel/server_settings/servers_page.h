// Where the settings of headless servers begin: the servers that this client manages, and what can
// be done with each.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "corvel/server_pages/manage_page.h"
#include "corvel/servers/connection_names.h"
#include "corvel/servers/owner_profiles.h"

namespace corvel {

/// A server as the window with the terminals lists it.
struct ListedServer {
  std::string label;
  std::string caption;
  bool is_pooled = false;
  bool is_active = false;
  friend bool operator==(const ListedServer&, const ListedServer&) = default;
};

struct ManagedServers {
  std::vector<ListedServer> listed;
  /// None where they can't be read.
  std::optional<std::vector<OwnerProfileRow>> profiles;
  ConnectionNames names;
  /// The one whose terminal is open: its key among the names, or its gateway's certificate.
  std::optional<std::string> current_key;
  std::optional<std::string> current_fingerprint;
};

ManagePage servers_page(const ManagedServers& servers);

}  // namespace corvel
