/*
 * Appends one line with a UTC time for each traced event. The shared log is made at the first
 * event, which is also when the environment is consulted, and the file is opened by the first
 * write.
 */
#include "headless/mux/trace_log.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <algorithm>

#include "headless/paths/paths.h"
#include "platform/os/environment.h"
#include "platform/os/path.h"

namespace headless {
namespace {

/// "2026-03-07 09:05:02.042", in UTC.
std::string time_text(platform::Clock::Time time) {
  using std::chrono::milliseconds;
  // Times before 1970 count as 0, which keeps the remainder below from going negative.
  auto since_1970 =
      std::max(milliseconds(0), std::chrono::floor<milliseconds>(time.time_since_epoch()));
  std::chrono::sys_seconds seconds(std::chrono::floor<std::chrono::seconds>(since_1970));
  return fmt::format("{:%Y-%m-%d %H:%M:%S}.{:03}", fmt::gmtime(seconds.time_since_epoch().count()),
                     since_1970.count() % 1000);
}

base::Result<platform::File> open_log(const std::string& folder) {
  TRY(platform::create_folders(folder));
  return platform::disk().open(platform::join_path(folder, "trace.log"), platform::Open::Append);
}

}  // namespace

void TraceLog::write(std::string_view name, std::string_view detail) {
  if (!folder_) return;
  // The time is taken before the lock, so lines from two threads can land slightly out of order.
  std::string line = fmt::format("{} event {} {}\n", time_text(clock_.time()), name, detail);
  std::lock_guard lock(lock_);
  // Opening is tried once; after a failure later events are dropped without touching the disk
  // again.
  if (!tried_) {
    tried_ = true;
    if (auto file = open_log(*folder_)) file_ = *std::move(file);
  }
  if (file_) (void)platform::write_all(file_, line);
}

void trace_event(std::string_view name, std::string_view detail) {
  // Never destroyed: connections may still end at exit.
  static TraceLog& log = *new TraceLog(
      platform::environment_variable("ONDREL_TRACE") == "1" ? config_dir() : std::nullopt);
  log.write(name, detail);
}

}  // namespace headless
