// The log of one module, for those that write many lines:
//
//   inline constexpr base::LogTarget log{"parvex::ansi"};
//   log.debug("Ignoring unknown mode {}", mode);
//
// The question whether anybody listens is asked in line, because most such lines are about
// things that happen millions of times.
#pragma once
#include <string_view>
#include <utility>

#include "base/log.h"

namespace base {

struct LogTarget {
  std::string_view name;

  template <class... Args>
  void debug(fmt::format_string<Args...> format, Args&&... args) const {
    if (log_enabled(LogLevel::Debug)) [[unlikely]]
      log(LogLevel::Debug, name, format, std::forward<Args>(args)...);
  }

  template <class... Args>
  void trace(fmt::format_string<Args...> format, Args&&... args) const {
    if (log_enabled(LogLevel::Trace)) [[unlikely]]
      log(LogLevel::Trace, name, format, std::forward<Args>(args)...);
  }
};

}  // namespace base
