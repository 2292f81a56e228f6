#include "headless/attachments/local_image_store.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <vector>

#include "headless/attachments/private_folder.h"
#include "platform/os/random.h"

namespace headless {

using base::ErrorKind;
using base::Result;
using platform::disk;
using platform::File;
using platform::FileInfo;
using platform::Open;

namespace {

using namespace std::string_view_literals;

constexpr std::string_view png_end = "\0\0\0\0IEND\xAE\x42\x60\x82"sv;
/// No PNG file is shorter.
constexpr uint64_t shortest_png = 45;

constexpr size_t most_entries = 1024;
constexpr uint64_t most_bytes = 256 << 20;
constexpr std::chrono::days lifetime{7};
constexpr size_t piece_size = 128 << 10;

std::unexpected<base::Error> unavailable() {
  return base::fail(ErrorKind::Other, "Private image attachment storage unavailable");
}

std::unexpected<base::Error> full() {
  return base::fail(ErrorKind::DiskFull, "Image attachment storage is full");
}

Result<> check(const StillWanted& still_wanted) {
  if (still_wanted()) return {};
  return base::fail(ErrorKind::Interrupted, "Image attachment cancelled");
}

// ---- Room for another one ----

enum class OwnFile { No, Part, Picture };

/// Unfinished pictures have names of their own.
OwnFile kind_of(std::string_view name) {
  if (name.ends_with(".png") && is_paste_receipt(name.substr(0, name.size() - 4)))
    return OwnFile::Picture;
  const bool is_part = name.starts_with('.') && name.ends_with(".part") &&
                       is_paste_receipt(name.substr(1, name.size() - 6));
  return is_part ? OwnFile::Part : OwnFile::No;
}

Result<std::string> read_at(const File& file, uint64_t offset, size_t size) {
  std::string bytes(size, '\0');
  Result<size_t> count = read_fully(file, offset, bytes);
  if (!count) return unavailable();
  bytes.resize(*count);
  return bytes;
}

struct Entry {
  std::string name;
  FileInfo info;
};

/// Is it really a picture of ours, or what is left of one? Whatever else has such a name stays.
Result<bool> may_remove(const File& folder, const Entry& entry) {
  Result<File> file = disk().open({folder, entry.name}, Open::Read);
  if (!file) return false;
  Result<FileInfo> now = disk().info(*file);
  if (!now) return unavailable();
  if (!is_private_file(*now) || now->size != entry.info.size ||
      now->modified != entry.info.modified) {
    return false;
  }
  const size_t start_size = std::min<uint64_t>(now->size, png_start.size());
  if (TRY(read_at(*file, 0, start_size)) != png_start.substr(0, start_size)) return false;
  if (kind_of(entry.name) == OwnFile::Part) return true;
  return now->size >= shortest_png &&
         TRY(read_at(*file, now->size - png_end.size(), png_end.size())) == png_end;
}

Result<std::vector<Entry>> list_entries(const File& folder) {
  Result<std::vector<std::string>> names = disk().list(folder);
  if (!names) {
    if (names.error().kind == ErrorKind::DiskFull) return full();
    return unavailable();
  }
  if (names->size() > most_entries) return full();
  std::vector<Entry> entries;
  for (std::string& name : *names) {
    Result<FileInfo> info = disk().info({folder, name});
    if (!info) return unavailable();
    entries.push_back({std::move(name), *info});
  }
  return entries;
}

Result<> make_room(const File& folder, uint64_t size, const StillWanted& still_wanted) {
  const auto oldest = std::chrono::system_clock::now() - lifetime;
  size_t count = 0;
  uint64_t total = 0;
  for (const Entry& entry : TRY(list_entries(folder))) {
    if (entry.info.modified <= oldest && kind_of(entry.name) != OwnFile::No) {
      TRY(check(still_wanted));
      if (TRY(may_remove(folder, entry))) {
        if (!disk().remove({folder, entry.name})) return unavailable();
        continue;
      }
    }
    ++count;
    total += entry.info.size;
  }
  if (count >= most_entries || size > most_bytes || total > most_bytes - size) return full();
  return {};
}

// ---- Writing ----

/// A picture while it is written. The file is gone again unless it gets its final name.
class PartFile {
 public:
  static Result<PartFile> create_part_file(const File& folder, const std::string& receipt) {
    PartFile part(folder, receipt);
    Result<File> file = disk().open({folder, part.name_}, Open::CreateNew);
    if (!file) return unavailable();
    part.file_ = *std::move(file);
    Result<FileInfo> info = disk().info(part.file_);
    if (!info || !is_private_file(*info)) return unavailable();
    return part;
  }
  PartFile(PartFile&&) = default;
  ~PartFile() {
    if (file_) (void)disk().remove({folder_, name_});
  }

  Result<> write(std::string_view png, const StillWanted& still_wanted) {
    for (; !png.empty(); png.remove_prefix(std::min(piece_size, png.size()))) {
      TRY(check(still_wanted));
      if (!write_all(file_, png.substr(0, piece_size))) return unavailable();
    }
    if (!disk().sync(file_)) return unavailable();
    return {};
  }

  Result<> commit_part_file() {
    auto named =
        disk().rename({folder_, name_}, {folder_, receipt_ + ".png"}, platform::IfExists::Refuse);
    if (!named) return unavailable();
    file_ = {};
    return {};
  }

 private:
  PartFile(const File& folder, const std::string& receipt)
      : folder_(folder), receipt_(receipt), name_(fmt::format(".{}.part", receipt)) {}

  const File& folder_;
  std::string receipt_;
  std::string name_;
  File file_;
};

}  // namespace

Result<std::string> LocalImageStore::store(uint32_t, std::string_view png,
                                           const StillWanted& still_wanted) {
  TRY(check(still_wanted));
  if (!home_) return unavailable();
  Result<std::string> receipt = platform::random_hex(16);
  if (!receipt) return base::fail(ErrorKind::Other, "No system randomness");
  Result<OpenedFolder> opened = open_private_folder(*home_);
  if (!opened) return unavailable();

  TRY(make_room(opened->folder, png.size(), still_wanted));
  TRY(check(still_wanted));
  PartFile part = TRY(PartFile::create_part_file(opened->folder, *receipt));
  TRY(part.write(png, still_wanted));
  TRY(check(still_wanted));
  TRY(part.commit_part_file());
  TRY(check(still_wanted));
  return receipt;
}

}  // namespace headless
