/*
 * Turns the path that a shell shows into an absolute place, then asks about the folders on the way
 * and the file in a single batch. The file's reply is handed on only once those folders are
 * confirmed as directories and any path it names is the one that was asked for. A path below "~"
 * costs one question before that, because the batch can't be put together until the home folder is
 * known.
 */
#include "corvel/files/resolve_path.h"

#include <algorithm>

#include "corvel/files/remote_path.h"

namespace corvel {

using Kind = StatOutcome::Kind;

/// Where the path leads; none where the text is no path.
static std::expected<std::optional<std::string>, std::string> place_of(std::string_view cwd,
                                                                       std::string_view path,
                                                                       FileQuestions& brain) {
  auto below_home = strip_tilde_prefix(cwd, path);
  if (!below_home) return resolve_against_cwd(cwd, path);
  FsReply reply = brain.ask("fs.stat", json::Object{{"path", "~"}});
  if (!reply) return std::unexpected(std::move(reply).error());
  StatOutcome home = parse_fs_stat_reply("~", reply);
  if (home.kind != Kind::Directory)
    return std::unexpected("The mux could not confirm a safe home directory.");
  return join_home_path(home.path, *below_home);
}

FsReply resolve_origin_path(std::string_view cwd, std::string_view path, FileQuestions& brain) {
  auto place = place_of(cwd, path, brain);
  if (!place) return std::unexpected(std::move(place).error());
  // The outer error means that the question about the home folder failed; the empty optional
  // inside means that the text is no path.
  if (!*place) {
    return std::unexpected(
        "The file path needs a valid absolute location on the originating host.");
  }
  const std::string& file = **place;

  const std::optional<std::string> base = normalize_remote_path(cwd);
  std::vector<std::string_view> folders = components_under_home(file, base);
  std::vector<json::Value> questions;
  for (std::string_view folder : folders) questions.push_back(json::Object{{"path", folder}});
  // The file goes last, so that replies[i] belongs to folders[i] and replies.back() to the file.
  questions.push_back(json::Object{{"path", file}, {"cwd", cwd}});
  std::vector<FsReply> replies = brain.ask_all("fs.stat", std::move(questions));
  for (size_t i = 0; i < folders.size(); ++i) {
    if (!replies[i]) return replies[i];
    if (parse_fs_stat_reply(folders[i], replies[i]).kind != Kind::Directory)
      return std::unexpected("The mux could not confirm a safe parent directory.");
  }

  FsReply& found = replies.back();
  const std::string* named = found ? found->find_string("path") : nullptr;
  // An error, or a reply without a path, goes to the caller as it is.
  if (!named) return std::move(found);
  std::string same = *named;
  // A drive path may come back as "C:\\a" for "C:/a". Elsewhere a backslash is part of a name and
  // has to match exactly.
  if (is_drive_path(file)) std::ranges::replace(same, '\\', '/');
  if (same != file) return std::unexpected("The mux resolved a different file path.");
  return std::move(found);
}

}  // namespace corvel
