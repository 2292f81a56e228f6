/*
 * Sets up a home for shells with an outside command and hands its variables on; furnish_home() has
 * to run before shell_environment().
 */
#include "testing/furnish_home.h"

#include <cstdio>
#include <cstdlib>

namespace testing {

void furnish_home(const std::string& folder) {
  if (std::system(("'" FURNISH_HOME "' '" + folder + "'").c_str()) != 0) {
    std::fprintf(stderr, "%s can't be furnished\n", folder.c_str());
    std::abort();
  }
  setenv("HOME", folder.c_str(), 1);
  setenv("SHELL", "/bin/bash", 1);
  setenv("LC_ALL", "C.UTF-8", 1);
}

std::vector<std::string> shell_environment() {
  std::vector<std::string> entries{"PATH=/usr/bin:/bin"};
  // All three must be set, since a null from getenv() can't be appended to a string.
  for (std::string name : {"HOME", "SHELL", "LC_ALL"})
    entries.push_back(name + "=" + getenv(name.c_str()));
  return entries;
}

}  // namespace testing
