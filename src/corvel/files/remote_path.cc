/*
 * Does the arithmetic on remote paths as plain text: it normalises, joins, splits and groups them,
 * and judges whether a word looks like a file name. normalize_remote_path is the gate that the
 * joining functions end in, so what they return is absolute and free of "..", or none. Whether "\"
 * separates parts depends on the machine, which is told by a drive letter in the path or in a
 * reference path. The functions that return string views point into their arguments, so the caller
 * has to keep that text alive.
 */
#include "corvel/files/remote_path.h"

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/unicode/letters.h"
#include "base/utf8.h"

namespace corvel {

namespace {

// "/" has to come first: split_parent_name takes the first character alone for machines without
// drives.
constexpr std::string_view separators = "/\\";

// True for an empty text. Works on decoded characters, so letters outside ASCII are tested whole.
template <class Test>
bool all_characters(std::string_view text, Test test) {
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    if (!test(next.code)) return false;
    text.remove_prefix(next.length);
  }
  return true;
}

/// Is `path` the folder itself, or below it?
bool lies_in(std::string_view path, std::string_view folder) {
  // The character after the prefix matters: "/home/user" begins with "/home/u" but doesn't lie in
  // it.
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

}  // namespace

bool is_drive_path(std::string_view path) {
  return path.size() > 2 && base::is_ascii_letter(path[0]) && path[1] == ':' &&
         separators.contains(path[2]);
}

std::optional<std::string> normalize_remote_path(std::string_view path) {
  std::string plain(path);
  // The length of the root, "/" or "C:/", which ".." can't remove.
  size_t root = 1;
  if (is_drive_path(path)) {
    // Only where there are drives; elsewhere "\" is an ordinary character of a name.
    std::ranges::replace(plain, '\\', '/');
    root = 3;
  } else if (!path.starts_with('/')) {
    return std::nullopt;
  }
  std::string_view rest = std::string_view(plain).substr(root);
  // A second separator right after the root, as in "//host/x", would name another machine.
  if (rest.starts_with('/') || rest.starts_with('\\') || base::has_control(rest) ||
      (root == 3 && rest.contains(':')))
    return std::nullopt;

  std::string normalized = plain.substr(0, root);
  while (!rest.empty()) {
    std::string_view part = rest.substr(0, rest.find('/'));
    // The last part has no slash after it, so the step is capped at what is left.
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    if (part == "..") {
      // From "/a/b" this leaves "/a". From "/a" it leaves nothing, and the next line restores "/";
      // "C:/x" shrinks to "C:" and becomes "C:/" again.
      normalized.resize(std::max(normalized.rfind('/'), root - 1));
      if (normalized.size() < root) normalized += '/';
    } else if (!part.empty() && part != ".") {
      if (normalized.size() > root) normalized += '/';
      normalized += part;
    }
  }
  return normalized;
}

// "~bob/x" gives none, so callers take it for a relative path.
std::optional<std::string_view> strip_tilde_prefix(std::string_view reference,
                                                   std::string_view path) {
  if (path == "~") return "";
  if (path.starts_with("~/") || (path.starts_with("~\\") && is_drive_path(reference)))
    return path.substr(2);
  return std::nullopt;
}

std::optional<std::string> join_home_path(std::string_view folder, std::string_view relative) {
  // A single leading "\" is refused only below a drive, where it would mean the root.
  if (relative.starts_with('/') || relative.starts_with("\\\\") ||
      (relative.starts_with('\\') && is_drive_path(folder)))
    return std::nullopt;
  while (folder.ends_with('/')) folder.remove_suffix(1);
  // ".." may lead out of the folder: "/srv/app" and "../x" give "/srv/x".
  return normalize_remote_path(std::string(folder) + '/' + std::string(relative));
}

std::optional<std::string> resolve_against_cwd(std::string_view cwd, std::string_view path) {
  if (path.empty() || strip_tilde_prefix(cwd, path)) return std::nullopt;
  // An absolute path needs no folder, so it resolves even where `cwd` is empty.
  if (path.starts_with('/') || is_drive_path(path)) return normalize_remote_path(path);
  std::optional<std::string> folder = normalize_remote_path(cwd);
  return folder ? join_home_path(*folder, path) : std::nullopt;
}

ParentAndName split_parent_name(std::string_view reference, std::string_view path) {
  // With "C:/work" as reference, "src\a.cc" splits into "src\" and "a.cc"; with "/srv" it is one
  // name without a parent.
  bool has_drives = is_drive_path(path) || (!path.starts_with('/') && is_drive_path(reference));
  size_t last = path.find_last_of(has_drives ? separators : separators.substr(0, 1));
  size_t name = last == path.npos ? 0 : last + 1;
  return {path.substr(0, name), path.substr(name)};
}

std::vector<std::string_view> components_under_home(std::string_view path,
                                                    std::optional<std::string_view> home) {
  std::vector<std::string_view> folders;
  // For "/home/u/src/a.cc" and the home "/home/u" this is 7, so "/home" is skipped, and "/home/u"
  // and "/home/u/src" are listed. Neither the root nor the path itself is.
  size_t start = home && lies_in(path, *home) ? home->size() : 0;
  size_t first = path.find('/');
  if (first == path.npos) return folders;
  for (size_t at = path.find('/', first + 1); at != path.npos; at = path.find('/', at + 1)) {
    if (at >= start) folders.push_back(path.substr(0, at));
  }
  return folders;
}

std::map<std::string, std::vector<std::string>> group_paths_by_parent(
    std::string_view cwd, std::span<const std::string> tokens) {
  constexpr size_t few = 15;
  std::map<std::string, std::vector<std::string>> groups;
  if (tokens.size() <= few) return groups;
  for (const std::string& token : tokens) {
    if (!is_openable_path_token(token)) continue;
    // Words below "~" drop out here, because their folder isn't known.
    if (auto path = resolve_against_cwd(cwd, token))
      groups[path->substr(0, path->rfind('/'))].push_back(*path);
  }
  return groups;
}

// ---- What a file may be called ----

static constexpr auto names_without_extension = std::to_array<std::string_view>(
    {"LICENSE", "Gemfile", "Dockerfile", "Makefile", "Justfile", "Procfile", "Rakefile",
     "CHANGELOG", "NOTICE", "README", "Vagrantfile", "Jenkinsfile"});

/// "main.rs", but neither "x." nor "file.123".
static bool has_extension(std::string_view name) {
  constexpr size_t longest = 10;
  size_t dot = name.rfind('.');
  // A dot at the start marks a dot file, not an extension.
  if (dot == name.npos || dot == 0) return false;
  std::string_view extension = name.substr(dot + 1);
  return !extension.empty() && extension.size() <= longest && base::is_ascii_letter(extension[0]) &&
         std::ranges::all_of(extension, base::is_ascii_letter_or_digit);
}

/// ".bashrc"
static bool is_dot_file(std::string_view name) {
  return name.size() > 1 && name[0] == '.' && base::is_ascii_letter_or_digit(name[1]) &&
         all_characters(name.substr(1), [](char32_t code) {
           return base::is_letter_or_digit(code) || std::u32string_view(U"+-.@_").contains(code);
         });
}

bool is_openable_path_token(std::string_view token) {
  constexpr size_t longest = 300;
  if (token.empty() || token.size() > longest || token.contains("://") ||
      token.find_first_of("*?|<>\"") != token.npos || base::has_control(token))
    return false;
  // Both separators count, since no reference path tells which machine the word is from.
  size_t separator = token.find_last_of(separators);
  std::string_view name = separator == token.npos ? token : token.substr(separator + 1);
  if (name.empty() || name == "." || name == "..") return false;
  if (has_extension(name) || is_dot_file(name) ||
      std::ranges::count(names_without_extension, name) > 0)
    return true;
  // A name without an extension needs a folder before it and at least one letter or digit:
  // "src/main" passes, "main" and "a/--" don't.
  return separator != token.npos &&
         !all_characters(name, [](char32_t code) { return !base::is_letter_or_digit(code); });
}

}  // namespace corvel
