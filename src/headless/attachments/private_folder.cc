/*
 * Opens the paste folder by walking from the root to the home folder and checking each folder on
 * the way before the next step relies on it. The paste folder is then made and opened relative to
 * the home folder's open handle, checked through its own handle and locked. The caller gets the
 * handles of the whole way along with it.
 */
#include "headless/attachments/private_folder.h"

#include <unistd.h>

#include <cerrno>
#include <string_view>

#include "headless/attachments/attachment_store.h"
#include "platform/os/guarded_open.h"

namespace headless {

using base::Result;
using platform::disk;
using platform::File;
using platform::FileInfo;
using platform::FileKind;
using platform::Open;

namespace {

constexpr mode_t others_may_write = 0022;
constexpr mode_t sticky = 01000;

std::unexpected<base::Error> refused() {
  return std::unexpected(base::system_error(EACCES));
}

/// Others may neither swap nor rename what lies in this folder, or at least not what is ours.
bool is_safe_on_the_way(const FileInfo& folder, bool is_root, bool is_home) {
  // The root must be root's, the home folder ours, and one in between may be either's. Write
  // access for others is accepted only in between, on root's folders with the sticky bit, where
  // others can't rename what isn't theirs: /tmp with 01777 passes on the way but not as a home.
  if (folder.kind != FileKind::Folder) return false;
  const bool is_roots = folder.owner == 0;
  const bool is_ours = folder.owner == getuid();
  if (is_root ? !is_roots : !is_ours && (is_home || !is_roots)) return false;
  if ((folder.mode & others_may_write) == 0) return true;
  return !is_root && !is_home && is_roots && (folder.mode & sticky) != 0;
}

}  // namespace

Result<OpenedFolder> open_private_folder(const std::string& home) {
  // "/home" itself may be a link.
  const std::string real_home = TRY(platform::real_path(home));
  if (real_home == "/") return refused();
  bool is_root = true;
  FileInfo home_info;
  // Overwritten at each step, `home_info` ends up describing the home folder, whose volume is
  // compared below.
  auto check = [&](const FileInfo& folder, size_t left) -> Result<> {
    if (!is_safe_on_the_way(folder, std::exchange(is_root, false), left == 0)) return refused();
    home_info = folder;
    return {};
  };
  OpenedFolder opened{.way = TRY(platform::open_folder_chain(real_home, check))};
  const platform::Place place(opened.way.back(), paste_folder);
  // One that exists already is no error here; the checks on the opened folder decide about it.
  if (auto made = disk().create_folder(place);
      !made && made.error().kind != base::ErrorKind::Exists) {
    return std::unexpected(std::move(made.error()));
  }
  auto [folder, info] = TRY(platform::open_with_info(place, Open::Folder));
  const bool is_private = info.kind == FileKind::Folder && info.owner == getuid() &&
                          info.mode == 0700 && info.identity.volume == home_info.identity.volume;
  if (!is_private || !TRY(disk().lock(folder, platform::Lock::Exclusive))) return refused();
  opened.folder = std::move(folder);
  return opened;
}

bool is_private_file(const FileInfo& info) {
  // A second link would be another name for the same file, outside this folder perhaps.
  return info.kind == FileKind::File && info.owner == getuid() && info.links == 1 &&
         info.mode == 0600;
}

}  // namespace headless
