// The paired gateway servers: `servers.json`, and for each server a key file that holds the secret
// it knows this client by.
//
// Reading needs no lock, because files are replaced whole. Every change holds the one lock that
// windows and processes share, and shows it:
//
//   ServerListLock lock = TRY(lock_server_list(config_dir));
//   std::vector<Server> servers = TRY(read_server_list(config_dir));
//   ...
//   TRY(write_server_list(lock, std::move(servers)));
#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "headless/records/servers.h"
#include "platform/os/clock.h"
#include "platform/os/disk.h"
#include "platform/os/socket.h"

namespace corvel {

using headless::KeyRecord;
using headless::Server;

// ---- The lock ----

/// Held as long as the object lives. It covers `servers.json` and its key files, the names of
/// connections, and the SSH profiles with theirs.
class ServerListLock {
 public:
  const std::string& config_dir() const { return config_dir_; }

 private:
  friend base::Result<ServerListLock> lock_server_list(const std::string&,
                                                       std::chrono::milliseconds,
                                                       const platform::Clock&);
  ServerListLock(std::string config_dir, platform::File file)
      : config_dir_(std::move(config_dir)), file_(std::move(file)) {}

  std::string config_dir_;
  platform::File file_;
};

/// How long the lock is waited for where the user can repeat the change,
inline constexpr std::chrono::milliseconds usual_patience{75};
/// and where a key that a gateway has issued would be lost.
inline constexpr std::chrono::milliseconds patience_for_keys{10'000};

base::Result<ServerListLock> lock_server_list(
    const std::string& config_dir, std::chrono::milliseconds patience = usual_patience,
    const platform::Clock& clock = platform::system_clock());

// ---- The list ----

/// Every server is checked, and each id comes once.
base::Result<std::vector<Server>> read_server_list(const std::string& config_dir);
base::Result<> write_server_list(const ServerListLock& lock, std::vector<Server> servers);

/// What gateways and invitations let a client in with: printable ASCII without blanks.
bool is_gateway_token(std::string_view token);

/// Is exactly this server in the list? The others there may be anything.
bool is_listed(const std::string& config_dir, const Server& server);

/// Is everything in the one form that an invitation gives it?
base::Result<> validate_server_entry(const Server& server);
/// The address of a server on this machine; an error for any other.
base::Result<platform::SocketAddress> parse_local_dial(std::string_view dial);

// ---- The key files ----

/// None when there is no file.
base::Result<std::optional<KeyRecord>> read_key_record(const std::string& config_dir,
                                                       std::string_view server_id);
const Server& server_of(const KeyRecord& record);
base::Result<> write_key_record(const ServerListLock& lock, const KeyRecord& record);
/// One that is missing is fine.
base::Result<> delete_key_file(const ServerListLock& lock, std::string_view server_id);

/// Writes the key file and adds its server to the list, or does neither.
base::Result<> save_paired_record(const ServerListLock& lock, std::vector<Server> servers,
                                  const KeyRecord& record);

/// What is kept of an invitation's token, to know the token again.
headless::TokenCheck token_check(std::string_view server_id, std::string_view token);

/// Seals the key of a server on this machine, so that only this user can use it, and only for
/// exactly this server.
base::Result<headless::LocalProtectedKey> protect_local_key(const Server& server,
                                                            std::string_view key);
base::Result<std::string> unprotect_local_key(const headless::LocalProtectedKey& record);

}  // namespace corvel
