/*
 * Keeps line and column consistent, and derives from a location its folder, name, title and key.
 */
#include "corvel/viewer/location.h"

#include <fmt/format.h>

#include <algorithm>

#include "corvel/files/remote_path.h"

namespace corvel {

void ViewerLocation::set_line(std::optional<uint64_t> new_line,
                              std::optional<uint64_t> new_column) {
  // 0 becomes 1. A column without a line is dropped.
  auto from_one = [](uint64_t number) { return std::max<uint64_t>(number, 1); };
  line = new_line.transform(from_one);
  column = line ? new_column.transform(from_one) : std::nullopt;
}

std::string_view ViewerLocation::folder() const {
  return split_parent_name(cwd, path).parent;
}
std::string_view ViewerLocation::name() const {
  return split_parent_name(cwd, path).name;
}

std::string ViewerLocation::position() const {
  if (!line) return "";
  return column ? fmt::format(":{}:{}", *line, *column) : fmt::format(":{}", *line);
}

std::string ViewerLocation::title() const {
  return fmt::format("{} / {}{} — Просмотр Corvel", origin, path, position());
}

std::string ViewerLocation::file_key() const {
  // An unresolved path is joined to its folder by a NUL, so that "a" with "bc" and "ab" with "c"
  // get different keys.
  return resolve_against_cwd(cwd, path).value_or(cwd + '\0' + path);
}

}  // namespace corvel
