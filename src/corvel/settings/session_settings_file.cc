/*
 * Reads the session settings strictly and adds or removes favourite panes. A plain read takes no
 * lock. An update holds a separate lock file from its own read to the atomic write, so writers go
 * one after another, and a file that can't be read stops the update before anything is written.
 */
#include "corvel/settings/session_settings_file.h"

#include <algorithm>

#include "base/trim.h"
#include "corvel/profile/profile_file.h"
#include "headless/mux/terminal_target.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::PaneKey;

namespace {

std::string settings_path(const std::string& config_dir) {
  return platform::join_path(config_dir, "session-settings.json");
}

bool is_valid(const PaneKey& pane) {
  return headless::parse_target_key(pane.target) && !base::is_blank(pane.instance_uuid) &&
         !base::is_blank(pane.pane_id);
}

/// Whether all records are objects: they would be read from arrays as well.
bool has_shape(const json::Value& document) {
  const json::Value* favorites = document.find("favorites");
  return document.find_string("startup") && favorites && favorites->array() &&
         std::ranges::all_of(*favorites->array(), [](const auto& pane) { return pane.object(); });
}

Result<SessionSettings> parse(std::string_view text) {
  // Keeps a key that is given twice, so that such a file can be refused instead of one value
  // silently winning.
  json::Value document = TRY(json::parse(text, json::Duplicates::Kept));
  if (!has_shape(document)) return base::fail(ErrorKind::InvalidData, "not the expected object");
  return json::from_value<SessionSettings>(document);
}

}  // namespace

Result<SessionSettings> read_session_settings(const std::string& config_dir) {
  std::string path = settings_path(config_dir);
  std::optional<std::string> text = TRY(read_plain_file(path));
  // Only a missing file gives the defaults. An empty one goes on to `parse` and is an error.
  if (!text) return SessionSettings{};
  Result<SessionSettings> settings = parse(*text);
  if (!settings)
    return base::fail(ErrorKind::InvalidData, path + ": invalid session settings record");
  return settings;
}

Result<SessionSettings> update_session_favorites(const std::string& config_dir, const PaneKey& pane,
                                                 Favorite change, const platform::Clock& clock) {
  // Checked before the lock is taken, so a bad pane leaves no lock file behind.
  if (!is_valid(pane)) return base::fail(ErrorKind::InvalidData, "invalid favorite identity");
  platform::File lock =
      TRY(lock_settings(platform::join_path(config_dir, "session-settings.lock"), clock));
  // Has to be read under the lock: two writers that start from the same old settings would lose
  // one of the changes.
  SessionSettings settings = TRY(read_session_settings(config_dir));
  bool changed = change == Favorite::Add ? settings.favorites.insert(pane).second
                                         : settings.favorites.erase(pane) > 0;
  // Adding a known favourite or removing an unknown one leaves the file byte for byte as it is.
  if (changed) TRY(platform::write_atomic(settings_path(config_dir), settings.serialize()));
  return settings;
}

Result<FolderChanges> watch_session_settings(const std::string& config_dir) {
  return watch_folder_and_notify("corvel-session-watch", config_dir);
}

}  // namespace corvel
