/*
 * Builds the rows from up to four files and keeps the choice across rebuilds. A refresh reads
 * everything first, then settles the notice, and only then replaces the rows: gateways, SSH
 * routes, this machine, WSL. Names and the pool are kept beside the rows and looked up by a row's
 * source, so they can change without a rebuild.
 */
#include "corvel/server_list/server_lists.h"

#include <algorithm>
#include <utility>

#include "corvel/servers/owner_profiles.h"
#include "corvel/servers/server_list_file.h"

namespace corvel {

std::string name_key(const SourceKind& source) {
  if (auto* gateway = std::get_if<headless::FarWss>(&source))
    return wss_name_key(gateway->server_id);
  if (auto* ssh = std::get_if<headless::FarSsh>(&source)) return ssh_name_key(ssh->route_id);
  return {};
}

void ServerLists::refresh(const std::optional<std::string>& config_dir,
                          const std::vector<std::string>& wsl_distros) {
  // No configuration folder is as good as one that can't be read.
  auto read = [&](auto file) -> decltype(file(*config_dir)) {
    if (config_dir) return file(*config_dir);
    return base::fail(base::ErrorKind::NotFound, "");
  };
  auto servers = read([](const std::string& dir) { return read_server_list(dir); });
  auto profiles = read([](const std::string& dir) { return load_owner_profiles(dir); });
  auto names = read([](const std::string& dir) { return read_connection_names(dir); });
  auto pool = read([](const std::string& dir) { return read_pool_file(dir); });

  // A gateway list that was read counts even when it is empty; SSH profiles alone count only if
  // there is at least one.
  is_available_ = servers || (profiles && !profiles->empty());
  // Only the first problem is told: gateways, then SSH, then names. A pool file that can't be read
  // gives no notice.
  notice_ = !is_available_ ? ""
            : !servers  ? "Список прямых подключений недоступен."
            : !profiles ? "Список SSH недоступен."
            : !names    ? "Названия недоступны. Показаны адреса."
                        : "";
  names_ = names ? *std::move(names) : ConnectionNames();
  pool_ = pool ? std::move(pool->entries) : std::vector<PoolEntry>();

  // A copy, because the row it comes from goes with rows_.clear().
  const SourceKind selected = selected_row().source;
  // With nothing saved, this machine was selected for want of anything else. That is no choice to
  // keep, so the first saved server gets selected instead.
  const bool had_choice = saved_count_ > 0;
  rows_.clear();
  for (Server& server : servers.value_or(std::vector<Server>())) {
    rows_.push_back({.source = headless::FarWss{std::move(server.id)},
                     .address = std::move(server.dial),
                     .fingerprint = std::move(server.fingerprint)});
  }
  for (OwnerProfileRow& profile : profiles.value_or(std::vector<OwnerProfileRow>())) {
    rows_.push_back({.source = headless::FarSsh{std::move(profile.id)},
                     .address = std::move(profile.label),
                     .is_paired = profile.is_paired()});
  }
  // Counted before this machine is added, so it is also that row's index and the limit in
  // select().
  saved_count_ = rows_.size();
  rows_.push_back({.source = headless::LocalMux{}, .address = "Локально"});
  for (const std::string& distro : wsl_distros)
    rows_.push_back({.source = headless::WslMux{distro, {}}, .address = "WSL · " + distro});

  auto place = std::ranges::find(rows_, selected, &DoorRow::source);
  select(!had_choice || place == rows_.end() ? 0 : static_cast<size_t>(place - rows_.begin()));
}

const std::string* ServerLists::name(const DoorRow& row) const {
  auto place = names_.find(name_key(row.source));
  return place == names_.end() ? nullptr : &place->second;
}

// The result points into names_ or into the row, and lasts no longer than they do.
std::string_view ServerLists::title(const DoorRow& row) const {
  const std::string* name = this->name(row);
  return name ? *name : row.address;
}

bool ServerLists::set_names(ConnectionNames names) {
  if (names == names_) return false;
  names_ = std::move(names);
  return true;
}

bool ServerLists::set_pool(std::vector<PoolEntry> pool) {
  if (pool == pool_) return false;
  pool_ = std::move(pool);
  return true;
}

}  // namespace corvel
