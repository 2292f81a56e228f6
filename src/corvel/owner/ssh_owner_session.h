// The owner's part when this client is paired with a server's gateway: an invitation, and the
// answer to the number by which the gateway knows the client that came with it.
//
//   SshOwnerSession owner(run, pairing, stop);
//   std::string token = TRY(owner.invite());
//   ... greet the gateway with it, which gives a nonce ...
//   TRY(owner.pair(nonce));
//
// corvel/connect/pair_as_owner.h does all of it.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/owner/new_pairing.h"
#include "corvel/provision/run_on_server.h"

namespace corvel {

class SshOwnerSession {
 public:
  SshOwnerSession(RunOnServer run, NewPairing pairing, std::stop_token stop)
      : run_(std::move(run)), pairing_(std::move(pairing)), stop_(std::move(stop)) {}

  // Each waits for the server. Errors are texts for the user.

  /// Gives the invitation's token.
  base::Result<std::string> invite() const;
  /// Has the gateway let in who showed it this nonce.
  base::Result<> pair(std::string nonce) const;

 private:
  RunOnServer run_;
  NewPairing pairing_;
  std::stop_token stop_;
};

}  // namespace corvel
