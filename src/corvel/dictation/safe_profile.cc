#include "corvel/dictation/safe_profile.h"

#include <utility>

#include "corvel/ssh/local_file.h"
#include "platform/os/guarded_open.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::disk;
using platform::FileKind;
using platform::Open;

namespace {

std::unexpected<base::Error> unsafe_path() {
  return base::fail(ErrorKind::Other, "Небезопасный путь профиля диктовки");
}

/// Opens the folder at this path itself, not one behind a link.
Result<SafeProfileDir> open_folder(std::string path) {
  auto [folder, info] = TRY(platform::open_with_info(path, Open::Folder));
  if (info.kind != FileKind::Folder) return unsafe_path();
  return SafeProfileDir{std::move(path), info.identity, std::move(folder)};
}

}  // namespace

Result<std::optional<SafeProfileDir>> open_safe_profile_dir(const std::string& path,
                                                            IfNoProfile missing) {
  TRY(check_ssh_path(path));  // the rules for paths are the same
  // The folder itself, or one above it, may be a link: homes are moved to other disks.
  auto real = platform::real_path(path);
  if (!real && real.error().kind == ErrorKind::NotFound) {
    if (missing == IfNoProfile::Accept) return std::nullopt;
    TRY(platform::create_folders(path));
    real = platform::real_path(path);
  }
  return TRY(open_folder(TRY(std::move(real))));
}

Result<std::optional<SafeProfileFile>> open_profile_file(const SafeProfileDir& dir,
                                                         std::string_view name) {
  const platform::Place place(dir.folder, name);
  auto found = disk().info(place);
  if (!found && found.error().kind == ErrorKind::NotFound) return std::nullopt;
  if (TRY(std::move(found)).kind != FileKind::File) return unsafe_path();
  auto [file, info] = TRY(platform::open_with_info(place, Open::Read));
  if (info.kind != FileKind::File || info.links != 1 || !is_still_there(dir)) return unsafe_path();
  return SafeProfileFile{std::move(file), info.identity};
}

bool is_still_there(const SafeProfileDir& dir) {
  auto info = disk().info(dir.path);
  return info && info->kind == FileKind::Folder && info->identity == dir.identity;
}

}  // namespace corvel
