// The connections that the window keeps across runs: `far-v1/pool-v1.json`. Errors
// are texts for the user.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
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
/// Adds the source to the pool, or takes it out where it is there, and answers whether it is now.
/// On an error nothing has changed.
base::Result<bool> toggle_pool_entry(std::string_view config_dir, const PoolEntry& entry);

bool pool_contains_source(const std::vector<PoolEntry>& entries, const SourceKind& source);
/// Also removes the places of a fleet that the source leads to. True if any went.
bool remove_source(std::vector<PoolEntry>& entries, const SourceKind& source);
bool remove_exact_source(std::vector<PoolEntry>& entries, const SourceKind& source);

/// What the `binding` of a remembered terminal is the SHA-256 of.
std::string server_binding_json(const headless::Server& server);

}  // namespace corvel
