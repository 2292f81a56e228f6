// The folders that hold dictation settings and keys, opened so that nobody can swap them for
// others: below the configuration folder no link is followed, and a file counts only under its one
// name.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/os/disk.h"

namespace corvel {

/// Stays open, so that what is asked of it later is asked of the same folder.
struct SafeProfileDir {
  /// Absolute, with no link on the way.
  std::string path;
  platform::FileIdentity identity;
  platform::File folder;
};

struct SafeProfileFile {
  platform::File file;
  platform::FileIdentity identity;
};

enum class IfNoProfile { Accept, Create };
/// None where there is no such folder and none was to be made.
base::Result<std::optional<SafeProfileDir>> open_safe_profile_dir(
    const std::string& path, IfNoProfile missing = IfNoProfile::Accept);

/// None where there is no such file. Fails where the folder has been replaced since it was opened.
base::Result<std::optional<SafeProfileFile>> open_profile_file(const SafeProfileDir& dir,
                                                               std::string_view name);
/// Is the folder at this path still the same one?
bool is_still_there(const SafeProfileDir& dir);

}  // namespace corvel
