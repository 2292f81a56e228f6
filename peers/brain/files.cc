#include "peers/brain/files.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/base64.h"
#include "mux_proto/frame.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/guarded_open.h"

namespace brain {
namespace {

using base::Result;
using platform::FileInfo;

/// So many bytes of a file fit into a message, as text.
constexpr uint64_t largest_transfer = 16 << 20;

Answer refuse_file(const base::Error& error) {
  return refuse("failed", error.text);
}

Result<std::string> path_in(const json::Value& params) {
  const std::string* path = params.find_string("path");
  if (path && *path == "~") return platform::home_folder();
  if (path && platform::is_absolute(*path)) return platform::absolute_path(*path);
  return base::fail(base::ErrorKind::InvalidData, "the path is not absolute");
}

std::string_view name_of(platform::FileKind kind) {
  switch (kind) {
    case platform::FileKind::File: return "file";
    case platform::FileKind::Folder: return "dir";
    case platform::FileKind::Link: return "link";
    default: return "other";
  }
}

Answer stat(const json::Value& params) {
  Result<std::string> path = path_in(params);
  if (!path) return refuse_file(path.error());
  json::Value reply = json::Object{{"safe_preview", true}, {"path", *path}, {"cloud", false}};
  Result<FileInfo> info = platform::disk().info(*path);
  if (!info && info.error().kind != base::ErrorKind::NotFound && info.error().number != ENOTDIR) {
    return refuse_file(info.error());
  }
  reply.set("exists", info.has_value());
  if (info) {
    reply.set("kind", name_of(info->kind));
    reply.set("size", info->size);
  }
  return reply;
}

/// Opens a regular file, and through no link.
Result<platform::OpenedFile> open_file(const std::string& path) {
  auto name = platform::file_name(path);
  if (!name) return std::unexpected(base::system_error(EISDIR));
  auto any_folder = [](const FileInfo&, size_t) { return Result<>(); };
  auto folders = TRY(platform::open_folder_chain(*platform::parent_path(path), any_folder));
  auto opened = TRY(platform::open_with_info({folders.back(), *name}, platform::Open::Read));
  if (opened.info.kind == platform::FileKind::File) return opened;
  return base::fail(base::ErrorKind::InvalidData, "not a regular file");
}

/// The start of a file.
Answer read(const json::Value& params) {
  auto content = [&]() -> Result<json::Value> {
    auto [file, info] = TRY(open_file(TRY(path_in(params))));
    const json::Value* wanted = params.find("limit");
    uint64_t limit = wanted ? wanted->u64().value_or(0) : 0;
    limit = std::min({limit, info.size, largest_transfer});
    std::string bytes = TRY(platform::read_all(file, limit));
    return json::Object{{"safe_preview", true},
                        {"size", info.size},
                        {"truncated", bytes.size() < info.size},
                        {"data", base::encode_base64(bytes)}};
  }();
  if (!content) return refuse_file(content.error());
  return *std::move(content);
}

struct FileVerb {
  std::string_view name;
  Answer (*answer)(const json::Value& params);
};
constexpr std::array file_verbs = {FileVerb{"fs.stat", stat}, FileVerb{"fs.preview", read},
                                   FileVerb{"fs.read", read}};

}  // namespace

bool is_file_request(std::string_view method) {
  return std::ranges::count(file_verbs, method, &FileVerb::name) > 0;
}

Answer answer_file_request(std::string_view method, const json::Value& params) {
  return std::ranges::find(file_verbs, method, &FileVerb::name)->answer(params);
}

}  // namespace brain
