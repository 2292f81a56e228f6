/*
 * Keeps the names that users give to connections, as one JSON map in the configuration folder from
 * a connection's key to its name. A rename takes the server list's lock, reads the map, checks
 * that the entry and its connection are as the user saw them, and writes the whole map back.
 * Reading takes no lock; writing wants one as a parameter, so that two changes can't overwrite
 * each other.
 */
#include "corvel/servers/connection_names.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/control_chars.h"
#include "base/json/record.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/profile/profile_file.h"
#include "corvel/servers/ssh_profiles.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

/// Neither line breaks nor signs that make a text read as another one.
bool is_one_line_name(std::string_view name) {
  // An empty name passes, which `rename_connection` needs: there it means that the name is to go.
  while (!name.empty()) {
    base::DecodedChar next = base::decode_char(name);
    bool is_mark = next.code == 0x200E || next.code == 0x200F || next.code == 0x061C ||
                   next.code == 0x2028 || next.code == 0x2029;
    if (is_mark || base::is_control(next.code) || base::is_direction_control(next.code))
      return false;
    name.remove_prefix(next.length);
  }
  return true;
}

std::string path_in(const std::string& config_dir) {
  return platform::join_path(config_dir, "connection-names-v1.json");
}

Result<> write_connection_names(const ServerListLock& lock, const ConnectionNames& names) {
  Result<> written = platform::write_atomic(path_in(lock.config_dir()), json::to_text(names));
  if (written) return {};
  return base::fail(written.error().kind,
                    "Cannot save the Corvel profile: " + written.error().text);
}

/// Is there still a connection that the key names?
bool has_connection(const std::string& config_dir, std::string_view key) {
  auto profiles = read_management_profiles(config_dir);
  // Profiles that can't be read don't end the search; the key may still be that of a server in the
  // list.
  if (profiles && std::ranges::any_of(profiles->entries, [&](const profile::Entry& entry) {
        return ssh_name_key(entry.route.id) == key;
      })) {
    return true;
  }
  auto servers = read_server_list(config_dir);
  return servers && std::ranges::any_of(*servers, [&](const Server& server) {
           return wss_name_key(server.id) == key;
         });
}

}  // namespace

std::string wss_name_key(std::string_view server_id) {
  // The prefix keeps equal ids apart: "7" gives "wss:7" here and "ssh:7" below.
  return fmt::format("wss:{}", server_id);
}
std::string ssh_name_key(std::string_view route_id) {
  return fmt::format("ssh:{}", route_id);
}

Result<ConnectionNames> read_connection_names(const std::string& config_dir) {
  constexpr const char* unreadable = "Не удалось прочитать названия подключений";
  auto text = read_plain_file(path_in(config_dir));
  if (!text) return refuse(unreadable);
  if (!*text) return ConnectionNames();
  auto names = json::from_text<ConnectionNames>(**text);
  // One bad name makes the whole map unreadable, and a rename then stops before it could write
  // over the file.
  bool good = names && std::ranges::all_of(*names, [](const auto& entry) {
                return is_one_line_name(entry.second) && !base::is_blank(entry.second);
              });
  if (!good) return refuse(unreadable);
  return names;
}

Result<> rename_connection(const std::string& config_dir, const std::string& key,
                           const std::optional<std::string>& expected, std::string_view new_name) {
  if (!is_one_line_name(new_name))
    return refuse("Введите название в одну строку без управляющих символов.");
  auto lock = lock_server_list(config_dir);
  if (!lock) return refuse("Список занят или недоступен. Повторите попытку.");
  ConnectionNames names = TRY(read_connection_names(config_dir));
  auto stored = names.find(key);
  // No expected name means that there was none: an entry made since then refuses the rename, just
  // as a changed or removed one does.
  bool is_expected =
      expected ? stored != names.end() && stored->second == *expected : stored == names.end();
  if (!is_expected || !has_connection(config_dir, key))
    return refuse("Запись изменилась. Откройте список заново.");
  if (std::string_view name = base::trim(new_name); name.empty()) {
    names.erase(key);
  } else {
    names[key] = name;
  }
  if (!write_connection_names(*lock, names)) return refuse("Не удалось сохранить название.");
  return {};
}

Result<> forget_connection_name(const ServerListLock& lock, const std::string& key) {
  auto names = read_connection_names(lock.config_dir());
  // A map that can't be read counts as one without the name, so forgetting succeeds and leaves the
  // file as it is.
  if (!names || names->erase(key) == 0) return {};
  return write_connection_names(lock, *names);
}

Result<FolderChanges> watch_connection_names(const std::string& config_dir) {
  return watch_folder_and_notify("corvel-names", config_dir);
}

bool has_key_missing_from(const ConnectionNames& before, const ConnectionNames& now) {
  // Compares keys alone: from {a, b} to {a, c} is true as b is gone, while a new name for a or an
  // added key gives false.
  return std::ranges::any_of(before, [&](const auto& entry) { return !now.contains(entry.first); });
}

}  // namespace corvel
