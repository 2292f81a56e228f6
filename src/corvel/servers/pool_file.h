// The connections that the window keeps across runs: `far-v1/pool-v1.json`. Errors
// are texts for the user.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "corvel/profile/folder_watcher.h"
#include "headless/records/pool.h"
#include "headless/records/servers.h"

namespace corvel {

using headless::PoolConfig;
using headless::PoolEntry;
using headless::SourceKind;

// All take the configuration folder itself.

/// An empty pool when there is no file. Each source comes once.
base::Result<PoolConfig> read_pool_file(std::string_view config_dir);
base::Result<> write_pool_file(std::string_view config_dir, std::vector<PoolEntry> entries);
/// Keeps what is there. A damaged file is moved to PATH.damaged first.
base::Result<> add_to_pool(std::string_view config_dir, PoolEntry entry);
/// Puts the source into the pool, or takes it out. Another client may have done so before. On an
/// error nothing has changed.
base::Result<> keep_in_pool(std::string_view config_dir, const PoolEntry& entry, bool is_kept);
/// Takes out a source that nobody can connect to any more, and what lies behind it. Where that
/// fails, its row says so.
base::Result<> forget_in_pool(std::string_view config_dir, const SourceKind& source);

/// One message at once, then one whenever the pool may have changed.
base::Result<FolderChanges> watch_pool_file(std::string_view config_dir);

bool pool_contains_source(const std::vector<PoolEntry>& entries, const SourceKind& source);
/// Also removes the places of a fleet that the source leads to. True if any went.
bool remove_source(std::vector<PoolEntry>& entries, const SourceKind& source);
bool remove_exact_source(std::vector<PoolEntry>& entries, const SourceKind& source);

/// What the `binding` of a remembered terminal is the SHA-256 of.
std::string server_binding_json(const headless::Server& server);

}  // namespace corvel
