/*
 * Finds the home folder first, because the configuration folder falls back to ".config" in it, and
 * passes both to fill(), which leaves a usable value alone and never writes an empty one.
 */
#include "platform/os/environment.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/os/path.h"

namespace platform {
namespace {

bool is_local_folder(const std::optional<std::string>& path) {
  return path && is_absolute(*path) && names_local_file(*path);
}

void fill(const char* name, const std::string& value) {
  if (!is_local_folder(environment_variable(name)) && !value.empty())
    setenv(name, value.c_str(), 1);
}

}  // namespace

std::optional<std::string> environment_variable(const char* name) {
  const char* value = std::getenv(name);
  if (!value) return std::nullopt;
  return value;
}

void fill_environment() {
  std::string home = home_folder();
  auto configuration = environment_variable("XDG_CONFIG_HOME");
  // A relative XDG_CONFIG_HOME such as "conf" counts as unset: with the home "/home/me" the result
  // is "/home/me/.config".
  if (!is_local_folder(configuration))
    configuration = home.empty() ? "" : join_path(home, ".config");
  fill("APPDATA", *configuration);
  fill("USERPROFILE", home);
}

std::string home_folder() {
  auto home = environment_variable("HOME");
  if (is_local_folder(home)) return *home;
  const passwd* user = getpwuid(getuid());
  return user && user->pw_dir ? user->pw_dir : "";
}

}  // namespace platform
