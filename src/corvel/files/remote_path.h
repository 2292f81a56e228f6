// Paths of the machine that a terminal runs on, which need not be this one. They are text, and
// nothing here looks at a disk. Both "/srv/app" and "C:/work" are absolute.
//
// A normalised path has no empty, "." or ".." part and ends with no slash. Everything that a brain
// is asked about is normalised before.
#pragma once
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {

/// "C:\x" or "C:/x".
bool is_drive_path(std::string_view path);

/// None where the path isn't absolute, leads to another machine or holds control characters.
std::optional<std::string> normalize_remote_path(std::string_view path);

/// What follows "~/"; none where the path isn't meant from the home folder. `reference` is any
/// path of that machine: where it has drives, "~\" will do.
std::optional<std::string_view> strip_tilde_prefix(std::string_view reference,
                                                   std::string_view path);

/// A relative path below a folder, normalised.
std::optional<std::string> join_home_path(std::string_view folder, std::string_view relative);

/// What a path means in a shell that works in `cwd`. None for one below the home folder, which
/// only the brain knows.
std::optional<std::string> resolve_against_cwd(std::string_view cwd, std::string_view path);

struct ParentAndName {
  /// With the separator at its end; empty where the path has none.
  std::string_view parent;
  std::string_view name;
};
/// `reference` tells whether "\" separates the parts of a relative path.
ParentAndName split_parent_name(std::string_view reference, std::string_view path);

/// The folders on the way to a path, from the top: only those from `home` on where the path
/// lies below it.
std::vector<std::string_view> components_under_home(std::string_view path,
                                                    std::optional<std::string_view> home);

/// Where there are many tokens, the files that they may name, by their folder. Empty for 15
/// and fewer.
std::map<std::string, std::vector<std::string>> group_paths_by_parent(
    std::string_view cwd, std::span<const std::string> tokens);

/// Does a word look like the name of a file? Asked for every word of a terminal's output.
bool is_openable_path_token(std::string_view token);

}  // namespace corvel
