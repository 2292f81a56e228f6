// The local files of a drop. Each is opened before anything is sent, and must be a plain file that
// nobody has swapped for a link or a device.
#pragma once
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/disk.h"

namespace corvel {

struct DropSource {
  std::string path;
  std::string name;
  platform::File file;
  /// As it was when it was opened.
  platform::FileInfo info;

  /// Has it been written to since then, or cut?
  base::Result<bool> has_changed() const;
};

enum class DropSystem { Linux, Windows };

/// Opens all files in their order, or says why there can be no drop, for the user. `to` says which
/// names are good there, and whether "A" and "a" are the same.
std::expected<std::vector<DropSource>, std::string> check_drop_sources(
    std::span<const std::string> paths, DropSystem to);

/// Whether Windows takes the name for a file.
bool is_portable_component(std::string_view name);

}  // namespace corvel
