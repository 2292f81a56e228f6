// Stops the process at a broken promise: something that only a bug can cause.
// Works the same in every build. What the world can cause is a base::Result.
#pragma once
#include <fmt/format.h>

#include <string_view>
#include <utility>

namespace base {

/// Prints the message and a line feed to standard error, then aborts.
[[noreturn]] void fatal(std::string_view message);

template <class First, class... Rest>
[[noreturn]] void fatal(fmt::format_string<First, Rest...> format, First&& first, Rest&&... rest) {
  fatal(std::string_view(
      fmt::format(format, std::forward<First>(first), std::forward<Rest>(rest)...)));
}

}  // namespace base
