/*
 * Opens, reads and locks the files of a profile, strictly or leniently. The strict way looks at
 * the path, opens it and looks again at what was opened; state files and their locks go through
 * it. The lenient way serves settings: it reads any regular file up to a size limit, or locks a
 * file without examining it. A lock is handed out as the open file itself, so the caller must keep
 * that file for as long as it needs the lock.
 */
#include "corvel/profile/profile_file.h"

#include "platform/os/file_lock.h"
#include "platform/os/guarded_open.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::disk;
using platform::File;
using platform::FileInfo;
using platform::FileKind;
using platform::Open;
using namespace std::chrono_literals;

namespace {

/// Far more than any file of ours has.
constexpr size_t size_limit = 4 << 20;

// Mode 0644 has the bit 0200 and passes, 0444 lacks it and is refused. A link count of 2 means
// that the same content can be changed under another name.
bool is_safe(const FileInfo& info) {
  constexpr mode_t owner_may_write = 0200;
  return info.kind == FileKind::File && (info.mode & owner_may_write) && info.links == 1;
}

/// The folder that holds a state file or a lock file.
Result<std::string_view> folder_of(std::string_view path) {
  auto folder = platform::parent_path(path);
  if (!folder || folder->empty()) return std::unexpected(unsafe_file());
  return *folder;
}

}  // namespace

base::Error unsafe_file() {
  return {ErrorKind::InvalidData, 0, "Небезопасный файл профиля Corvel"};
}

Result<File> open_profile_file(std::string_view path, IfMissing missing) {
  bool may_create = missing == IfMissing::Create;
  Result<FileInfo> seen = disk().info(path);
  // A missing file is an error here unless it may be created; then the open below makes it.
  if (!seen && !(may_create && seen.error().kind == ErrorKind::NotFound))
    return std::unexpected(std::move(seen).error());
  // Refused before the open, because merely opening a pipe can block until somebody opens its
  // other end.
  if (seen && !is_safe(*seen)) return std::unexpected(unsafe_file());

  platform::OpenedFile opened =
      TRY(platform::open_with_info(path, may_create ? Open::ReadWrite : Open::Read));
  // The path may have come to name something else since the first look, so what was really opened
  // is checked too.
  if (!is_safe(opened.info)) return std::unexpected(unsafe_file());
  return std::move(opened.file);
}

Result<std::optional<File>> probe_profile_file(std::string_view path) {
  Result<File> file = open_profile_file(path, IfMissing::Fail);
  if (file) return std::move(*file);
  if (file.error().kind == ErrorKind::NotFound) return std::nullopt;
  return std::unexpected(std::move(file).error());
}

Result<> create_profile_folder(std::string_view path) {
  TRY(platform::create_folders(path));
  // `create_folders` is content with a link that leads to a folder, so the kind is asked
  // separately.
  if (TRY(disk().info(path)).kind != FileKind::Folder) return std::unexpected(unsafe_file());
  return {};
}

Result<std::optional<std::string>> read_plain_file(const std::string& path) {
  Result<FileInfo> info = disk().info(path);
  if (!info && info.error().kind == ErrorKind::NotFound) return std::nullopt;
  if (!info) return std::unexpected(std::move(info).error());
  if (info->kind != FileKind::File)
    return base::fail(ErrorKind::InvalidData, path + " is not a regular file");
  return read_small(TRY(disk().open(path, Open::Read)));
}

Result<std::string> read_small(const File& file) {
  // One byte more than allowed tells a full file from one that is too large: 4194304 bytes pass,
  // 4194305 are refused.
  std::string text = TRY(platform::read_all(file, size_limit + 1));
  if (text.size() > size_limit) return base::fail(ErrorKind::InvalidData, "the file is too large");
  return text;
}

Result<File> open_lock_file(std::string_view path, const platform::Clock& clock) {
  TRY(create_profile_folder(TRY(folder_of(path))));
  File file = TRY(open_profile_file(path, IfMissing::Create));
  TRY(platform::lock_within(file, 200ms, 5ms, clock));
  return file;
}

Result<File> lock_settings(std::string_view path, const platform::Clock& clock,
                           std::chrono::milliseconds patience) {
  TRY(platform::create_folders(TRY(folder_of(path))));
  File file = TRY(disk().open(path, Open::ReadWrite));
  TRY(platform::lock_within(file, patience, 2ms, clock));
  return file;
}

}  // namespace corvel
