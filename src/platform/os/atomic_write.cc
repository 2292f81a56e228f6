/*
 * Replaces files by writing a scratch file in the same folder and renaming it over the target. A
 * failed write removes its scratch file, but a process that dies leaves one behind. So the first
 * successful write to a folder in each process also clears old leftovers, which are known by the
 * form of their names. Creating and recognizing those names must therefore change together.
 */
#include "platform/os/atomic_write.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <set>

#include "base/utf8.h"

namespace platform {

using base::Result;

namespace {

constexpr std::string_view marker = ".ondrel-part-";

/// Whether a name ends in the marker, digits, "-" and digits, as ours do.
bool is_scratch_name(std::string_view name) {
  // The last marker counts, as the target's own name may contain one.
  size_t at = name.rfind(marker);
  if (!name.starts_with('.') || at == name.npos || !base::is_valid_utf8(name)) return false;
  name.remove_prefix(at + marker.size());
  auto take_digits = [&] {
    size_t count = std::min(name.find_first_not_of("0123456789"), name.size());
    name.remove_prefix(count);
    return count > 0;
  };
  if (!take_digits() || !name.starts_with('-')) return false;
  name.remove_prefix(1);
  return take_digits() && name.empty();
}

/// True the first time that this process asks for a folder.
bool is_first_sweep(const std::string& folder) {
  static std::mutex lock;
  static std::set<std::string> swept;
  std::lock_guard held(lock);
  return swept.insert(folder).second;
}

// The bytes must be on the disk before the rename. Otherwise a crash could leave the target's name
// on a file whose content never arrived.
Result<> write_and_sync(File file, std::string_view bytes) {
  TRY(write_all(file, bytes));
  return disk().sync(file);
}

}  // namespace

Result<> write_atomic(std::string_view target, std::string_view bytes) {
  if (auto folder = parent_path(target); folder && !folder->empty()) TRY(create_folders(*folder));
  NamedFile scratch = TRY(create_scratch_file(target));
  Result<> done = write_and_sync(std::move(scratch.file), bytes);
  if (done) done = disk().rename(scratch.path, target, IfExists::Replace);
  if (!done) {
    (void)disk().remove(scratch.path);
    return done;
  }
  sweep_stale_scratch(target);
  return {};
}

Result<NamedFile> create_scratch_file(std::string_view target) {
  // The process id keeps processes apart, and this shared counter keeps threads and repeated
  // writes apart. Process 42 writing "state" first tries ".state.ondrel-part-42-0".
  static std::atomic<uint64_t> attempts = 0;
  std::string name = base::repair_utf8(file_name(target).value_or(""));
  // Leaves room for the dots, marker and numbers within the 255 bytes that common file systems
  // allow for a name.
  std::string_view kept = base::cut_utf8(name, 200);
  for (int tries = 0; tries < 64; ++tries) {
    std::string path = join_path(parent_path(target).value_or(""),
                                 fmt::format(".{}{}{}-{}", kept, marker, getpid(), attempts++));
    Result<File> file = disk().open(path, Open::CreateNew);
    if (file) return NamedFile{std::move(path), std::move(*file)};
    // Only a taken name is worth another try; a different name wouldn't help with other errors.
    if (file.error().kind != base::ErrorKind::Exists)
      return std::unexpected(std::move(file).error());
  }
  return base::fail(base::ErrorKind::Exists, fmt::format("no free scratch name beside {}", target));
}

void sweep_stale_scratch(std::string_view target) {
  auto parent = parent_path(target);
  if (!parent) return;
  Result<FileInfo> written = disk().info(target);
  if (!written) return;
  std::string folder(parent->empty() ? "." : *parent);
  // Asked only once the target's time is known, so a failure before this doesn't use up the
  // folder's one sweep.
  if (!is_first_sweep(folder)) return;

  Result<std::vector<std::string>> names = disk().list(folder);
  if (!names) return;
  for (const std::string& name : *names) {
    if (!is_scratch_name(name)) continue;
    std::string path = join_path(folder, name);
    Result<FileInfo> info = disk().info(path);
    // Compares two file times, not the clock. With a target written at 12:00, a scratch file from
    // 10:59 goes, while one from 11:30 may still be in use and stays.
    bool is_stale = info && info->kind == FileKind::File &&
                    written->modified - info->modified > std::chrono::hours(1);
    if (is_stale) (void)disk().remove(path);
  }
}

}  // namespace platform
