/*
 * Reads release files below a folder, and single files that may change while they are read. The
 * folder source splits a path into plain names, opens them one inside the other, and gives either
 * a whole small file or a function that reads on from where it stopped. read_bounded_file works on
 * a path of its own instead: it looks at the file, reads it within a limit, and compares the
 * length with what it saw first.
 */
#include "headless/release/source.h"

#include <algorithm>
#include <array>
#include <vector>

#include "headless/release/messages.h"

namespace headless {

using base::ErrorKind;
using base::Result;
using platform::disk;
using platform::File;
using platform::FileKind;
using platform::Open;

namespace {

std::unexpected<base::Error> no_such_file() {
  return base::fail(ErrorKind::NotFound, "there is no such release file");
}

/// The folders of a path and its file. None where one of them isn't a plain name.
std::optional<std::vector<std::string_view>> plain_names(std::string_view path) {
  std::vector<std::string_view> names;
  while (!path.empty()) {
    const size_t end = std::min(path.find('/'), path.size());
    const std::string_view name = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));
    // Doubled and leading slashes don't matter: "/0.5.57//SHA256SUMS" gives "0.5.57" and
    // "SHA256SUMS". A path of slashes alone has no names and is refused below.
    if (name.empty()) continue;
    if (name == "." || name == ".." || name.contains('\\') || name.contains('\0'))
      return std::nullopt;
    names.push_back(name);
  }
  if (names.empty()) return std::nullopt;
  return names;
}

class FolderReleaseSource final : public ReleaseSource {
 public:
  explicit FolderReleaseSource(std::string folder) : folder_(std::move(folder)) {}

  Result<std::string> read_small(std::string_view path) const override {
    const File file = TRY(open_file(path));
    // One byte beyond the limit is asked for, to tell a file of exactly 65,536 bytes from a longer
    // one.
    std::string bytes = TRY(platform::read_all(file, largest_small_file + 1));
    if (bytes.size() > largest_small_file)
      return base::fail(ErrorKind::TooLarge, "the release file is too long");
    return bytes;
  }

  Result<ReleaseFile> open(std::string_view path) const override {
    File file = TRY(open_file(path));
    const uint64_t length = TRY(disk().info(file)).size;
    // std::function needs something that can be copied. Copies share this open file, but each
    // counts its own offset, which moves only after a successful read.
    auto shared = std::make_shared<File>(std::move(file));
    return ReleaseFile{length, [shared, offset = uint64_t{0}](std::span<char> buffer) mutable {
                         Result<size_t> count = disk().read(*shared, offset, buffer);
                         if (count) offset += *count;
                         return count;
                       }};
  }

 private:
  /// Opens each name in the folder before it, so that nothing can be exchanged on the way.
  Result<File> open_file(std::string_view path) const {
    const auto names = plain_names(path);
    if (!names) return no_such_file();
    // Links are resolved for the folder itself only; from here on each name is opened relative to
    // the folder already held open.
    File at = TRY(disk().open(TRY(platform::real_path(folder_)), Open::Folder));
    for (size_t i = 0; i + 1 < names->size(); ++i)
      at = TRY(disk().open({at, (*names)[i]}, Open::Folder));
    File file = TRY(disk().open({at, names->back()}, Open::Read));
    // Asks the opened file, not its path, so the answer is about what will be read.
    if (TRY(disk().info(file)).kind != FileKind::File) return no_such_file();
    return file;
  }

  const std::string folder_;
};

}  // namespace

std::unique_ptr<ReleaseSource> folder_release_source(std::string folder) {
  return std::make_unique<FolderReleaseSource>(std::move(folder));
}

Result<platform::FileInfo> no_link_metadata(const std::string& path) {
  auto info = disk().info(path);
  if (!info || info->kind == FileKind::Link) return release_error(unsafe_file);
  return info;
}

Result<std::string> read_bounded_file(const std::string& path, size_t limit,
                                      const std::stop_token& stop) {
  const platform::FileInfo before = TRY(no_link_metadata(path));
  if (before.kind != FileKind::File || before.size > limit) return release_error(unsafe_file);
  auto file = disk().open(path, Open::Read);
  if (!file) return release_error(unsafe_file);

  std::string bytes;
  std::array<char, 32'768> buffer;
  while (true) {
    TRY(check_not_cancelled(stop));
    // The bytes read so far are also the offset of the next read.
    auto count = disk().read(*file, bytes.size(), buffer);
    if (!count) return release_error(unsafe_file);
    if (*count == 0) break;
    bytes.append(buffer.data(), *count);
    // Checked again although the size was known, because the file may grow meanwhile. At most one
    // buffer is held beyond the limit.
    if (bytes.size() > limit) return release_error(wrong_file_size);
  }
  // Catches a file that shrank, or grew within the limit.
  if (bytes.size() != before.size) return release_error(wrong_file_size);
  return bytes;
}

}  // namespace headless
