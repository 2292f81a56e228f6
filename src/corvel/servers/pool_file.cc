#include "corvel/servers/pool_file.h"

#include <algorithm>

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

auto has_source(const SourceKind& source) {
  return [&](const PoolEntry& entry) { return entry.source == source; };
}

/// Checks every source and drops the ones that came before.
Result<> normalize(std::vector<PoolEntry>& entries) {
  std::vector<PoolEntry> distinct;
  for (PoolEntry& entry : entries) {
    TRY(validate_source(entry.source));
    if (!pool_contains_source(distinct, entry.source)) distinct.push_back(std::move(entry));
  }
  entries = std::move(distinct);
  return {};
}

}  // namespace

Result<PoolConfig> read_pool_file(std::string_view config_dir) {
  std::string path = path_in(config_dir);
  Result<platform::FileInfo> info = disk().info(path);
  if (!info && info.error().kind == ErrorKind::NotFound) return PoolConfig{};
  if (!info) return base::explain("Cannot inspect the Corvel pool file", info.error());
  if (info->kind != platform::FileKind::File)
    return base::fail(ErrorKind::InvalidData, "Expected a regular Corvel pool file.");
  Result<platform::File> file = disk().open(path, platform::Open::Read);
  Result<std::string> text = file ? read_small(*file) : std::unexpected(std::move(file).error());
  if (!text) return base::explain("Cannot read the Corvel pool file", text.error());

  Result<PoolConfig> pool = json::from_text<PoolConfig>(*text);
  if (!pool || pool->version != 1) return std::unexpected(invalid_pool_record());
  TRY(normalize(pool->entries));
  return pool;
}

Result<> write_pool_file(std::string_view config_dir, std::vector<PoolEntry> entries) {
  TRY(normalize(entries));
  std::string path = path_in(config_dir);
  if (Result<> made = platform::create_folders(*platform::parent_path(path)); !made)
    return base::explain("Cannot create the Corvel pool directory", made.error());
  PoolConfig pool{.entries = std::move(entries)};
  Result<> written = platform::write_atomic(path, json::write_indented(json::to_value(pool)));
  if (!written) return base::explain("Cannot save the Corvel pool file", written.error());
  return {};
}

Result<> add_to_pool(std::string_view config_dir, PoolEntry entry) {
  TRY(validate_source(entry.source));
  Result<PoolConfig> pool = read_pool_file(config_dir);
  if (!pool) {
    if (!TRY(set_aside_damaged(path_in(config_dir)))) return std::unexpected(pool.error());
    pool.emplace();
  }
  if (pool_contains_source(pool->entries, entry.source)) return {};
  pool->entries.push_back(std::move(entry));
  return write_pool_file(config_dir, std::move(pool->entries));
}

Result<bool> toggle_pool_entry(std::string_view config_dir, const PoolEntry& entry) {
  PoolConfig pool = TRY(read_pool_file(config_dir));
  const bool is_new = !remove_exact_source(pool.entries, entry.source);
  if (is_new) pool.entries.push_back(entry);
  TRY(write_pool_file(config_dir, std::move(pool.entries)));
  return is_new;
}

bool pool_contains_source(const std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::ranges::any_of(entries, has_source(source));
}

bool remove_source(std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::erase_if(entries, [&](const PoolEntry& entry) {
           const auto* place = std::get_if<headless::FleetPlace>(&entry.source);
           return entry.source == source || (place && place->parent && *place->parent == source);
         }) > 0;
}

bool remove_exact_source(std::vector<PoolEntry>& entries, const SourceKind& source) {
  return std::erase_if(entries, has_source(source)) > 0;
}

std::string server_binding_json(const headless::Server& server) {
  return json::to_text(server);
}

}  // namespace corvel
