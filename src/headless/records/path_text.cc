/*
 * Compares paths by their steps, without asking the file system, and writes records with paths as
 * text that is sure to be UTF-8.
 */
#include "headless/records/path_text.h"

#include <vector>

#include "base/json/write.h"
#include "base/utf8.h"

namespace headless {

/// The names between the separators; an empty first one is the root, and a
/// first "." stays.
static std::vector<std::string_view> steps(std::string_view path) {
  std::vector<std::string_view> names;
  for (size_t at = 0; at < path.size();) {
    // Without a further separator `find` returns npos, and the minimum makes that the end of the
    // path.
    size_t end = std::min(path.find('/', at), path.size());
    std::string_view name = path.substr(at, end - at);
    // The first name stays even if empty, so "/a" differs from "a". A ".." is kept as a name and
    // not resolved.
    if (at == 0 || (!name.empty() && name != ".")) names.push_back(name);
    at = end + 1;
  }
  return names;
}

bool same_path(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  // The first comparison also settles the case of two absent paths; one absent path equals none.
  return a == b || (a && b && steps(*a) == steps(*b));
}

base::Result<std::string> text_with_paths(const json::Value& record) {
  std::string text = json::write(record);
  if (!base::is_valid_utf8(text)) {
    return base::fail(base::ErrorKind::InvalidData, "path contains invalid UTF-8 characters");
  }
  return text;
}

}  // namespace headless
