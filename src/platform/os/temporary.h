// Files and folders with names of their own: a prefix and six random letters
// and digits, never one that exists already.
#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "platform/os/disk.h"

namespace platform {

/// The system's folder for what need not last.
std::string temporary_folder_path();

base::Result<NamedFile> create_temporary_file(std::string_view folder, std::string_view prefix);

/// Removed with everything in it when the object goes.
class TemporaryFolder {
 public:
  static base::Result<TemporaryFolder> create(std::string_view parent, std::string_view prefix);
  TemporaryFolder(TemporaryFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  TemporaryFolder& operator=(TemporaryFolder&& other) noexcept {
    std::swap(path_, other.path_);
    return *this;
  }
  ~TemporaryFolder();

  const std::string& path() const { return path_; }
  /// From now on it stays, for instance because it was renamed into place.
  void keep() { path_.clear(); }

 private:
  explicit TemporaryFolder(std::string path) : path_(std::move(path)) {}
  std::string path_;
};

}  // namespace platform
