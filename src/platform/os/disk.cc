#include "platform/os/disk.h"

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

constinit Disk real_disk;

/// A place as the system's calls take it: a folder's number and a text below it.
struct Target {
  int folder;
  const char* path;
};

/// A name below an open folder must stay in that folder, and no text may end
/// early for the system.
Result<Target> target_of(const Place& place) {
  if (place.path.find('\0') != place.path.npos) {
    return base::fail(ErrorKind::InvalidData, "path holds a NUL character");
  }
  if (!place.folder) {
    if (!names_local_file(place.path)) return std::unexpected(base::system_error(ENOENT));
    return Target{AT_FDCWD, place.path.c_str()};
  }
  if (place.path == ".." || place.path.find('/') != place.path.npos) {
    return std::unexpected(base::system_error(EACCES));
  }
  return Target{place.folder->number(), place.path.c_str()};
}

int open_flags(Open how) {
  switch (how) {
    case Open::Read: return O_RDONLY | O_NOFOLLOW;
    case Open::ReadLinked: return O_RDONLY;
    case Open::ReadWrite: return O_RDWR | O_CREAT | O_NOFOLLOW;
    case Open::Append: return O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW;
    case Open::CreateNew: return O_RDWR | O_CREAT | O_EXCL;
    case Open::Unnamed: return O_RDWR | O_TMPFILE;
    case Open::Folder: return O_RDONLY | O_DIRECTORY | O_NOFOLLOW;
  }
  return O_RDONLY | O_NOFOLLOW;
}

FileKind kind_of(unsigned mode) {
  switch (mode & S_IFMT) {
    case S_IFREG: return FileKind::File;
    case S_IFDIR: return FileKind::Folder;
    case S_IFLNK: return FileKind::Link;
    case S_IFSOCK: return FileKind::Socket;
    default: return FileKind::Other;
  }
}

FileInfo::Time time_of(const statx_timestamp& stamp) {
  return FileInfo::Time(std::chrono::seconds(stamp.tv_sec) +
                        std::chrono::nanoseconds(stamp.tv_nsec));
}

/// The inode number returns after a removal, the moment of birth does not.
uint64_t index_of(const struct statx& status) {
  if (!(status.stx_mask & STATX_BTIME)) return status.stx_ino;
  auto born = static_cast<uint64_t>(time_of(status.stx_btime).time_since_epoch().count());
  uint64_t mixed = (status.stx_ino ^ (born + 0x9E3779B97F4A7C15)) * 0xBF58476D1CE4E5B9;
  return mixed ^ mixed >> 32;
}

Result<File> open_folder(Target target, int flags) {
  File folder(openat(target.folder, target.path, flags));
  // A folder whose names may not be read can still be passed through.
  if (!folder && errno == EACCES) folder = File(openat(target.folder, target.path, flags | O_PATH));
  if (folder) return folder;
  // Something else in its place must not pass for "not found".
  struct stat other{};
  if (errno == ENOTDIR && fstatat(target.folder, target.path, &other, AT_SYMLINK_NOFOLLOW) == 0) {
    return base::fail(ErrorKind::Other, "Not a directory", ENOTDIR);
  }
  return last_failure();
}

std::string own_link(const File& file) {
  return fmt::format("/proc/self/fd/{}", file.number());
}

}  // namespace

constinit std::atomic<Disk*> Disk::in_force{&real_disk};

Result<File> Disk::open(const Place& place, Open how) {
  Target target = TRY(target_of(place));
  std::string itself;
  int flags = open_flags(how);
  if (place.folder && place.path.empty()) {
    itself = own_link(*place.folder);
    target = {AT_FDCWD, itself.c_str()};
    flags &= ~O_NOFOLLOW;
  }
  flags |= O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  if (how == Open::Folder) return open_folder(target, flags);
  File file(openat(target.folder, target.path, flags, 0600));
  if (!file) return last_failure();
  return file;
}

Result<size_t> Disk::read(const File& file, uint64_t offset, std::span<char> buffer) {
  ssize_t count = pread(file.number(), buffer.data(), buffer.size(), static_cast<off_t>(offset));
  if (count < 0) return last_failure();
  return static_cast<size_t>(count);
}

Result<size_t> Disk::write(const File& file, std::string_view bytes) {
  ssize_t count = ::write(file.number(), bytes.data(), bytes.size());
  if (count < 0) return last_failure();
  return static_cast<size_t>(count);
}

Result<> Disk::sync(const File& file) {
  if (fsync(file.number()) != 0) return last_failure();
  return {};
}

Result<FileInfo> Disk::info(const Place& place, Links links) {
  Target target = TRY(target_of(place));
  int flags = links == Links::Follow ? 0 : AT_SYMLINK_NOFOLLOW;
  if (place.folder) flags |= AT_EMPTY_PATH;
  struct statx status{};
  if (statx(target.folder, target.path, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
    return last_failure();
  return FileInfo{
      .kind = kind_of(status.stx_mode),
      .size = status.stx_size,
      .owner = status.stx_uid,
      .mode = static_cast<mode_t>(status.stx_mode & 07777),
      .links = status.stx_nlink,
      .modified = time_of(status.stx_mtime),
      .changed = time_of(status.stx_ctime),
      .identity = {makedev(status.stx_dev_major, status.stx_dev_minor), index_of(status)},
  };
}

Result<std::vector<std::string>> Disk::list(const Place& folder) {
  Target target = TRY(target_of(folder));
  const char* path = folder.path.empty() ? "." : target.path;
  File opened(openat(target.folder, path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!opened) return last_failure();
  std::unique_ptr<DIR, int (*)(DIR*)> listing(fdopendir(opened.number()), closedir);
  if (!listing) return last_failure();
  opened.release();

  std::vector<std::string> names;
  errno = 0;
  while (dirent* entry = readdir(listing.get())) {
    std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
    errno = 0;
  }
  if (errno != 0) return last_failure();
  return names;
}

Result<> Disk::create_folder(const Place& place) {
  Target target = TRY(target_of(place));
  if (mkdirat(target.folder, target.path, 0700) != 0) return last_failure();
  return {};
}

Result<> Disk::rename(const Place& from, const Place& to, IfExists existing) {
  Target source = TRY(target_of(from));
  Target target = TRY(target_of(to));
  unsigned flags = existing == IfExists::Refuse ? RENAME_NOREPLACE : 0;
  if (renameat2(source.folder, source.path, target.folder, target.path, flags) == 0) return {};
  // Some network disks know no refusal; giving a file a second name refuses as well.
  bool may_link = flags != 0 && errno == EINVAL;
  if (may_link && linkat(source.folder, source.path, target.folder, target.path, 0) == 0)
    return remove(from);
  return last_failure();
}

Result<> Disk::link(const File& unnamed, const Place& place) {
  Target target = TRY(target_of(place));
  std::string source = own_link(unnamed);
  if (linkat(AT_FDCWD, source.c_str(), target.folder, target.path, AT_SYMLINK_FOLLOW) != 0)
    return last_failure();
  return {};
}

Result<> Disk::remove(const Place& place) {
  Target target = TRY(target_of(place));
  if (unlinkat(target.folder, target.path, 0) == 0) return {};
  if (errno == EISDIR && unlinkat(target.folder, target.path, AT_REMOVEDIR) == 0) return {};
  return last_failure();
}

Result<bool> Disk::lock(const File& file, Lock kind) {
  // flock() and not a record lock: those let a second handle of this process through.
  int operation = kind == Lock::Exclusive ? LOCK_EX : kind == Lock::Shared ? LOCK_SH : LOCK_UN;
  if (flock(file.number(), operation | LOCK_NB) == 0) return true;
  if (errno == EWOULDBLOCK) return false;
  return last_failure();
}

Result<size_t> read_fully(const File& file, uint64_t offset, std::span<char> buffer) {
  size_t filled = 0;
  while (filled < buffer.size()) {
    Result<size_t> count = disk().read(file, offset + filled, buffer.subspan(filled));
    if (!count && count.error().kind == ErrorKind::Interrupted) continue;
    if (!count) return count;
    if (*count == 0) break;
    filled += *count;
  }
  return filled;
}

Result<std::string> read_all(const File& file, size_t limit) {
  // One byte more than the size, so that the end is seen without a larger buffer.
  // The size is only a hint: some files claim terabytes, others nothing.
  uint64_t expected = TRY(disk().info(file)).size + 1;
  std::string content(std::min<size_t>(limit, std::clamp<uint64_t>(expected, 4096, 64 << 20)),
                      '\0');
  size_t filled = 0;
  while (true) {
    filled += TRY(read_fully(file, filled, std::span(content).subspan(filled)));
    if (filled < content.size() || filled >= limit) break;
    content.resize(std::min(limit, 2 * filled));
  }
  content.resize(filled);
  return content;
}

Result<std::string> read_file(const Place& path, size_t limit) {
  File file = TRY(disk().open(path, Open::ReadLinked));
  return read_all(file, limit);
}

Result<> write_all(const File& file, std::string_view bytes) {
  while (!bytes.empty()) {
    Result<size_t> count = disk().write(file, bytes);
    if (!count && count.error().kind == ErrorKind::Interrupted) continue;
    if (!count) return std::unexpected(std::move(count).error());
    if (*count == 0) return base::fail(ErrorKind::Other, "failed to write whole buffer");
    bytes.remove_prefix(*count);
  }
  return {};
}

Result<std::string> real_path(const std::string& path) {
  if (!is_absolute(path) || !names_local_file(path))
    return std::unexpected(base::system_error(ENOENT));
  std::unique_ptr<char, decltype(&free)> real(realpath(path.c_str(), nullptr), free);
  if (!real) return last_failure();
  return std::string(real.get());
}

Result<> create_folders(std::string_view path) {
  Result<> made = disk().create_folder(path);
  if (made) return made;
  if (made.error().kind == ErrorKind::NotFound) {
    auto parent = parent_path(path);
    if (!parent || parent->empty()) return made;
    TRY(create_folders(*parent));
    made = disk().create_folder(path);
    if (made) return made;
  }
  // Also when the disk refuses to write: what exists needs no making.
  Result<FileInfo> there = disk().info(path, Links::Follow);
  if (there && there->kind == FileKind::Folder) return {};
  return made;
}

Result<> remove_tree(const Place& place) {
  if (TRY(disk().info(place)).kind == FileKind::Folder) {
    File folder = TRY(disk().open(place, Open::Folder));
    for (const std::string& name : TRY(disk().list(folder))) TRY(remove_tree({folder, name}));
  }
  return disk().remove(place);
}

}  // namespace platform
