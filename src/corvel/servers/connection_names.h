// The names that the user gave to connections: `connection-names-v1.json`.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "corvel/profile/folder_watcher.h"
#include "corvel/servers/server_list_file.h"

namespace corvel {

/// By "wss:SERVER" and "ssh:ROUTE". Other keys are kept as they are.
using ConnectionNames = std::map<std::string, std::string>;

std::string wss_name_key(std::string_view server_id);
std::string ssh_name_key(std::string_view route_id);

/// Empty when there is no file.
base::Result<ConnectionNames> read_connection_names(const std::string& config_dir);

/// `expected` is the name that the user saw. An empty new name removes it. The error is a text for
/// the user.
base::Result<> rename_connection(const std::string& config_dir, const std::string& key,
                                 const std::optional<std::string>& expected,
                                 std::string_view new_name);
/// Where the file can't be read, there is nothing to forget.
base::Result<> forget_connection_name(const ServerListLock& lock, const std::string& key);

/// One message at once, then one whenever the names may have changed.
base::Result<FolderChanges> watch_connection_names(const std::string& config_dir);
/// Did a name go?
bool has_key_missing_from(const ConnectionNames& before, const ConnectionNames& now);

}  // namespace corvel
