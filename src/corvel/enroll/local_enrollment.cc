/*
 * Finds the stored key of a server on this machine, or gets one from its gateway with an
 * invitation. find_local_key comes first: it either finds a usable key or records the invitation
 * as pending. enroll_private_local then talks to the gateway without holding the lock on the
 * server list, and store_device_key takes the lock again and turns the pending record into a key.
 * The record on disk links the two steps and shows whether another client came between them.
 */
#include "corvel/enroll/local_enrollment.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "base/hex.h"
#include "corvel/connect/dial_gateway.h"
#include "corvel/servers/server_list_file.h"
#include "platform/os/network.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::LocalPendingKey;
using headless::LocalProtectedKey;

namespace {

/// Invitations, challenges and keys look alike.
bool is_secret(std::string_view text) {
  return base::is_lower_hex(text, 64);
}

const Server* find(const std::vector<Server>& servers, const std::string& id) {
  auto found = std::ranges::find(servers, id, &Server::id);
  return found == servers.end() ? nullptr : &*found;
}

Result<> store_device_key(const std::string& config_dir, const LocalPendingKey& pending,
                          const std::string& key) {
  const Server& server = pending.server;
  // The pending record has only a check of the invitation, so the key goes through the same
  // function to be compared with it. A gateway that hands the invitation back as the key is
  // refused.
  if (!is_secret(key) || token_check(server.id, key) == pending.check)
    return base::fail(ErrorKind::InvalidData, "Invalid Corvel server record.");
  LocalProtectedKey record = TRY(protect_local_key(server, key));
  ServerListLock lock = TRY(lock_server_list(config_dir, patience_for_keys));
  std::vector<Server> servers = TRY(read_server_list(config_dir));
  std::optional<KeyRecord> stored = TRY(read_key_record(config_dir, server.id));
  // The lock was free during the conversation. If another client has since begun a new pairing or
  // listed the server, this key is dropped.
  if (stored != KeyRecord(pending) || find(servers, server.id)) {
    return base::fail(ErrorKind::InvalidData,
                      "This Corvel pairing is no longer current. Select the server again.");
  }
  return save_paired_record(lock, std::move(servers), record);
}

}  // namespace

stage::Step<bool> find_local_key(const std::string& config_dir, const Request& request) {
  const auto unusable = stage::failed(stage::profile);
  const Server server = server_of(request);
  // Held until the return, so that no other client can write between reading the record and
  // replacing it.
  auto lock = lock_server_list(config_dir);
  if (!lock) return unusable;
  auto servers = read_server_list(config_dir);
  auto stored = read_key_record(config_dir, server.id);
  if (!servers || !stored) return unusable;

  if (const Server* listed = find(*servers, server.id)) {
    // A listed server needs a matching key record; an invitation in the request doesn't help it.
    // The order of the conditions matters, as `*stored` has to be tested before `**stored` is
    // read.
    bool is_usable = *listed == server && *stored &&
                     std::holds_alternative<LocalProtectedKey>(**stored) &&
                     server_of(**stored) == server;
    return is_usable ? stage::Step<bool>(true) : unusable;
  }
  if (!request.invitation || !is_secret(*request.invitation)) return unusable;
  LocalPendingKey pending{server, token_check(server.id, *request.invitation)};
  if (*stored) {
    // A pending record gives way only to another invitation for the very same server. An equal
    // check means that this invitation was already tried, and a stored key without a listed server
    // is left alone.
    const auto* before = std::get_if<LocalPendingKey>(&**stored);
    bool is_new = before && before->server == server && before->check != pending.check;
    if (!is_new) return unusable;
  }
  // Written before anything is dialed, so the invitation is used up even if the connection then
  // fails.
  if (!write_key_record(*lock, pending)) return unusable;
  return false;
}

stage::Step<> enroll_private_local(
    const std::string& config_dir, const Request& request,
    const std::function<Result<>(const std::string& challenge)>& tell_owner) {
  // Needs a request for which find_local_key has answered false, which proves that there is an
  // invitation. The address has to be checked beforehand too, as it is used below without a test.
  const std::string& invitation = request.invitation.value();
  const LocalPendingKey pending{server_of(request), token_check(request.id, invitation)};
  // One deadline of ten seconds, set before connecting and then handed on with the socket.
  base::Instant deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  auto address = platform::SocketAddress::parse(request.dial);
  auto socket = platform::network().connect(address.value(), deadline);
  if (!socket) return stage::failed(stage::dial);

  bool is_enrolled = false;
  headless::GatewayAdmission admission{
      .confirm_owner = [&](const std::string& challenge) -> Result<> {
        // A challenge equal to the invitation is refused here, before it can reach `tell_owner`.
        if (!is_secret(challenge) || challenge == invitation)
          return base::fail(ErrorKind::InvalidData, "invalid owner challenge");
        return tell_owner(challenge);
      },
      .save_key = [&](const std::string& key) -> Result<> {
        // TRY leaves on an error, so the flag is set only once the key is on disk.
        TRY(store_device_key(config_dir, pending, key));
        is_enrolled = true;
        return {};
      }};
  auto link = open_gateway_link(headless::ConnectedRoad{*std::move(socket), deadline},
                                gateway_access(request.id, request.fingerprint, invitation),
                                admission, nullptr);
  // The connection was only for the enrollment.
  if (link) link->transport->close();
  // What counts is the key, however the conversation went on.
  return is_enrolled ? stage::Step<>() : stage::failed(stage::enrollment);
}

}  // namespace corvel
