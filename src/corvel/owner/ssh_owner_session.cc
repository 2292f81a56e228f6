/*
 * Sends the two owner requests of a pairing over SSH, both through fetch_owner_state with the same
 * route, boot and stop token. A failed fetch returns early through TRY.
 */
#include "corvel/owner/ssh_owner_session.h"

#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

namespace owner = headless::owner;
using base::Result;

Result<std::string> SshOwnerSession::invite() const {
  auto reply = TRY(fetch_owner_state(run_, pairing_.profile.route, pairing_.boot,
                                     owner::Invite{pairing_.gateway.id}, stop_));
  return *std::move(reply.invitation);
}

Result<> SshOwnerSession::pair(std::string nonce) const {
  owner::PairClient answer{pairing_.gateway.id, std::move(nonce), pairing_.read};
  auto reply =
      TRY(fetch_owner_state(run_, pairing_.profile.route, pairing_.boot, std::move(answer), stop_));
  // The snapshot arrives with the reply, so the host is compared after the request was answered.
  if (!endpoint_matches_host(pairing_.gateway, reply.snapshot)) return ssh_profile_changed();
  return {};
}

}  // namespace corvel
