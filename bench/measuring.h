// What the programs that measure have in common.
#pragma once
#include <unistd.h>

#include <chrono>
#include <source_location>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/fatal.h"
#include "base/result.h"

namespace bench {

/// For whatever has to work before there is anything to measure. If it doesn't, the program ends.
template <class T>
T must(base::Result<T> result, std::source_location place = std::source_location::current()) {
  if (!result) base::fatal("{}:{}: {}", place.file_name(), place.line(), result.error().text);
  if constexpr (!std::is_void_v<T>) return *std::move(result);
}

/// In milliseconds.
inline double time_since(std::chrono::steady_clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin)
      .count();
}

/// 0 where there are no values.
double median(std::vector<double> values);

// ---- What a process has in use ----

double resident_megabytes(pid_t process = getpid());
/// The most that this process has had.
double peak_megabytes();
size_t thread_count(pid_t process = getpid());
/// "21 threads, 60 open files, 130.1 MB", once threads that are at their end are gone.
std::string resources(pid_t process = getpid());

}  // namespace bench
