/*
 * Keeps the last session settings that could be read, with the error of a later failed read beside
 * them. The constructor reads once and then starts the watch; if watching fails, `reload()` still
 * works when called.
 */
#include "corvel/settings/followed_settings.h"

#include <utility>

#include "corvel/profile/warn.h"

namespace corvel {

FollowedSettings::FollowedSettings(std::optional<std::string> config_dir)
    : config_dir_(std::move(config_dir)) {
  if (!config_dir_) return;
  reload();
  base::Result<FolderChanges> watch = watch_session_settings(*config_dir_);
  if (watch) {
    watcher_ = std::move(watch->watcher);
    changes_ = std::move(watch->changes);
  } else {
    warn("session preferences will reload on activation only: " + watch.error().text);
  }
}

bool FollowedSettings::reload() {
  if (!config_dir_) return false;
  base::Result<SessionSettings> read = read_session_settings(*config_dir_);
  if (read) {
    // Done before the `||`, which would skip it when the settings differ. A vanished error alone
    // is a change too.
    bool had_error = std::exchange(error_, std::nullopt).has_value();
    return std::exchange(settings_, *read) != *read || had_error;
  }
  std::string error = "Не удалось прочитать настройки сессий: " + read.error().text;
  return std::exchange(error_, error) != error;
}

}  // namespace corvel
