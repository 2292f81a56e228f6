/*
 * Passes log lines to a replaceable sink, or to a default writer while none is set. One mutex
 * covers both replacing the sink and calling it, while the level is an atomic that needs no lock.
 */
#include "base/log.h"

#include <array>
#include <mutex>

#include "base/console.h"

namespace base {
namespace {

std::mutex sink_lock;
LogSink& sink() {
  static LogSink held;
  return held;
}

void write_to_stderr(LogLevel level, std::string_view target, std::string_view text) {
  // Indexed by the level's number, so the order must match LogLevel.
  static constexpr std::array names{"ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
  write_to_console(fmt::format("{} {}: {}\n", names[static_cast<size_t>(level)], target, text));
}

}  // namespace

namespace detail {
std::atomic<LogLevel> log_level{LogLevel::Warn};

void write_log(LogLevel level, std::string_view target, std::string_view text) {
  // Held while the sink runs: a sink must not call set_log_sink or write an enabled log line
  // itself, as this mutex cannot be locked twice.
  std::lock_guard lock(sink_lock);
  if (sink()) {
    sink()(level, target, text);
  } else {
    write_to_stderr(level, target, text);
  }
}
}  // namespace detail

void set_log_level(LogLevel level) {
  detail::log_level = level;
}

void set_log_sink(LogSink new_sink) {
  std::lock_guard lock(sink_lock);
  sink() = std::move(new_sink);
}

}  // namespace base
