/*
 * Makes the changes to saved SSH profiles under the lock of the server list, which each change
 * takes before it reads or writes the files. Callers pass the profile as they last saw it, and a
 * change is refused if another one is saved by then. A profile and the key of its pairing lie in
 * separate files, so the order of writes keeps a usable key for whichever profile is saved.
 */
#include "corvel/servers/profile_changes.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/result.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/remembered_terminal.h"
#include "platform/os/random.h"

namespace corvel {

using base::refuse;
using base::Result;
using profile::Address;
using profile::Entry;

namespace {

/// The same machine, whoever logs in there.
bool is_same_machine(const Address& a, const Address& b) {
  return a.target.port == b.target.port &&
         std::ranges::equal(a.target.host, b.target.host, {}, base::ascii_lower, base::ascii_lower);
}

bool is_same_service(const Address& a, const Address& b) {
  return a.target.login == b.target.login && a.instance == b.instance && a.port == b.port;
}

/// The saved profile of this service; none where it is new.
Result<std::optional<Entry>> find_saved(const profile::Catalogue& catalogue, const Address& route,
                                        const std::optional<std::string>& alias) {
  // The key is compared before the login, so a changed host key is refused even for a new account
  // on a known machine. Another login with the same key is passed over and may be added. An entry
  // for the same service ends the search: it is returned if its target matches, and its alias too
  // where one was asked for, else refused.
  for (const Entry& entry : catalogue.entries) {
    if (!is_same_machine(entry.route, route)) continue;
    if (entry.route.key != route.key)
      return refuse("Ключ SSH изменился. Проверьте ключ у владельца. Профиль не заменён.");
    if (!is_same_service(entry.route, route)) continue;
    if (entry.route.uid != route.uid)
      return refuse("UID владельца изменился. Проверьте учётную запись на сервере.");
    if (entry.route.target == route.target && (!alias || entry.alias == alias)) return entry;
    return refuse("Сервер уже добавлен. Чтобы выбрать другой профиль SSH, откройте «Профиль».");
  }
  return std::nullopt;
}

// Puts the old alias, identity and agent into a copy and compares the whole entry. A different
// login name, host, id or pairing therefore makes this false.
bool differs_only_in_login(const Entry& saved, const Entry& replacement) {
  Entry with_old_login = replacement;
  with_old_login.alias = saved.alias;
  with_old_login.route.target.identity = saved.route.target.identity;
  with_old_login.route.target.agent = saved.route.target.agent;
  return with_old_login == saved;
}

}  // namespace

// Compares the whole entry, so a changed alias alone is enough to fail.
Result<> check_saved_profile(const std::string& config_dir, const Entry& profile) {
  if (TRY(find_management_profile(config_dir, profile.route.id)) != profile)
    return ssh_profile_changed();
  return {};
}

Result<Entry> add_management_profile(const std::string& config_dir, Address route,
                                     std::optional<std::string> alias) {
  if (alias) TRY(validate_profile_alias(*alias));
  route.id = TRY(platform::random_hex(16));
  TRY(validate_owner_target(route));
  ServerListLock lock = TRY(lock_server_list(config_dir));
  profile::Catalogue catalogue = TRY(read_management_profiles(config_dir));
  // The saved entry keeps its own id; the one just drawn is dropped with the route.
  if (auto saved = TRY(find_saved(catalogue, route, alias))) return *std::move(saved);
  Entry added{.route = std::move(route), .alias = std::move(alias)};
  catalogue.entries.push_back(added);
  TRY(write_ssh_profiles_file(lock, catalogue));
  return added;
}

Result<> replace_profile_login(const std::string& config_dir, const Entry& saved,
                               const Entry& replacement, const std::function<bool()>& cancelled) {
  if (replacement.alias) TRY(validate_profile_alias(*replacement.alias));
  TRY(validate_owner_target(replacement.route));
  ServerListLock lock = TRY(lock_server_list(config_dir));
  if (!differs_only_in_login(saved, replacement) || cancelled()) return ssh_profile_changed();
  // Without a pairing, or with only the alias changed, the key file needs no change.
  if (!saved.pair || saved.route == replacement.route)
    return replace_management_entry(lock, saved, replacement);

  // The key is for both logins until the profile is written: a crash in between loses nothing.
  const profile::Key old_key = TRY(read_profile_key_file(config_dir, saved.route, *saved.pair));
  profile::Key key = old_key;
  key.route = replacement.route;
  // With the former target kept here, the key can still be read through the old route.
  key.previous = saved.route.target;
  TRY(write_pair_route_record(lock, key));
  // Asked again because the key has been written since the first check. A cancellation here goes
  // through the same restoring step as a failed write.
  Result<> replaced = cancelled() ? Result<>(refuse("Операция отменена"))
                                  : replace_management_entry(lock, saved, replacement);
  if (!replaced) TRY(write_pair_route_record(lock, old_key));
  return replaced;
}

Result<Entry> drop_pairing(const std::string& config_dir, const Entry& profile) {
  ServerListLock lock = TRY(lock_server_list(config_dir, patience_for_keys));
  Entry unpaired = profile;
  unpaired.pair.reset();
  // Goes first: if the profile has changed meanwhile, this fails and the connections, the
  // remembered terminal and the key are left alone. The key file goes last, when no saved profile
  // names it any more.
  TRY(replace_management_entry(lock, profile, unpaired));
  const headless::FarSsh source{profile.route.id};
  revoke_access(access_key(source));
  forget_terminals_of_source(config_dir, source);
  if (profile.pair) TRY(remove_pair_key_file(lock, profile.pair->id));
  return unpaired;
}

}  // namespace corvel
