/*
 * Turns the paths of a drop into open files, in their order, or into one text for the user. Each
 * path passes checks on its text first, then is opened through its chain of folders and compared
 * with what stood there just before. The first path that fails ends the whole drop. The info taken
 * at the open stays with the file, and has_changed() compares against it later.
 */
#include "corvel/file_drop/drop_source.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "base/byte_set.h"
#include "base/control_chars.h"
#include "base/unicode/letter_case.h"
#include "base/utf8.h"
#include "platform/os/environment.h"
#include "platform/os/guarded_open.h"

namespace corvel {

using base::Result;
using platform::disk;
using platform::FileInfo;
using platform::FileKind;
using platform::OpenedFile;

namespace {

std::unexpected<std::string> refuse(std::string text) {
  return std::unexpected(std::move(text));
}

// Serves as a marker too: check_source() compares an error's text with it, to give this refusal as
// it stands and put "Cannot open local file" before other errors.
constexpr char no_plain_file[] = "Expected a regular local file, not a device, directory or link";

std::unexpected<base::Error> no_file() {
  return base::fail(base::ErrorKind::InvalidData, no_plain_file);
}

/// Only the home folder may lie behind a link: "/home" is one on some machines.
Result<std::string> follow_home(const std::string& path) {
  const std::string home = platform::home_folder();
  // The slash keeps "/home/me2" from counting as inside "/home/me". If "/home/me" really lies at
  // "/data/me", then "/home/me/a" becomes "/data/me/a"; links further down are left as they are.
  if (home.empty() || !path.starts_with(home + "/")) return path;
  return TRY(platform::real_path(home)) + path.substr(home.size());
}

Result<OpenedFile> open_source(const std::string& path) {
  const std::string real = TRY(follow_home(path));
  const auto folders = TRY(platform::open_folder_chain(
      *platform::parent_path(real), [](const FileInfo& folder, size_t) -> Result<> {
        if (folder.kind != FileKind::Folder) return no_file();
        return {};
      }));
  const platform::Place place(folders.back(), *platform::file_name(real));
  // The kind is looked at before the open, because opening a device or a named pipe can wait or
  // have effects of its own. The name may be swapped between the two calls, so the identity is
  // compared once more afterwards.
  const FileInfo seen = TRY(disk().info(place));
  if (seen.kind != FileKind::File) return no_file();
  OpenedFile opened = TRY(platform::open_with_info(place, platform::Open::Read));
  if (opened.info.kind != FileKind::File || opened.info.identity != seen.identity) return no_file();
  return opened;
}

std::expected<DropSource, std::string> check_source(const std::string& path, DropSystem to) {
  if (!base::is_valid_utf8(path)) return refuse("File path is not valid Unicode");
  if (!path.starts_with('/') || path.starts_with("//") || base::has_control(path))
    return refuse("Expected an absolute local file path without control characters");
  const auto name = platform::file_name(path);
  if (!name || path.ends_with('/')) return refuse("Missing file name");
  if (to == DropSystem::Windows && !is_portable_component(*name)) return refuse(no_plain_file);
  auto opened = open_source(path);
  if (!opened && opened.error().text == no_plain_file) return refuse(no_plain_file);
  if (!opened)
    return refuse(fmt::format("Cannot open local file {}: {}", path, opened.error().text));
  return DropSource{path, std::string(*name), std::move(opened->file), opened->info};
}

}  // namespace

bool is_portable_component(std::string_view name) {
  constexpr base::ByteSet refused("?*:\"<>|\\");
  if (refused.is_in(name)) return false;
  // The stem ends at the first dot, so "con.txt" gives "CON". Without a dot, find() gives npos and
  // the whole name is the stem.
  const std::string stem = base::to_upper(name.substr(0, name.find('.')));
  constexpr std::array<std::string_view, 7> devices = {"CON",    "PRN",     "AUX",   "NUL",
                                                       "CONIN$", "CONOUT$", "CLOCK$"};
  if (std::ranges::count(devices, stem) > 0) return false;
  if (!stem.starts_with("COM") && !stem.starts_with("LPT")) return true;
  // What follows "COM" or "LPT" decides: "COM1" leaves "1" and is refused, "COM10" leaves "10" and
  // passes. The raised digits take two bytes each in UTF-8, so the test for a single char can't
  // catch them.
  const std::string_view port = std::string_view(stem).substr(3);
  const bool is_digit = port.size() == 1 && port[0] >= '0' && port[0] <= '9';
  return !is_digit && port != "¹" && port != "²" && port != "³";
}

Result<bool> DropSource::has_changed() const {
  // Asks the open file and not the path, so another file put at that path later makes no
  // difference here.
  const FileInfo now = TRY(disk().info(file));
  return now.identity != info.identity || now.size != info.size || now.modified != info.modified;
}

std::expected<std::vector<DropSource>, std::string> check_drop_sources(
    std::span<const std::string> paths, DropSystem to) {
  std::vector<DropSource> sources;
  std::set<std::string> names;
  for (const std::string& path : paths) {
    DropSource source = TRY(check_source(path, to));
    // Names have to differ even if the folders do, because all files go into one folder: "/x/a"
    // and "/y/a" clash. For Windows "A" and "a" clash as well.
    std::string name = to == DropSystem::Windows ? base::to_lower(source.name) : source.name;
    if (!names.insert(std::move(name)).second)
      return refuse(fmt::format("Повтор имени: {}", source.name));
    sources.push_back(std::move(source));
  }
  return sources;
}

}  // namespace corvel
