/*
 * Walks a path from the root, one folder at a time, and looks at each folder both before and after
 * opening it. Each name is looked up below the folder opened just before, so renaming a parent
 * midway can't redirect the walk.
 */
#include "platform/os/guarded_open.h"

#include <cerrno>
#include <string>

namespace platform {

using base::Result;

namespace {

std::vector<std::string_view> names_in(std::string_view path) {
  std::vector<std::string_view> names;
  while (!path.empty()) {
    size_t end = std::min(path.find('/'), path.size());
    // Doubled and trailing slashes give empty names, which are dropped: "/a//b/" yields "a" and
    // "b".
    if (end > 0) names.push_back(path.substr(0, end));
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return names;
}

std::unexpected<base::Error> refused() {
  return std::unexpected(base::system_error(EACCES));
}

}  // namespace

Result<OpenedFile> open_with_info(const Place& place, Open how) {
  File file = TRY(disk().open(place, how));
  FileInfo info = TRY(disk().info(file));
  return OpenedFile{std::move(file), info};
}

Result<std::vector<File>> open_folder_chain(std::string_view path, const FolderCheck& check) {
  if (!is_absolute(path)) return refused();
  if (!names_local_file(path)) return std::unexpected(base::system_error(ENOENT));
  std::vector<std::string_view> names = names_in(path);
  std::vector<File> folders;
  // Depth 0 is the root, so "/a/b" opens three folders, with 2, 1 and 0 left.
  for (size_t depth = 0; depth <= names.size(); ++depth) {
    if (depth > 0 && (names[depth - 1] == "." || names[depth - 1] == "..")) return refused();
    Place place = depth == 0 ? Place("/") : Place(folders.back(), names[depth - 1]);
    FileInfo seen = TRY(disk().info(place));
    TRY(check(seen, names.size() - depth));
    OpenedFile opened = TRY(open_with_info(place, Open::Folder));
    // The check judged what was seen, and that says nothing about a different folder.
    if (opened.info.identity != seen.identity) return refused();
    folders.push_back(std::move(opened.file));
  }
  return folders;
}

}  // namespace platform
