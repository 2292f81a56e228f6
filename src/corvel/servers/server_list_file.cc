/*
 * Keeps the paired servers and their keys as JSON records in the profile folder. Reads go through
 * `read_record`, which tells a missing file from a broken one, and writes go through
 * `write_record`, which replaces a file in one step. A writer first takes the lock with
 * `lock_server_list`, reads the list under it, and passes the lock to the writing call, which
 * takes the folder from it. A key file is named after its server's id, and a sealed key opens only
 * together with the same server record.
 */
#include "corvel/servers/server_list_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/base64.h"
#include "base/decimal.h"
#include "base/hex.h"
#include "base/sha256.h"
#include "corvel/profile/profile_file.h"
#include "headless/records/invitation.h"
#include "platform/os/atomic_write.h"
#include "platform/os/file_lock.h"
#include "platform/os/network.h"
#include "platform/os/path.h"
#include "platform/os/secrets.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::LocalProtectedKey;
using headless::ServerList;
using platform::disk;
using platform::SocketAddress;

namespace {

std::unexpected<base::Error> invalid_server_record() {
  return base::fail(ErrorKind::InvalidData, "Invalid Corvel server record.");
}

std::string list_path(const std::string& config_dir) {
  return platform::join_path(config_dir, "servers.json");
}
std::string key_path(const std::string& config_dir, std::string_view server_id) {
  return platform::join_path(config_dir, fmt::format("far-v1-{}.key", server_id));
}

/// Is there a file, and neither a folder nor a link in its place?
Result<bool> check_profile_file(const std::string& path) {
  Result<platform::FileInfo> info = disk().info(path);
  // A missing file is an answer and not an error: it lets `read_record` return none, and a first
  // start find an empty list.
  if (!info && info.error().kind == ErrorKind::NotFound) return false;
  if (!info) return base::explain("Cannot inspect the Corvel profile", info.error());
  if (info->kind != platform::FileKind::File)
    return base::fail(ErrorKind::InvalidData, "Expected a regular Corvel profile file.");
  return true;
}

template <class Record>
Result<std::optional<Record>> read_record(const std::string& path) {
  if (!TRY(check_profile_file(path))) return std::nullopt;
  Result<platform::File> file = disk().open(path, platform::Open::Read);
  // A failed open is carried into `text`, so that it and a failed read are reported with the same
  // words.
  Result<std::string> text = file ? read_small(*file) : std::unexpected(std::move(file).error());
  if (!text) return base::explain("Cannot read the Corvel profile", text.error());
  // Text that doesn't parse as the record gives one general error, without the parser's details.
  // An empty file ends here too, unlike a missing one.
  Result<Record> record = json::from_text<Record>(*text);
  if (!record) return invalid_server_record();
  return *std::move(record);
}

Result<> write_record(const std::string& path, const auto& record) {
  Result<> written = platform::write_atomic(path, json::to_text(record));
  if (!written) return base::explain("Cannot save the Corvel profile", written.error());
  return {};
}

/// Binds a sealed key to its server: changed in any part, it can't be opened.
std::string entropy_of(const Server& server) {
  // The whole server goes in as JSON, so sealing and opening must produce the same text. If the
  // JSON form of `Server` or this prefix changes, keys that are already stored no longer open.
  return fmt::format(R"(["corvel-key-v1",{}])", json::to_text(server));
}

}  // namespace

Result<ServerListLock> lock_server_list(const std::string& config_dir,
                                        std::chrono::milliseconds patience,
                                        const platform::Clock& clock) {
  // The folder has to exist before the lock file can be opened in it, as on the first start.
  if (Result<> made = platform::create_folders(config_dir); !made)
    return base::explain("Cannot create the Corvel profile", made.error());
  std::string path = platform::join_path(config_dir, "servers.lock");
  // Only an error matters here. The answer "no file" is dropped, because opening for reading and
  // writing creates the lock file.
  TRY(check_profile_file(path));
  Result<platform::File> file = disk().open(path, platform::Open::ReadWrite);
  if (!file) return base::explain("Cannot open the Corvel profile lock", file.error());
  Result<> locked = platform::lock_within(*file, patience, std::chrono::milliseconds(2), clock);
  // A busy lock gets its own kind and text, because the user can simply repeat the change; other
  // failures keep their cause.
  if (!locked && locked.error().kind == ErrorKind::WouldBlock)
    return base::fail(ErrorKind::WouldBlock, "Corvel server list is busy. Try again.");
  if (!locked) return base::explain("Cannot lock the Corvel profile", locked.error());
  // The open file moves into the returned object, and the lock ends when that object is destroyed.
  return ServerListLock(config_dir, *std::move(file));
}

// ---- The list ----

Result<std::vector<Server>> read_server_list(const std::string& config_dir) {
  auto list = TRY(read_record<ServerList>(list_path(config_dir)));
  if (!list) return std::vector<Server>();
  if (list->version != 1)
    return base::fail(ErrorKind::InvalidData, "Unsupported Corvel server list version.");
  // The set holds views into the servers' own ids, so the list must not be changed while the loop
  // runs.
  std::set<std::string_view> ids;
  for (const Server& server : list->servers) {
    TRY(validate_server_entry(server));
    // A repeated id makes the whole list invalid; no entry is dropped silently.
    if (!ids.insert(server.id).second) return invalid_server_record();
  }
  return std::move(list->servers);
}

// Replaces the whole file, so `servers` must hold the unchanged servers too. Read them under the
// same lock, or a change made in between is lost.
Result<> write_server_list(const ServerListLock& lock, std::vector<Server> servers) {
  return write_record(list_path(lock.config_dir()), ServerList{.servers = std::move(servers)});
}

bool is_gateway_token(std::string_view token) {
  // The range '!' to '~' leaves out the blank, control characters and DEL. Bytes above 127 fail
  // whether `char` is signed or not: they are either negative or greater than '~'.
  return !token.empty() && std::ranges::all_of(token, [](char c) { return c >= '!' && c <= '~'; });
}

// Unlike `read_server_list`, this doesn't validate the entries, so a bad neighbour doesn't hide a
// good server. All fields must match: the same id with another port isn't listed. A missing or
// unreadable file, or another version, counts as no.
bool is_listed(const std::string& config_dir, const Server& server) {
  auto list = read_record<ServerList>(list_path(config_dir));
  return list && *list && (*list)->version == 1 && std::ranges::count((*list)->servers, server) > 0;
}

Result<> validate_server_entry(const Server& server) {
  // The last colon separates the port, since an IPv6 host has colons of its own: "[::1]:65535"
  // gives "[::1]" and "65535".
  size_t colon = server.dial.rfind(':');
  if (colon == server.dial.npos) return invalid_server_record();
  auto host = headless::normalize_pairing_host(server.dial.substr(0, colon));
  auto port = base::decimal<uint16_t>(server.dial.substr(colon + 1));
  // The address is put together again from its parsed parts and must equal the input, which
  // refuses other spellings of the same address, such as "HOST:1". Port 0 and 65536 fail before
  // that. The order matters: `host` and `port` are known to hold values before they are
  // dereferenced.
  bool good = base::is_lower_hex(server.id, 32) && base::is_lower_hex(server.fingerprint, 64) &&
              host && port.value_or(0) > 0 && fmt::format("{}:{}", *host, *port) == server.dial;
  if (!good) return invalid_server_record();
  return {};
}

Result<SocketAddress> parse_local_dial(std::string_view dial) {
  auto address = SocketAddress::parse(dial);
  if (!address || address->text() != dial) return invalid_server_record();
  if (address->is_loopback()) return *address;
  // The question is about the address alone, so a copy loses its port and the returned address
  // keeps it.
  SocketAddress any_port = *address;
  any_port.port = 0;
  bool is_own = !address->is_unspecified() && !address->is_multicast() &&
                platform::network().test_own_address(any_port);
  if (!is_own) return invalid_server_record();
  return *address;
}

// ---- The key files ----

Result<std::optional<KeyRecord>> read_key_record(const std::string& config_dir,
                                                 std::string_view server_id) {
  return read_record<KeyRecord>(key_path(config_dir, server_id));
}

const Server& server_of(const KeyRecord& record) {
  // The reference points into `record` and is valid only as long as that is. Every state of a key
  // record needs a `server` member for this to compile.
  return std::visit([](const auto& state) -> const Server& { return state.server; }, record);
}

Result<> write_key_record(const ServerListLock& lock, const KeyRecord& record) {
  return write_record(key_path(lock.config_dir(), server_of(record).id), record);
}

Result<> delete_key_file(const ServerListLock& lock, std::string_view server_id) {
  Result<> removed = disk().remove(key_path(lock.config_dir(), server_id));
  if (removed || removed.error().kind == ErrorKind::NotFound) return {};
  return base::explain("Cannot delete the local Corvel key", removed.error());
}

Result<> save_paired_record(const ServerListLock& lock, std::vector<Server> servers,
                            const KeyRecord& record) {
  // The key goes first, so a listed server already has its key file. `servers` must not contain
  // this id yet: a second entry would make `read_server_list` refuse the whole list.
  TRY(write_key_record(lock, record));
  servers.push_back(server_of(record));
  Result<> written = write_server_list(lock, std::move(servers));
  // Without its list entry the key is removed again. If that fails as well, the caller gets the
  // error of the removal.
  if (!written) TRY(delete_key_file(lock, server_of(record).id));
  return written;
}

headless::TokenCheck token_check(std::string_view server_id, std::string_view token) {
  // The id is hashed in front of the token, so the same token leaves a different check for another
  // server.
  return base::sha256(std::string(server_id).append(token));
}

Result<LocalProtectedKey> protect_local_key(const Server& server, std::string_view key) {
  auto sealed = platform::protect(key, entropy_of(server));
  if (!sealed) return invalid_server_record();
  // The sealed bytes are binary and need base64 to stand in JSON. The server is stored beside them
  // because opening needs it to rebuild the entropy.
  return LocalProtectedKey{server, base::encode_base64(*sealed)};
}

Result<std::string> unprotect_local_key(const LocalProtectedKey& record) {
  auto sealed = base::decode_base64(record.protected_key);
  if (!sealed) return invalid_server_record();
  auto key = platform::unprotect(*sealed, entropy_of(record.server));
  // A key that opens must still be 64 lowercase hex digits. Every failure gives the same error,
  // whichever step it came from.
  if (!key || !base::is_lower_hex(*key, 64)) return invalid_server_record();
  return key;
}

}  // namespace corvel
