#include "corvel/servers/forget.h"

#include <algorithm>

#include "corvel/servers/pairing.h"
#include "corvel/servers/pool_file.h"

namespace corvel {

using base::Result;

/// The key goes first: it is a secret, and as long as it is there the server must have a row from
/// which it can be forgotten.
static Result<> delete_server_key(const std::string& config_dir, const std::string& server_id) {
  ServerListLock lock = TRY(lock_server_list(config_dir));
  return delete_key_file(lock, server_id);
}

Result<> forget_server(const std::string& config_dir, const std::string& server_id) {
  TRY(delete_server_key(config_dir, server_id));
  Result<> forgotten = forget_server_record(config_dir, server_id);
  Result<std::vector<Server>> left = read_server_list(config_dir);
  if (left && std::ranges::find(*left, server_id, &Server::id) == left->end())
    (void)forget_in_pool(config_dir, headless::FarWss{server_id});
  return forgotten;
}

Result<> forget_ssh_server(const std::string& config_dir, const profile::Entry& entry) {
  Result<> forgotten = forget_management_profile(config_dir, entry);
  if (!find_management_profile(config_dir, entry.route.id) && read_management_profiles(config_dir))
    (void)forget_in_pool(config_dir, headless::FarSsh{entry.route.id});
  return forgotten;
}

}  // namespace corvel
