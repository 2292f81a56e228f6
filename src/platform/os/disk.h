// The narrow seam to files: whatever Corvel does to a disk goes through disk().
//
//   File file = TRY(disk().open(path, Open::CreateNew));
//   TRY(write_all(file, bytes));
//
// Files are created for this user alone (mode 0600), folders likewise (0700).
// A text in another system's form ("C:\notes.txt") names no file: every
// operation on it answers "not found". testing/stand_in.h tells how a test fills the disk.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/descriptor.h"
#include "platform/os/path.h"

namespace platform {

using File = Descriptor;

/// Where something lies: a path, one name directly in an open folder, or an
/// open file or folder itself. Lives no longer than the call it is made for.
struct Place {
  Place(std::string path) : path(std::move(path)) {}
  Place(std::string_view path) : path(path) {}
  Place(const char* path) : path(path) {}
  Place(const File& folder, std::string_view name) : folder(&folder), path(name) {}
  Place(const File& itself) : folder(&itself) {}

  const File* folder = nullptr;
  std::string path;
};

enum class Open {
  Read,
  ReadLinked,  // like Read, through a link if the last name is one
  ReadWrite,   // created when it is missing, never emptied
  Append,      // created when it is missing
  CreateNew,   // fails when the name is taken
  Unnamed,     // a new file in the given folder that has no name until link() gives it one
  Folder,      // to look into or to open names below; needs no right to list it
};

/// A new file with the path that it was given.
struct NamedFile {
  std::string path;
  File file;
};

enum class IfExists { Replace, Refuse };
enum class Lock { Exclusive, Shared, Released };
enum class Links { Follow, Refuse };

enum class FileKind { File, Folder, Link, Socket, Other };

/// Two looks saw the same object when both numbers are equal. A folder that was
/// removed and made again has another index, though the system reuses its own.
struct FileIdentity {
  uint64_t volume = 0;
  uint64_t index = 0;
  friend bool operator==(const FileIdentity&, const FileIdentity&) = default;
};

struct FileInfo {
  using Time = std::chrono::sys_time<std::chrono::nanoseconds>;

  FileKind kind = FileKind::Other;
  uint64_t size = 0;
  uid_t owner = 0;
  /// Permission bits with set-id and sticky bits: 0700, 01777.
  mode_t mode = 0;
  unsigned links = 0;
  Time modified;
  /// The last change of the content or of anything told here.
  Time changed;
  FileIdentity identity;
};

class Disk {
 public:
  static std::atomic<Disk*> in_force;

  constexpr Disk() = default;
  virtual ~Disk() = default;

  /// Never waits for a device or a pipe, and follows a link as the last name
  /// only for `ReadLinked`.
  virtual base::Result<File> open(const Place& place, Open how);
  /// Up to `buffer.size()` bytes from `offset` on; 0 at the end.
  virtual base::Result<size_t> read(const File& file, uint64_t offset, std::span<char> buffer);
  /// May take fewer bytes than given; use write_all().
  virtual base::Result<size_t> write(const File& file, std::string_view bytes);
  /// Waits until the content is safe on the disk.
  virtual base::Result<> sync(const File& file);

  /// What a link says about itself, unless it is followed.
  virtual base::Result<FileInfo> info(const Place& place, Links links = Links::Refuse);
  /// The names in a folder, without "." and "..", in the system's order.
  virtual base::Result<std::vector<std::string>> list(const Place& folder);

  virtual base::Result<> create_folder(const Place& place);
  virtual base::Result<> rename(const Place& from, const Place& to, IfExists existing);
  /// Names an open file that has no name; fails when the name is taken.
  virtual base::Result<> link(const File& unnamed, const Place& place);
  /// A file, a link itself, or an empty folder.
  virtual base::Result<> remove(const Place& place);

  /// Tries once: false when another holder has it, also one in this process.
  /// The lock ends with `Lock::Released` or when the file is closed.
  virtual base::Result<bool> lock(const File& file, Lock kind);
};

/// The disk in force: the real one, unless a test stands in.
inline Disk& disk() {
  return *Disk::in_force;
}

/// Reads from `offset` on until the buffer is full or the file ends, and tells how much it was.
base::Result<size_t> read_fully(const File& file, uint64_t offset, std::span<char> buffer);
/// Up to `limit` bytes from the start; more may follow when exactly `limit` came.
base::Result<std::string> read_all(const File& file,
                                   size_t limit = std::numeric_limits<size_t>::max());
/// The content of the file at `path`, through links.
base::Result<std::string> read_file(const Place& path,
                                    size_t limit = std::numeric_limits<size_t>::max());
base::Result<> write_all(const File& file, std::string_view bytes);

/// The path of what is there, with every link on the way followed.
base::Result<std::string> real_path(const std::string& path);

/// Makes a folder and every missing one above it. One that exists is fine.
base::Result<> create_folders(std::string_view path);
/// Removes a folder with everything in it, or a file. Links are not followed.
base::Result<> remove_tree(const Place& place);

}  // namespace platform
