/*
 * Dials the paired gateway with the stored key over a copy of the saved profile that has the new
 * login, and closes the link as soon as it stands.
 */
#include "corvel/connect/try_login.h"

#include "base/result.h"
#include "corvel/connect/dial_gateway.h"

namespace corvel {

using base::refuse;

base::Result<> try_login(const std::string& config_dir, const profile::Entry& saved,
                         const profile::SshTarget& login, const std::stop_token& stop) {
  if (!saved.pair) return ssh_profile_changed();
  const profile::Pair& gateway = *saved.pair;
  OpenSshClient client = TRY(locate_openssh_client());
  profile::Key key = TRY(read_profile_key_file(config_dir, saved.route, gateway));
  SshRoute route{saved, gateway};
  // Only the copy changes. Key, id and fingerprint stay those of the saved pairing, so a login
  // that leads to another gateway doesn't pass.
  route.entry.route.target = login;

  platform::Wake cancel = TRY(platform::Wake::create());
  std::stop_callback call_off(stop, [&] { cancel.set(); });
  auto way = open_ssh_way(client, route, cancel);
  if (!way) return refuse(std::move(way.error().text));
  // The admission is empty, with neither confirmation nor a key to save, because the client is
  // paired already.
  auto link = headless::open_gateway_link(
      std::move(way->road), gateway_access(gateway.id, gateway.fingerprint, std::move(key.token)),
      {}, &cancel);
  if (!link) return refuse(way->explain(std::move(link.error())).text);
  link->transport->close();
  return {};
}

}  // namespace corvel
