/*
 * Derives a log target from the path of a source file and logs errors under it.
 */
#include "vantor/platform/log_error.h"

#include <algorithm>

#include "base/log.h"

namespace vantor {

std::string log_target_of(std::string_view file) {
  std::string path(file);
  std::ranges::replace(path, '\\', '/');
  // The last match counts: "/src/a/src/b/c.cc" gives "b::c".
  size_t folder = path.rfind("/src/");
  if (folder != path.npos) {
    path.erase(0, folder + 5);
  } else if (path.starts_with("src/")) {
    path.erase(0, 4);
  } else {
    return {};
  }
  // Without a dot `rfind` gives `npos`, and `min` turns that into the end, where nothing is
  // erased.
  path.erase(std::min(path.rfind('.'), path.size()));
  for (size_t at; (at = path.find('/')) != path.npos;) path.replace(at, 1, "::");
  return path;
}

void log_error_with_module(const base::Error& error, std::source_location site) {
  if (!base::log_enabled(base::LogLevel::Error)) return;
  base::log(base::LogLevel::Error, log_target_of(site.file_name()), "{}", error.text);
}

}  // namespace vantor
