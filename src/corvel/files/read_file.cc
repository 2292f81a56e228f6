/*
 * Loads a remote file in up to three stages: resolve and check it, fetch its first 64 KiB, then
 * fetch the whole of it if that is allowed and needed. The size from the first stage is the
 * measure for the later replies, so a file that changes its size on the way becomes an error
 * instead of a mixture. The class by name can refuse a large file before any bytes move, and the
 * class by content decides again once the start is there. Each stage returns either its value or a
 * text for the user, and the first such text ends the work.
 */
#include "corvel/files/read_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/base64.h"
#include "corvel/files/resolve_path.h"

namespace corvel {

namespace {

// A file of up to 65536 bytes comes whole with the preview and needs no fs.read.
constexpr uint64_t preview_size = 64 << 10;

/// A value or a text for the user.
template <class T>
using Fetched = std::expected<T, std::string>;

// A member that is absent or no boolean gives none, which equals neither true nor false. Callers
// compare with the value they need, so an unclear reply fails the check.
std::optional<bool> flag(const json::Value& reply, std::string_view key) {
  const json::Value* member = reply.find(key);
  return member ? member->boolean() : std::nullopt;
}
std::optional<uint64_t> size_in(const json::Value& reply) {
  const json::Value* member = reply.find("size");
  return member ? member->u64() : std::nullopt;
}

Fetched<std::string> decode_fs_data(const json::Value& reply, uint64_t limit) {
  const std::string* text = reply.find_string("data");
  if (!text) return std::unexpected("The mux omitted the file bytes.");
  constexpr char too_much[] = "The mux returned more data than requested.";
  // Checked before decoding, so that an oversized text costs no more work. A limit of 65536 allows
  // 65538 / 3 * 4 = 87384 characters.
  if (text->size() > (limit + 2) / 3 * 4) return std::unexpected(too_much);
  auto bytes = base::decode_base64(*text);
  if (!bytes) return std::unexpected("The mux returned invalid base64 file bytes.");
  // Base64 comes in groups of three bytes: a limit of 4 lets 8 characters pass above, and they can
  // hold 6 bytes.
  if (bytes->size() > limit) return std::unexpected(too_much);
  return *std::move(bytes);
}

struct FoundFile {
  std::string path;
  uint64_t size = 0;
};

Fetched<FoundFile> find_file(const FileToRead& file, FileQuestions& brain) {
  FsReply reply = resolve_origin_path(file.cwd, file.path, brain);
  auto has_ending = [&] {
    // A path shorter than the ending is compared whole; without the minimum the subtraction would
    // wrap around.
    const size_t length = std::min<size_t>(file.path.size(), 3);
    return base::to_ascii_lower(file.path.substr(file.path.size() - length)) == ".md";
  };
  // The second try needs a clear "not there" from the first. An error or a vague reply is reported
  // as it is.
  if (reply && file.may_lack_ending && !has_ending() && flag(*reply, "exists") == false &&
      flag(*reply, "safe_preview") == true)
    reply = resolve_origin_path(file.cwd, file.path + ".md", brain);
  if (!reply) return std::unexpected(std::move(reply).error());

  if (flag(*reply, "exists") != true)
    return std::unexpected("This file was not found on the originating host.");
  if (flag(*reply, "safe_preview") != true) {
    return std::unexpected(
        "This mux does not advertise safe file previews. No contents were read.");
  }
  const std::string* kind = reply->find_string("kind");
  // "cloud" has to be false in so many words; a reply without it is refused too.
  if (!kind || *kind != "file" || flag(*reply, "cloud") != false) {
    return std::unexpected(
        "Only regular files are previewed. Links, directories, cloud placeholders and devices are "
        "not opened.");
  }
  const std::string* path = reply->find_string("path");
  if (!path) return std::unexpected("The mux did not resolve the path.");
  std::optional<uint64_t> size = size_in(*reply);
  if (!size) return std::unexpected("The mux did not report a file size.");
  return FoundFile{*path, *size};
}

/// Why a file isn't fetched that is too large, and of no use in part.
std::optional<std::string> size_problem(uint64_t size, FileClass by_name) {
  // Exactly 16 MiB still passes. Larger files of the classes not named below pass as well, because
  // their start alone is of use.
  if (size <= largest_whole_file) return std::nullopt;
  std::string_view name;
  switch (by_name) {
    case FileClass::Binary:
      return fmt::format(
          "{} · Binary file exceeds the 16 MiB transfer limit. Nothing was downloaded.",
          format_file_size(size));
    case FileClass::SvgSource: name = "svg source"; break;
    case FileClass::Image: name = "image"; break;
    case FileClass::Video: name = "video"; break;
    default: return std::nullopt;
  }
  return fmt::format("{} · This {} exceeds the 16 MiB mux transfer limit. Nothing was downloaded.",
                     format_file_size(size), name);
}

Fetched<std::string> fetch_start(const FoundFile& file, FileQuestions& brain) {
  FsReply reply =
      brain.ask("fs.preview", json::Object{{"path", file.path}, {"limit", preview_size}});
  if (!reply) return std::unexpected(std::move(reply).error());
  if (flag(*reply, "safe_preview") != true)
    return std::unexpected("The mux could not confirm a safe preview.");
  Fetched<std::string> start = decode_fs_data(*reply, preview_size);
  if (!start) return start;
  // For 100000 bytes the start must be 65536 long and "truncated" true; for 6 bytes it must be 6
  // long and "truncated" false. A missing flag fails in both cases.
  if (size_in(*reply) != file.size || start->size() != std::min(file.size, preview_size) ||
      flag(*reply, "truncated") != (start->size() < file.size)) {
    return std::unexpected(
        "The file changed size or the mux returned an inconsistent prefix. Reopen the file to "
        "retry.");
  }
  return start;
}

Fetched<std::string> fetch_all(const FoundFile& file, std::string_view start,
                               FileQuestions& brain) {
  FsReply reply = brain.ask("fs.read", json::Object{{"path", file.path}, {"limit", file.size}});
  if (!reply) return std::unexpected(std::move(reply).error());
  Fetched<std::string> bytes = decode_fs_data(*reply, file.size);
  if (!bytes) return bytes;
  // Comparing the start catches a file that was rewritten at the same size, as far as its first 64
  // KiB differ.
  if (size_in(*reply) != file.size || bytes->size() != file.size || !bytes->starts_with(start))
    return std::unexpected("The file changed during the read. Reopen it to retry.");
  return bytes;
}

}  // namespace

std::expected<LoadedFile, std::string> read_origin_file(const FileToRead& file,
                                                        FileQuestions& brain) {
  Fetched<FoundFile> found = find_file(file, brain);
  if (!found) return std::unexpected(std::move(found).error());
  // Uses the resolved path, so an ending that find_file added counts.
  const FileClass by_name = class_by_name(found->path);
  if (auto problem = size_problem(found->size, by_name)) return std::unexpected(*problem);

  Fetched<std::string> bytes = fetch_start(*found, brain);
  if (!bytes) return std::unexpected(std::move(bytes).error());
  const FileClass file_class = classify_content(by_name, *bytes);
  const bool is_large = found->size > largest_whole_file;
  const bool is_text = file_class != FileClass::Image && file_class != FileClass::Video &&
                       file_class != FileClass::Binary;
  // A large file that passed by its name can still turn out to be binary by its content.
  if (is_large && !is_text) {
    return std::unexpected(
        fmt::format("{} · Not a text preview. The rest of the file was not downloaded.",
                    format_file_size(found->size)));
  }
  if (!is_large && bytes->size() < found->size) {
    // The old bytes are viewed during the call and replaced only after it has returned.
    bytes = fetch_all(*found, *bytes, brain);
    if (!bytes) return std::unexpected(std::move(bytes).error());
  }
  return LoadedFile{std::move(found->path), *std::move(bytes), found->size, is_large, file_class};
}

}  // namespace corvel
