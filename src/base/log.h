// The log: lines with a level and a target, the module that speaks
// ("parvex::ansi"). A line below the level in force costs one comparison.
#pragma once
#include <fmt/format.h>

#include <atomic>
#include <functional>
#include <string_view>
#include <utility>

namespace base {

enum class LogLevel { Error, Warn, Info, Debug, Trace };

using LogSink = std::function<void(LogLevel, std::string_view target, std::string_view text)>;

/// The most detailed level that is written; `Warn` until somebody sets another.
void set_log_level(LogLevel level);
/// Where lines go; an empty sink is standard error again. Called by any thread, one at a time.
void set_log_sink(LogSink sink);

namespace detail {
extern std::atomic<LogLevel> log_level;
void write_log(LogLevel level, std::string_view target, std::string_view text);
}  // namespace detail

inline bool log_enabled(LogLevel level) {
  return level <= detail::log_level.load(std::memory_order_relaxed);
}

template <class... Args>
void log(LogLevel level, std::string_view target, fmt::format_string<Args...> format,
         Args&&... args) {
  if (log_enabled(level)) {
    detail::write_log(level, target, fmt::format(format, std::forward<Args>(args)...));
  }
}

}  // namespace base
