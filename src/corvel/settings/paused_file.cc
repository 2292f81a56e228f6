/*
 * Stores which spaces and tabs are paused in one JSON file that several clients may change.
 * Loading is strict: unknown members, another version or a blank key part make it fail, and a
 * change that can't load the file doesn't write it. A change takes a separate lock file, reads the
 * record again under it, applies only its own difference and writes atomically if the record is
 * different then.
 */
#include "corvel/settings/paused_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/json/record.h"
#include "base/trim.h"
#include "corvel/profile/profile_file.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

// One description serves both key types: only the name of the `id` member and of the struct depend
// on `kind`.
template <Pausable kind>
static const json::Record& describe(json::For<PausedKey<kind>>) {
  using Key = PausedKey<kind>;
  static constexpr json::Field fields[] = {
      json::required<&Key::source>("source"),
      json::required<&Key::instance_uuid>("instance_uuid"),
      json::required<&Key::id>(kind == Pausable::Space ? "space_id" : "tab_id"),
  };
  static constexpr json::Record record{
      kind == Pausable::Space ? "struct PausedSpaceKey" : "struct PausedTabKey",
      json::Unknown::Refused, fields};
  return record;
}

namespace {

struct PausedFile {
  uint32_t version = 1;
  std::set<PausedSpaceKey> spaces;
  std::set<PausedTabKey> tabs;
};

const json::Record& describe(json::For<PausedFile>) {
  static constexpr json::Field fields[] = {
      json::required<&PausedFile::version>("version"),
      json::required<&PausedFile::spaces>("spaces"),
      json::required<&PausedFile::tabs>("tabs"),
  };
  static constexpr json::Record record{"struct PausedFile", json::Unknown::Refused, fields};
  return record;
}

std::string paused_path(const std::string& config_dir) {
  return platform::join_path(config_dir, "paused-v1.json");
}

bool exists(const std::string& path) {
  return platform::disk().info(path).has_value();
}

Result<platform::File> lock(const std::string& config_dir, const platform::Clock& clock) {
  return lock_settings(platform::join_path(config_dir, "paused-v1.lock"), clock);
}

bool has_blank_part(const auto& keys) {
  return std::ranges::any_of(keys, [](const auto& key) {
    return base::is_blank(key.source) || base::is_blank(key.instance_uuid) ||
           base::is_blank(key.id);
  });
}

/// To be called with the lock held.
Result<> write_paused_file(const std::string& config_dir, const PausedRegistry& paused) {
  PausedFile file{.spaces = paused.spaces, .tabs = paused.tabs};
  return platform::write_atomic(paused_path(config_dir),
                                json::write_indented(json::to_value(file)));
}

Result<> forget(const std::string& config_dir, const std::string& source,
                const platform::Clock& clock) {
  // Checked before locking: without a record there is nothing to forget, and no lock has to be
  // taken.
  if (!exists(paused_path(config_dir))) return {};
  platform::File held = TRY(lock(config_dir, clock));
  PausedRegistry paused = TRY(load_paused(config_dir));
  if (!paused.forget_source(source)) return {};
  return write_paused_file(config_dir, paused);
}

}  // namespace

Result<PausedRegistry> load_paused(const std::string& config_dir) {
  std::string path = paused_path(config_dir);
  std::optional<std::string> text = TRY(read_plain_file(path));
  if (!text) return PausedRegistry{};
  Result<PausedFile> file = json::from_text<PausedFile>(*text);
  if (!file)
    return base::fail(ErrorKind::InvalidData, fmt::format("{}: {}", path, file.error().text));
  // Blank parts get through the parser, so they are caught here; one such key makes the whole
  // record invalid.
  if (file->version != 1 || has_blank_part(file->spaces) || has_blank_part(file->tabs))
    return base::fail(ErrorKind::InvalidData, path + ": invalid paused-v1 record");
  return PausedRegistry{std::move(file->spaces), std::move(file->tabs)};
}

// Applies what changed between `before` and `now` to the saved keys. With A, B before, B, C now
// and A, B, D saved, A goes and C comes, leaving B, C, D: the D that someone else added is kept.
template <class Key>
static void take_change(std::set<Key>& keys, const std::set<Key>& before,
                        const std::set<Key>& now) {
  std::erase_if(keys, [&](const Key& key) { return before.contains(key) && !now.contains(key); });
  // Both sets have the same order, as `set_difference` needs; a key that is saved already isn't
  // inserted twice.
  std::ranges::set_difference(now, before, std::inserter(keys, keys.end()));
}

Result<> save_paused(const std::string& config_dir, const PausedRegistry& before,
                     const PausedRegistry& now, const platform::Clock& clock) {
  // Nothing paused and no file mean the same, so no file is created for it.
  if (now == before || (now.empty() && !exists(paused_path(config_dir)))) return {};
  platform::File held = TRY(lock(config_dir, clock));
  // Read again under the lock, since another client may have saved after `before` was loaded.
  const PausedRegistry saved = TRY(load_paused(config_dir));
  PausedRegistry paused = saved;
  take_change(paused.spaces, before.spaces, now.spaces);
  take_change(paused.tabs, before.tabs, now.tabs);
  if (paused == saved) return {};
  return write_paused_file(config_dir, paused);
}

Result<> forget_ssh_route_paused(const std::string& config_dir, std::string_view route_id,
                                 const platform::Clock& clock) {
  // The source of route `7` is `far_ssh:7`.
  return forget(config_dir, fmt::format("far_ssh:{}", route_id), clock);
}

Result<> forget_server_paused(const std::string& config_dir, std::string_view server_id,
                              const platform::Clock& clock) {
  return forget(config_dir, fmt::format("far_wss:{}", server_id), clock);
}

}  // namespace corvel
