/*
 * Keeps SSH profiles in one JSON catalogue and the token for a paired gateway in a key file of its
 * own. Lookups and edits start from read_management_profiles, which refuses the whole catalogue
 * when one entry is bad. An edit holds the server list lock, reads the catalogue again, looks for
 * an entry equal to the one the caller saw and writes the whole file back. The pair's id links an
 * entry to its key file, so pairing writes the key before the catalogue, while forgetting writes
 * the catalogue before it removes the key.
 */
#include "corvel/servers/ssh_profiles.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/control_chars.h"
#include "base/hex.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/profile/profile_file.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/connection_names.h"
#include "corvel/servers/remembered_terminal.h"
#include "corvel/settings/paused_file.h"
#include "corvel/ssh/pinned_host_key.h"
#include "corvel/ssh/target.h"
#include "headless/mux/local_mux.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using headless::HostKey;
using profile::Address;
using profile::Catalogue;
using profile::Entry;
using profile::Key;
using profile::Pair;

namespace {

// The id goes into the file name as it is. Pairs from the catalogue, and those given to
// store_pairing, pass validate_route_endpoint first, so an id such as "../../x" doesn't get here
// from them.
std::string profile_key_path(const std::string& config_dir, std::string_view pair_id) {
  return platform::join_path(config_dir, fmt::format("headless-ssh-v1-{}.key", pair_id));
}

Result<> write_profile_record(const std::string& path, const auto& record) {
  // Serialized in full before the disk is touched: a record that can't be written as text leaves
  // the old file as it was.
  Result<std::string> text = profile::serialize(record);
  if (!text) return ssh_profile_changed();
  if (!platform::write_atomic(path, *text))
    return refuse("Не удалось сохранить профиль управления");
  return {};
}

// "HOST" and "host" at port 22 are one address. The login plays no part, as a host key belongs to
// the server and not to an account on it.
bool has_same_host(const profile::SshTarget& a, const profile::SshTarget& b) {
  return a.port == b.port &&
         std::ranges::equal(a.host, b.host, {}, base::ascii_lower, base::ascii_lower);
}

/// Was the key issued for this route, or for what it was before the last change of its login?
bool is_for_route(const Key& key, const Address& route) {
  if (key.route == route) return true;
  // Only `identity` and `agent` may differ. A key for /home/me/id still fits a route that now has
  // /home/me/new if its `previous` equals the route's whole present target. Another host, instance
  // or port makes the comparison fail.
  Address with_new_login = key.route;
  with_new_login.target.identity = route.target.identity;
  with_new_login.target.agent = route.target.agent;
  return with_new_login == route && key.previous == route.target;
}

}  // namespace

std::string management_profiles_path(const std::string& config_dir) {
  return platform::join_path(config_dir, "headless-ssh-v1.json");
}

std::unexpected<base::Error> ssh_profile_changed() {
  return refuse("Профиль SSH изменён или недоступен. Откройте список заново.");
}

// ---- Checks ----

Result<> validate_owner_target(const Address& route) {
  // The first failure is the one reported: a bad target or host key keeps its own text, and the
  // conditions below share the general one.
  TRY(validate_ssh_target(route.target));
  TRY(check_pinned_host_key(route.key));
  // The name is compared exactly, so "Root" passes here. The uid is checked besides, as an account
  // with another name can have uid 0 too.
  bool good = route.target.login != "root" && route.uid != 0 && base::is_hex(route.id, 32) &&
              headless::validate_instance_name(route.instance) && route.port != 0;
  if (!good) return ssh_profile_changed();
  return {};
}

Result<> validate_profile_alias(std::string_view alias) {
  constexpr base::ByteSet patterns("!\"'*?\\");
  // Without an '@', `find` gives npos and `login` is the whole alias, in which a colon is allowed.
  // "me@host:22" has the login "me" and passes; "a:b@host" has "a:b" and is refused.
  std::string_view login = alias.substr(0, alias.find('@'));
  bool good = !alias.empty() && !patterns.is_in(alias) &&
              (login.size() == alias.size() || !login.contains(':'));
  // Goes by decoded characters, not bytes: U+202E takes three bytes in UTF-8, and no single one of
  // them tells what it is.
  for (std::string_view rest = alias; good && !rest.empty();) {
    base::DecodedChar next = base::decode_char(rest);
    good = !base::is_white_space(next.code) && !base::is_control(next.code) &&
           !base::is_direction_control(next.code);
    rest.remove_prefix(next.length);
  }
  if (!good) return refuse("Недопустимое имя профиля SSH");
  return {};
}

Result<> validate_route_endpoint(const Pair& pair, uint16_t port) {
  bool good = base::is_hex(pair.id, 32) && base::is_hex(pair.fingerprint, 64) &&
              pair.endpoint.is_loopback() && pair.endpoint.port == port;
  if (!good) return refuse("Недопустимый ответ службы Headless");
  return {};
}

Result<> check_profile_endpoint(const std::string& config_dir, const Entry& held,
                                const profile::SshTarget& target, std::string_view instance,
                                uint16_t port) {
  Entry saved = TRY(find_management_profile(config_dir, held.route.id));
  // The entry is compared whole, so a new alias or pair is a change too, even when the address is
  // the same.
  if (saved != held) return ssh_profile_changed();
  const Address& route = saved.route;
  // The host must match to the letter here, unlike in has_same_host. `identity` and `agent` are
  // left out, so the caller may come with another key file; that's why the target itself is still
  // checked at the end.
  bool leads_there = route.target.host == target.host && route.target.login == target.login &&
                     route.target.port == target.port && route.instance == instance &&
                     route.port == port;
  if (!leads_there) {
    return refuse(
        "Профиль указывает на другой адрес, порт или пользователя. Добавьте его как отдельный "
        "сервер.");
  }
  return validate_ssh_target(target);
}

Result<> find_profile_for_target(const std::string& config_dir, const profile::SshTarget& target,
                                 const HostKey& key) {
  // An address that no entry has passes. Where several entries share it, one with a different key
  // is enough for a refusal.
  Catalogue catalogue = TRY(read_management_profiles(config_dir));
  for (const Entry& entry : catalogue.entries) {
    if (has_same_host(entry.route.target, target) && entry.route.key != key)
      return refuse("Ключ SSH изменился. Вход отменён, профиль не заменён.");
  }
  return {};
}

// ---- Reading ----

Result<Catalogue> read_management_profiles(const std::string& config_dir) {
  auto text = read_plain_file(management_profiles_path(config_dir));
  // There are two levels: an error when the file can't be read, and an empty optional when there
  // is none. An empty file is neither and fails below as JSON.
  if (!text) return ssh_profile_changed();
  if (!*text) return Catalogue();
  auto catalogue = json::from_text<Catalogue>(**text);
  if (!catalogue || catalogue->version != 1) return ssh_profile_changed();
  // The views point into the entries, which must not be moved or changed while the loop runs. With
  // one set for both kinds, a pair can't have the id of another entry's route either.
  std::set<std::string_view> ids;  // of routes and pairs: both name servers elsewhere
  for (const Entry& entry : catalogue->entries) {
    TRY(validate_owner_target(entry.route));
    if (entry.alias) TRY(validate_profile_alias(*entry.alias));
    if (!ids.insert(entry.route.id).second) return ssh_profile_changed();
    if (!entry.pair) continue;
    TRY(validate_route_endpoint(*entry.pair, entry.route.port));
    if (!ids.insert(entry.pair->id).second) return ssh_profile_changed();
  }
  return *std::move(catalogue);
}

Result<Entry> find_management_profile(const std::string& config_dir, std::string_view route_id) {
  // A bad entry elsewhere in the file fails this lookup as well.
  Catalogue catalogue = TRY(read_management_profiles(config_dir));
  auto found = std::ranges::find(
      catalogue.entries, route_id,
      [](const Entry& entry) -> const auto& { return entry.route.id; });
  if (found == catalogue.entries.end()) return ssh_profile_changed();
  return std::move(*found);
}

Result<Key> read_profile_key_file(const std::string& config_dir, const Address& route,
                                  const Pair& pair) {
  auto text = read_plain_file(profile_key_path(config_dir, pair.id));
  if (!text || !*text) return ssh_profile_changed();
  auto key = json::from_text<Key>(**text);
  // The file name vouches only for the pair's id, so the whole pair is compared: a key for another
  // endpoint or fingerprint is refused.
  if (!key || key->pair != pair || !is_gateway_token(key->token) || !is_for_route(*key, route))
    return ssh_profile_changed();
  return *std::move(key);
}

// ---- Writing ----

Result<> write_ssh_profiles_file(const ServerListLock& lock, const Catalogue& catalogue) {
  // Nothing is checked on the way out. A catalogue that breaks the rules is written, and the next
  // read refuses it whole.
  return write_profile_record(management_profiles_path(lock.config_dir()), catalogue);
}

Result<> replace_management_entry(const ServerListLock& lock, const Entry& expected,
                                  Entry replacement) {
  // Read again under the lock, so that changes others made to other entries are kept. Equality
  // with `expected` shows that this entry is still as the caller saw it.
  Catalogue catalogue = TRY(read_management_profiles(lock.config_dir()));
  auto found = std::ranges::find(catalogue.entries, expected);
  if (found == catalogue.entries.end()) return ssh_profile_changed();
  *found = std::move(replacement);
  return write_ssh_profiles_file(lock, catalogue);
}

Result<> save_management_profile_locked(const std::string& config_dir, const Entry& expected,
                                        Entry replacement) {
  ServerListLock lock = TRY(lock_server_list(config_dir));
  return replace_management_entry(lock, expected, std::move(replacement));
}

Result<> write_pair_route_record(const ServerListLock& lock, const Key& key) {
  return write_profile_record(profile_key_path(lock.config_dir(), key.pair.id), key);
}

Result<> remove_pair_key_file(const ServerListLock& lock, std::string_view pair_id) {
  // A missing file counts as removed, so a second try after a half-finished removal succeeds.
  Result<> removed = platform::disk().remove(profile_key_path(lock.config_dir(), pair_id));
  if (removed || removed.error().kind == ErrorKind::NotFound) return {};
  return refuse("Сервер забыт, но не удалось удалить локальный ключ");
}

Result<> store_pairing(const std::string& config_dir, const Entry& entry, const Pair& gateway,
                       std::string_view token, const std::function<bool()>& cancelled) {
  ServerListLock lock = TRY(lock_server_list(config_dir, patience_for_keys));
  // Has to come before the next line, which builds a path from the gateway's id.
  TRY(validate_route_endpoint(gateway, entry.route.port));
  // An id that already has a key file is refused. So the clean-up below removes only a file that
  // this call has written, not a key in use.
  bool is_new = !platform::disk().info(profile_key_path(config_dir, gateway.id));
  if (!is_gateway_token(token) || !is_new || cancelled()) return ssh_profile_changed();

  // The key goes first: readers take no lock, and an entry that names the gateway must find its
  // key in place. Until the entry is replaced, the earlier pair and its key still work.
  TRY(write_pair_route_record(
      lock, {.route = entry.route, .pair = gateway, .token = std::string(token)}));
  Entry paired = entry;
  paired.pair = gateway;
  // Asked again after the write; from here on a cancellation has no effect. If the entry has
  // changed meanwhile, the new key file is taken back too.
  if (cancelled() || !replace_management_entry(lock, entry, std::move(paired))) {
    TRY(remove_pair_key_file(lock, gateway.id));
    return ssh_profile_changed();
  }
  // Last, when no saved entry needs the earlier key. An error here comes after the new pairing has
  // been saved.
  return entry.pair ? remove_pair_key_file(lock, entry.pair->id) : Result<>();
}

Result<> forget_management_profile(const std::string& config_dir, const Entry& entry) {
  ServerListLock lock = TRY(lock_server_list(config_dir));
  Catalogue catalogue = TRY(read_management_profiles(config_dir));
  auto found = std::ranges::find(catalogue.entries, entry);
  if (found == catalogue.entries.end()) return ssh_profile_changed();
  catalogue.entries.erase(found);
  // If this fails, the name, the key and open connections are left alone.
  TRY(write_ssh_profiles_file(lock, catalogue));

  const headless::FarSsh source{entry.route.id};
  // Follows the write, so that whoever dials again finds no profile.
  revoke_access(access_key(source));
  // Its error is held back until the key file is gone too. If that removal fails as well, the
  // key's error is the one returned.
  Result<> name_forgotten = forget_connection_name(lock, ssh_name_key(entry.route.id));
  (void)forget_ssh_route_paused(config_dir, entry.route.id);
  forget_terminals_of_source(config_dir, source);
  if (entry.pair) TRY(remove_pair_key_file(lock, entry.pair->id));
  return name_forgotten;
}

}  // namespace corvel
