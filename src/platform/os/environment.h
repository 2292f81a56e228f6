// The process's environment. The rest of Corvel finds the user's folders in two
// variables, APPDATA (configuration) and USERPROFILE (home); here they are
// filled from what this system knows.
#pragma once
#include <optional>
#include <string>

namespace platform {

/// None when the variable isn't set. The text may be empty or no valid UTF-8.
std::optional<std::string> environment_variable(const char* name);

/// Sets APPDATA to the XDG configuration folder and USERPROFILE to the home
/// folder; values that are absolute local paths already stay. Called once by
/// main(), before there is a second thread.
void fill_environment();

/// `HOME`, or where that is no absolute path, what the system's user list says;
/// "" when neither knows a folder.
std::string home_folder();

}  // namespace platform
