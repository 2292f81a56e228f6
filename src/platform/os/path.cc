/*
 * Classifies, splits and joins paths as text. Only absolute_path() needs the system, which tells
 * it the current folder. The functions that return views point into the caller's text, which must
 * outlive them.
 */
#include "platform/os/path.h"

#include <filesystem>

#include "base/ascii.h"

namespace platform {
namespace {

bool is_separator(char c) {
  return c == '/' || c == '\\';
}

bool begins_with_drive(std::string_view path) {
  return path.size() >= 2 && base::is_ascii_letter(path[0]) && path[1] == ':';
}

bool begins_with_share(std::string_view path) {
  return path.size() >= 2 && is_separator(path[0]) && is_separator(path[1]);
}

/// The path less the separators at its end; the root stays.
std::string_view trimmed(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return path;
}

}  // namespace

bool is_absolute(std::string_view path) {
  // "C:\dir" and "C:/dir" are absolute, but "C:dir" is not: it depends on the current folder of
  // that drive.
  return path.starts_with('/') || begins_with_share(path) ||
         (begins_with_drive(path) && path.size() > 2 && is_separator(path[2]));
}

bool names_local_file(std::string_view path) {
  // A backslash matters only at the beginning; "a\b" is an ordinary local name.
  return !path.empty() && path[0] != '\\' && !begins_with_drive(path) && !begins_with_share(path);
}

std::optional<std::string_view> parent_path(std::string_view path) {
  path = trimmed(path);
  if (path.empty() || path == "/") return std::nullopt;
  size_t slash = path.rfind('/');
  if (slash == path.npos) return "";
  // The slash is kept for trimmed() to judge: "/a" gives "/", while "/a//b" gives "/a".
  return trimmed(path.substr(0, slash + 1));
}

std::optional<std::string_view> file_name(std::string_view path) {
  path = trimmed(path);
  path.remove_prefix(path.rfind('/') + 1);  // npos + 1 is 0
  if (path.empty() || path == "..") return std::nullopt;
  return path;
}

std::string join_path(std::string_view folder, std::string_view name) {
  std::string path(folder);
  // An empty folder adds no slash, since that would turn a relative name into an absolute path.
  if (!path.empty() && !path.ends_with('/')) path += '/';
  return path += name;
}

base::Result<std::string> absolute_path(std::string_view path) {
  if (path.empty())
    return base::fail(base::ErrorKind::InvalidData, "cannot make an empty path absolute");
  if (!names_local_file(path)) return std::string(path);
  std::error_code error;
  std::filesystem::path whole = std::filesystem::absolute(path, error);
  if (error) return std::unexpected(base::system_error(error.value()));
  // Normalising "/a/b/.." leaves "/a/", so the slash at the end is cut off here.
  return std::string(trimmed(whole.lexically_normal().native()));
}

}  // namespace platform
