// A window's copy of the session settings, which follows the file:
//
//   auto changes = settings.take_changes();
//   ... for each message, and when the window becomes active: if (settings.reload()) draw again;
//
// Main thread only.
#pragma once
#include <optional>
#include <string>
#include <variant>

#include "base/channel.h"
#include "corvel/settings/session_settings_file.h"

namespace corvel {

class FollowedSettings {
 public:
  /// Reads the file and starts to watch it. Without a folder there are the defaults for good.
  explicit FollowedSettings(std::optional<std::string> config_dir);

  const SessionSettings& now() const { return settings_; }
  /// For the user: why the file can't be read. What it said before still holds.
  const std::optional<std::string>& error() const { return error_; }

  /// A message whenever the settings may have changed. Taken once; none when nothing is watched.
  base::Receiver<std::monostate> take_changes() { return std::move(changes_); }
  /// Whether anything is different now.
  bool reload();

 private:
  const std::optional<std::string> config_dir_;
  SessionSettings settings_;
  std::optional<std::string> error_;
  FolderWatcher watcher_;
  base::Receiver<std::monostate> changes_;
};

}  // namespace corvel
