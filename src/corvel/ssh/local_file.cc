/*
 * Reaches files through handles: each folder is opened inside the one above it, and the last name
 * is then looked up in the folder so opened. A folder's name that changes after it was opened no
 * longer affects the walk. The text of a path is checked before the disk is touched, because the
 * walk needs an absolute path without "..". Reading looks at a file both before and after it is
 * opened.
 */
#include "corvel/ssh/local_file.h"

#include <algorithm>
#include <ranges>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/control_chars.h"
#include "base/utf8.h"
#include "platform/os/environment.h"
#include "platform/os/guarded_open.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using platform::disk;
using platform::File;
using platform::FileInfo;
using platform::FileKind;
using platform::Open;
using platform::Place;

namespace {

/// Opens a folder, with no link on the way. Only the way to the home folder may have some, because
/// homes are moved to other disks.
Result<File> open_folder(std::string_view path) {
  if (path == "/") return disk().open(path, Open::Folder);
  // A link as the last name would be refused; with "/." after it, the link is followed and the
  // folder behind it is opened. The walk up ends here, so links above the home folder are followed
  // too.
  if (path == platform::home_folder()) return disk().open(std::string(path) + "/.", Open::Folder);
  File above = TRY(open_folder(*platform::parent_path(path)));
  return disk().open({above, *platform::file_name(path)}, Open::Folder);
}

/// The folder that holds the last name of a path, and that name.
struct Parent {
  File folder;
  // A piece of the caller's path, which must outlive it.
  std::string_view name;

  Place place() const { return {folder, name}; }
};
Result<Parent> open_parent(std::string_view path) {
  TRY(check_ssh_path(path));
  auto name = platform::file_name(path);
  if (!name) return refuse("Требуется абсолютный локальный путь SSH");
  return Parent{TRY(open_folder(*platform::parent_path(path))), *name};
}

Result<> check_ssh_file(const FileInfo& info, size_t limit) {
  if (info.kind != FileKind::File || info.size > limit)
    return refuse("Необычный или слишком большой файл SSH");
  return {};
}

bool is_agent_pipe(std::string_view path) {
  constexpr std::string_view folder = R"(\\.\pipe\)";
  return path.starts_with(folder) && path.size() > folder.size() &&
         std::ranges::all_of(path.substr(folder.size()), [](unsigned char c) {
           return base::is_ascii_letter_or_digit(c) || c == '-' || c == '.' || c == '_';
         });
}

}  // namespace

Result<> check_ssh_path(std::string_view path) {
  if (!path.starts_with('/') || path.starts_with("//"))
    return refuse("Требуется абсолютный локальный путь SSH");
  for (auto part : std::views::split(path, '/')) {
    std::string_view name(part);
    if (name == "..") return refuse("Требуется абсолютный локальный путь SSH");
    // Windows drops dots and spaces at the end of a name, so two spellings could mean one file.
    if (name != "." && (name.ends_with('.') || name.ends_with(' ')))
      return refuse("Недопустимый путь SSH");
  }
  return {};
}

Result<> check_ssh_option_path(std::string_view path, AgentPipes pipes) {
  // A pipe's path has backslashes, which are refused below, so it must pass before.
  if (pipes == AgentPipes::Allowed && is_agent_pipe(path)) return {};
  // Quotes end an option's value there; the others begin something that is replaced.
  constexpr base::ByteSet with_meaning("$%\"'\\");
  bool good = path.size() <= 4096 && base::is_valid_utf8(path) && !base::has_control(path) &&
              !with_meaning.is_in(path) && !path.ends_with('/') && check_ssh_path(path);
  if (good) return {};
  return refuse("SSH: нужен локальный абсолютный путь без подстановок");
}

Result<std::string> check_ssh_dir(const std::string& home) {
  std::string path = platform::join_path(home, ".ssh");
  Result<FileInfo> info = local_file_info(path);
  // A missing folder is good, but a failure of another kind isn't taken for one.
  bool good = info ? info->kind == FileKind::Folder : info.error().kind == ErrorKind::NotFound;
  if (good) return path;
  return refuse("SSH: нужен локальный каталог ~/.ssh без перенаправления");
}

std::string expand_home(std::string_view path, const std::string& home) {
  // A bare "~" or "~name/" stays as it is, which check_ssh_path refuses as not absolute.
  return path.starts_with("~/") ? platform::join_path(home, path.substr(2)) : std::string(path);
}

Result<FileInfo> local_file_info(std::string_view path) {
  Parent parent = TRY(open_parent(path));
  return disk().info(parent.place());
}

Result<std::string> read_ssh_file(std::string_view path, size_t limit) {
  Parent parent = TRY(open_parent(path));
  TRY(check_ssh_file(TRY(disk().info(parent.place())), limit));
  // What was opened may be another one by now.
  auto [file, info] = TRY(platform::open_with_info(parent.place(), Open::Read));
  TRY(check_ssh_file(info, limit));
  if (info.links != 1) return refuse("Файл SSH имеет несколько ссылок");
  // One byte beyond the limit shows that the file has grown since its size was read: with a limit
  // of 4, five bytes come and are refused.
  std::string text = TRY(platform::read_all(file, limit + 1));
  if (text.size() > limit || text.contains('\0')) return refuse("Недопустимый файл SSH");
  return text;
}

}  // namespace corvel
