#include "corvel/files/fs_request.h"

#include "corvel/files/path_text.h"
#include "corvel/servers/access_guard.h"

namespace corvel {

std::optional<std::string> file_access_problem(const headless::MuxConnection& connection) {
  if (connection.is_lost()) return "Нет связи с исходным сервером.";
  if (!connection_has_access(connection)) return "На сервере не разрешено чтение файлов.";
  return std::nullopt;
}

FsReply send_fs_request(const FsRequestContext& context, std::string_view method,
                        json::Value params) {
  if (!context.is_wanted()) return std::unexpected("Viewer closed.");
  headless::MuxConnection& connection = *context.connection;
  if (auto problem = file_access_problem(connection)) return std::unexpected(*std::move(problem));
  FsReply reply =
      connection.request_text_error(method, std::move(params), std::chrono::seconds(60));
  // What was read through a connection that may not any more is not for this client.
  if (auto problem = file_access_problem(connection)) return std::unexpected(*std::move(problem));
  return reply;
}

StatOutcome parse_fs_stat_reply(std::string_view asked, const FsReply& reply) {
  if (!reply) return {};
  auto flag = [&](std::string_view key) {
    const json::Value* member = reply->find(key);
    return member ? member->boolean() : std::nullopt;
  };
  const std::string* named = reply->find_string("path");
  std::optional<std::string> path = named ? normalize_remote_path(*named) : std::nullopt;
  if (flag("safe_preview") != true || !path || (asked != "~" && asked != *path)) return {};
  std::optional<bool> exists = flag("exists");
  if (exists == false) return {StatOutcome::Kind::Missing, {}};
  const std::string* kind = reply->find_string("kind");
  if (!exists || flag("cloud") != false || !kind) return {};
  if (*kind == "file") return {StatOutcome::Kind::File, *named};
  if (*kind == "dir") return {StatOutcome::Kind::Directory, *std::move(path)};
  return {};
}

}  // namespace corvel
