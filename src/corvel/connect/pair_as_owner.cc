/*
 * Issues an invitation over SSH and redeems it at the gateway, with one owner session that both
 * creates the token and later answers the gateway's nonce.
 */
#include "corvel/connect/pair_as_owner.h"

#include "corvel/connect/ssh_pairing.h"

namespace corvel {

base::Result<> pair_as_owner(const std::string& config_dir, const NewPairing& pairing,
                             const std::stop_token& stop) {
  SshOwnerSession owner(TRY(run_over_ssh()), pairing, stop);
  std::string token = TRY(owner.invite());
  // `confirm` refers to `owner` on this stack, which works because the call returns only when the
  // pairing is over.
  return open_headless_ssh_session(
      {.owner = {SshRoute{pairing.profile, pairing.gateway}, config_dir},
       .token = std::move(token),
       .confirm = [&](std::string nonce) { return owner.pair(std::move(nonce)); }},
      stop);
}

}  // namespace corvel
