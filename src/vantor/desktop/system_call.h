// For system calls that the program can live without: a failure is logged under
// the name of the calling module.
//
//   log_failure(PostMessageW(hwnd, WM_CLOSE, 0, 0));
#pragma once
#include <fmt/format.h>

#include <source_location>
#include <string_view>

#include "platform/desktop/types.h"
#include "vantor/platform/log_error.h"

namespace vantor {

/// The error of this thread's last system call. `context` says what was tried.
inline base::Error last_system_error(std::string_view context = {}) {
  base::Error error = platform::windows_error(platform::GetLastError());
  if (!context.empty()) error.text = fmt::format("{}: {}", context, error.text);
  return error;
}

inline bool log_failure(platform::BOOL succeeded, std::string_view context = {},
                        std::source_location site = std::source_location::current()) {
  if (!succeeded) log_error_with_module(last_system_error(context), site);
  return succeeded;
}

}  // namespace vantor
