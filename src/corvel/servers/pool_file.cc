/*
 * Stores which sources are in the pool, in one JSON file below the config folder. Reading takes no
 * lock, since a save replaces the file in one step. A change holds a separate lock file from its
 * reading to its writing: add_to_pool does so itself, the others through change_pool. Lists are
 * checked and freed of duplicates by normalize both after reading and before writing.
 */
#include "corvel/servers/pool_file.h"

#include <algorithm>
#include <functional>

#include "corvel/profile/profile_file.h"
#include "corvel/profile/versioned_doc.h"
#include "corvel/servers/source.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::disk;

namespace {

std::string path_in(std::string_view config_dir) {
  return platform::join_path(config_dir, "far-v1/pool-v1.json");
}

// The predicate refers to `source` and must not outlive it.
auto has_source(const SourceKind& source) {
  return [&](const PoolEntry& entry) { return leads_to_same(entry.source, source); };
}

/// Checks every source and drops the ones that came before.
Result<> normalize(std::vector<PoolEntry>& entries) {
  std::vector<PoolEntry> distinct;
  for (PoolEntry& entry : entries) {
    TRY(validate_source(entry.source));
    // The first of equal sources is kept, with its place in the order: A, B, A becomes A, B. This
    // is plain equality, while has_source asks leads_to_same.
    if (std::ranges::find(distinct, entry.source, &PoolEntry::source) == distinct.end())
      distinct.push_back(std::move(entry));
  }
  // Reached only if every source is valid. After an error the entries may be partly moved from, so
  // the caller must drop them.
  entries = std::move(distinct);
  return {};
}

/// Held from the reading to the writing of a change, so that two clients lose none.
Result<platform::File> lock_pool(std::string_view config_dir) {
  Result<platform::File> lock =
      lock_settings(platform::join_path(config_dir, "far-v1/pool-v1.lock"));
  if (lock) return lock;
  // The kind is kept, so a caller can tell a busy pool from one that can't be locked.
  if (lock.error().kind == ErrorKind::WouldBlock)
    return base::fail(ErrorKind::WouldBlock, "Corvel server pool is busy. Try again.");
  return base::explain("Cannot lock the Corvel pool file", lock.error());
}

}  // namespace

Result<PoolConfig> read_pool_file(std::string_view config_dir) {
  std::string path = path_in(config_dir);
  Result<platform::FileInfo> info = disk().info(path);
  // No file means an empty pool, not an error. Other failures are reported, so that an unreadable
  // pool isn't taken for an empty one.
  if (!info && info.error().kind == ErrorKind::NotFound) return PoolConfig{};
  if (!info) return base::explain("Cannot inspect the Corvel pool file", info.error());
  if (info->kind != platform::FileKind::File)
    return base::fail(ErrorKind::InvalidData, "Expected a regular Corvel pool file.");
  Result<platform::File> file = disk().open(path, platform::Open::Read);
  // A failure to open and a failure to read end in the same message below.
  Result<std::string> text = file ? read_small(*file) : std::unexpected(std::move(file).error());
  if (!text) return base::explain("Cannot read the Corvel pool file", text.error());

  Result<PoolConfig> pool = json::from_text<PoolConfig>(*text);
  // Text that doesn't parse and a version other than 1 give the same error.
  if (!pool || pool->version != 1) return std::unexpected(invalid_pool_record());
  // One invalid source makes the whole file fail, and duplicates are dropped in memory only.
  TRY(normalize(pool->entries));
  return pool;
}

Result<> write_pool_file(std::string_view config_dir, std::vector<PoolEntry> entries) {
  // Comes before the folder is made, so invalid entries leave the disk untouched.
  TRY(normalize(entries));
  std::string path = path_in(config_dir);
  // The path ends in a folder and a file name, so it has a parent.
  if (Result<> made = platform::create_folders(*platform::parent_path(path)); !made)
    return base::explain("Cannot create the Corvel pool directory", made.error());
  PoolConfig pool{.entries = std::move(entries)};
  // Whoever reads without the lock sees the old file or the new one, not a part of either.
  Result<> written = platform::write_atomic(path, json::write_indented(json::to_value(pool)));
  if (!written) return base::explain("Cannot save the Corvel pool file", written.error());
  return {};
}

Result<> add_to_pool(std::string_view config_dir, PoolEntry entry) {
  TRY(validate_source(entry.source));
  Result<PoolConfig> pool = read_pool_file(config_dir);
  // As a rule it is there, and nobody has to wait for the lock.
  if (pool && pool_contains_source(pool->entries, entry.source)) return {};
  platform::File lock = TRY(lock_pool(config_dir));
  // Read again, because another client may have changed the pool before the lock was ours. Writing
  // the first copy back would undo that change.
  pool = read_pool_file(config_dir);
  if (!pool) {
    // A pool that can't be read is replaced by an empty one only if set_aside_damaged gives true.
    // Otherwise the error of the reading is returned.
    if (!TRY(set_aside_damaged(path_in(config_dir)))) return std::unexpected(pool.error());
    pool.emplace();
  }
  // Another client may have added the same source in the meantime.
  if (pool_contains_source(pool->entries, entry.source)) return {};
  pool->entries.push_back(std::move(entry));
  return write_pool_file(config_dir, std::move(pool->entries));
}

/// `change` tells whether it has changed anything.
static Result<> change_pool(std::string_view config_dir,
                            const std::function<bool(std::vector<PoolEntry>&)>& change) {
  platform::File lock = TRY(lock_pool(config_dir));
  // Unlike in add_to_pool, an unreadable pool is an error here and stays as it is.
  PoolConfig pool = TRY(read_pool_file(config_dir));
  // Without a change the file isn't written again.
  if (!change(pool.entries)) return {};
  return write_pool_file(config_dir, std::move(pool.entries));
}

Result<> keep_in_pool(std::string_view config_dir, const PoolEntry& entry, bool is_kept) {
  return change_pool(config_dir, [&](std::vector<PoolEntry>& entries) {
    // Takes out just the entry itself. forget_in_pool also removes the places that belong to the
    // source.
    if (!is_kept) return remove_exact_source(entries, entry.source);
    if (pool_contains_source(entries, entry.source)) return false;
    entries.push_back(entry);
    return true;
  });
}

Result<> forget_in_pool(std::string_view config_dir, const SourceKind& source) {
  return change_pool(
      config_dir, [&](std::vector<PoolEntry>& entries) { return remove_source(entries, source); });
}

Result<FolderChanges> watch_pool_file(std::string_view config_dir) {
  // The folder is watched and not the file, since each save puts a new file in the old one's
  // place.
  return watch_folder_and_notify("corvel-pool-watch", platform::join_path(config_dir, "far-v1"));
}

bool pool_contains_source(const std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::ranges::any_of(entries, has_source(source));
}

// Also removes places whose parent is the source. From S, a place with parent S, and T, removing S
// leaves T. Gives true if anything went, which is what change_pool needs to know.
bool remove_source(std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::erase_if(entries, [&](const PoolEntry& entry) {
           const auto* place = std::get_if<headless::FleetPlace>(&entry.source);
           return entry.source == source || (place && place->parent && *place->parent == source);
         }) > 0;
}

// Doesn't look at parents itself: what matches is left to leads_to_same.
bool remove_exact_source(std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::erase_if(entries, has_source(source)) > 0;
}

std::string server_binding_json(const headless::Server& server) {
  return json::to_text(server);
}

}  // namespace corvel
