/*
 * Finds the program's own file through /proc, the user's locale through environment variables, and
 * whether a stream is a terminal.
 */
#include "platform/os/program.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/os/environment.h"

namespace platform {

base::Result<std::string> program_path() {
  std::error_code error;
  std::string path = std::filesystem::read_symlink("/proc/self/exe", error).string();
  if (error) return std::unexpected(base::system_error(error.value()));
  // The system marks a file that was replaced since the program started.
  constexpr std::string_view mark = " (deleted)";
  if (path.ends_with(mark)) path.resize(path.size() - mark.size());
  return path;
}

std::string user_locale() {
  // The first variable that isn't empty decides, in the order of precedence that POSIX gives them.
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    std::string locale = environment_variable(name).value_or("");
    if (locale.empty()) continue;
    // Cuts off encoding and variant: "de_AT@euro" becomes "de_AT", then "de-AT" below. With
    // neither, the length stays as it is.
    locale.resize(std::min(locale.find_first_of(".@"), locale.size()));
    // Names no language, so the default is taken without asking the variables that follow.
    if (locale == "C" || locale == "POSIX") break;
    std::ranges::replace(locale, '_', '-');
    return locale;
  }
  return "en-US";
}

bool is_terminal(int stream) {
  return isatty(stream) == 1;
}

}  // namespace platform
