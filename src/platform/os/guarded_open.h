// Opening what must not have been swapped for something else: every folder on
// the way is opened below the one before it, no link is followed, and what was
// opened is told with its identity, so that a later look can compare.
#pragma once
#include <functional>
#include <string_view>
#include <vector>

#include "platform/os/disk.h"

namespace platform {

struct OpenedFile {
  File file;
  FileInfo info;
};

/// Opens something and tells what was really opened.
base::Result<OpenedFile> open_with_info(const Place& place, Open how);

/// Called for each folder before it is opened, from the root on; `left` counts
/// the folders below it. An error ends the walk. The caller may refuse a link in
/// its own words; otherwise the walk refuses it.
using FolderCheck = std::function<base::Result<>(const FileInfo& folder, size_t left)>;

/// The open folders from the root to `path`, the root first. The path is
/// absolute and has neither "." nor "..".
base::Result<std::vector<File>> open_folder_chain(std::string_view path, const FolderCheck& check);

}  // namespace platform
