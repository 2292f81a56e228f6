/*
 * Takes a gateway server through pairing, use and removal. begin_pairing saves a pending key
 * record, and confirm_issued_key replaces it with the issued key and adds the server to the list.
 * From then on read_paired_server can return it. Whatever changes these files holds the server
 * list lock from its first read to its last write, while reading goes without.
 */
#include "corvel/servers/pairing.h"

#include <algorithm>
#include <utility>

#include "base/hex.h"
#include "base/result.h"
#include "corvel/servers/connection_names.h"
#include "corvel/servers/guard_watcher.h"
#include "corvel/servers/remembered_terminal.h"
#include "corvel/settings/paused_file.h"
#include "platform/os/random.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::IssuedKey;
using headless::LocalProtectedKey;
using headless::PendingKey;

namespace {

std::unexpected<base::Error> not_current() {
  return refuse("This Corvel pairing is no longer current. Select the server again.");
}

Result<> check_secret(std::string_view secret) {
  if (!is_gateway_token(secret)) return refuse("Missing or invalid Corvel credential.");
  return {};
}

// The pointer leads into `servers` and is valid only while that vector lives unchanged.
const Server* find(const std::vector<Server>& servers, std::string_view id) {
  auto found = std::ranges::find(servers, id, &Server::id);
  return found == servers.end() ? nullptr : &*found;
}

}  // namespace

Result<PairedServer> read_paired_server(const std::string& config_dir, std::string_view server_id) {
  std::vector<Server> servers = TRY(read_server_list(config_dir));
  const Server* server = find(servers, server_id);
  if (!server) return not_current();
  std::optional<KeyRecord> record = TRY(read_key_record(config_dir, server_id));
  // The list and the key record are separate files, read without a lock. A key counts only if its
  // record names the same server in full, not just the same id.
  if (record && server_of(*record) == *server) {
    if (auto* issued = std::get_if<IssuedKey>(&*record)) {
      TRY(check_secret(issued->token));
      return PairedServer{*server, std::move(issued->token)};
    }
    if (const auto* local = std::get_if<LocalProtectedKey>(&*record)) {
      // A protected local key is used only with an address that parse_local_dial accepts.
      TRY(parse_local_dial(server->dial));
      return PairedServer{*server, TRY(unprotect_local_key(*local)), true};
    }
  }
  return refuse("Missing or mismatched Corvel server key. Pair again.");
}

Result<PairedServer> begin_pairing(const std::string& config_dir,
                                   const headless::PairingInvitation& invitation) {
  // The invitation is checked before the lock is taken, so a bad one leaves nothing on the disk.
  TRY(check_secret(invitation.token));
  // 16 random bytes make 32 hex digits, the form that forget_server_record demands.
  Server server{TRY(platform::random_hex(16)), invitation.dial, invitation.fingerprint};
  TRY(validate_server_entry(server));
  ServerListLock lock = TRY(lock_server_list(config_dir));
  // Ids don't repeat, unless the system's randomness is broken.
  std::vector<Server> servers = TRY(read_server_list(config_dir));
  // A key record without a row counts as taken, too: it may belong to a pairing that isn't
  // confirmed yet.
  if (find(servers, server.id) || TRY(read_key_record(config_dir, server.id))) return not_current();
  // The record gets a check value made from the id and the token, not the token itself.
  TRY(write_key_record(lock, PendingKey{server, token_check(server.id, invitation.token)}));
  return PairedServer{std::move(server), invitation.token};
}

Result<> confirm_issued_key(const std::string& config_dir, const Server& server,
                            std::string_view key) {
  TRY(validate_server_entry(server));
  TRY(check_secret(key));
  // The gateway has already issued the key by now, hence more patience than usual.
  ServerListLock lock = TRY(lock_server_list(config_dir, patience_for_keys));
  std::vector<Server> servers = TRY(read_server_list(config_dir));
  std::optional<KeyRecord> record = TRY(read_key_record(config_dir, server.id));
  const auto* pending = record ? std::get_if<PendingKey>(&*record) : nullptr;
  // The record must still be pending and for exactly this server. A second confirmation finds an
  // issued key instead and is refused.
  if (!pending || pending->server != server || find(servers, server.id)) return not_current();
  // The same id and secret give the same check value, so a gateway that hands back the
  // invitation's token is noticed although the token wasn't saved.
  if (token_check(server.id, key) == pending->check)
    return refuse("The gateway did not issue a new Corvel key.");
  return save_paired_record(lock, std::move(servers), IssuedKey{server, std::string(key)});
}

Result<FolderWatcher> watch_server_list(const std::string& config_dir, const Server& server,
                                        std::shared_ptr<AccessGuard> guard) {
  // Captured by value, as the check runs on the watcher's thread after this call has returned. It
  // compares the whole server, so a changed fingerprint ends access as well.
  auto watcher = watch_profile_guard("corvel-pair-watch", config_dir, std::move(guard),
                                     [=] { return is_listed(config_dir, server); });
  if (!watcher) return refuse("Не удалось отслеживать список серверов");
  return watcher;
}

// Each step is tried even if an earlier one failed. If both the key and the name fail, the key's
// error is the one returned.
static Result<> forget_files(const ServerListLock& lock, std::string_view server_id) {
  const std::string& config_dir = lock.config_dir();
  Result<> key_deleted = delete_key_file(lock, server_id);
  Result<> name_forgotten = forget_connection_name(lock, wss_name_key(server_id));
  (void)forget_server_paused(config_dir, server_id);
  forget_terminals_of_source(config_dir, headless::FarWss{std::string(server_id)});
  return key_deleted ? name_forgotten : key_deleted;
}

Result<> forget_server_record(const std::string& config_dir, std::string_view server_id) {
  // It becomes a part of file names.
  if (!base::is_lower_hex(server_id, 32)) return refuse("Invalid Corvel server record.");
  // Set inside the block and used after it, because the lock is released before connections are
  // ended.
  bool was_listed = false;
  Result<> forgotten;
  {
    ServerListLock lock = TRY(lock_server_list(config_dir));
    std::vector<Server> servers = TRY(read_server_list(config_dir));
    // An unlisted id is no error: a pending pairing has files but no row.
    was_listed = std::erase_if(servers, [&](const Server& s) { return s.id == server_id; }) > 0;
    if (was_listed) TRY(write_server_list(lock, std::move(servers)));
    // What is left of one that was forgotten in part goes, too.
    forgotten = forget_files(lock, server_id);
  }
  // By now the row is gone from the saved list, so a fresh read_paired_server can't bring the
  // server back.
  if (was_listed) revoke_access(server_id);
  return forgotten;
}

}  // namespace corvel
