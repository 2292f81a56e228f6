// The folder for pasted pictures in the user's home folder. Nobody else may read it, put anything
// into it, or lead the way there astray: each folder on the way is checked as it is, and one that
// isn't right is refused and stays as it was.
#pragma once
#include <string>
#include <vector>

#include "platform/os/disk.h"

namespace headless {

struct OpenedFolder {
  /// From the root to the home folder.
  std::vector<platform::File> way;
  /// Locked: one at a time may use it.
  platform::File folder;
};

/// Makes the folder where it is missing.
base::Result<OpenedFolder> open_private_folder(const std::string& home);

/// A file in it that only this user can have put there.
bool is_private_file(const platform::FileInfo& info);

}  // namespace headless
