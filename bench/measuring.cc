/*
 * Reads from Linux's /proc what a process has in use: memory from its status file, threads and
 * open files by counting the entries of a folder. A status file that can't be read, or lacks the
 * line, gives 0; a folder that can't be opened throws.
 */
#include "bench/measuring.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <thread>

namespace bench {

double median(std::vector<double> values) {
  if (values.empty()) return 0;
  std::ranges::sort(values);
  // Of an even number, the upper of the two in the middle: 1, 2, 3, 4 gives 3.
  return values[values.size() / 2];
}

/// "VmRSS" or another size that the system tells of a process.
static double megabytes(pid_t process, std::string_view what) {
  std::ifstream status(fmt::format("/proc/{}/status", process));
  for (std::string line; std::getline(status, line);) {
    // Skips the name and its colon; stod passes over the blanks and stops at the unit. The system
    // counts in 1024 bytes, so 1000 becomes 1.024 MB.
    if (line.starts_with(what)) return std::stod(line.substr(what.size() + 1)) * 1024 / 1e6;
  }
  return 0;
}

double resident_megabytes(pid_t process) {
  return megabytes(process, "VmRSS");
}
double peak_megabytes() {
  return megabytes(getpid(), "VmHWM");
}

static size_t count_files(pid_t process, std::string_view folder) {
  std::filesystem::directory_iterator files(fmt::format("/proc/{}/{}", process, folder));
  return static_cast<size_t>(std::distance(begin(files), end(files)));
}

size_t thread_count(pid_t process) {
  return count_files(process, "task");
}

std::string resources(pid_t process) {
  std::this_thread::sleep_for(std::chrono::seconds(1));
  return fmt::format("{} threads, {} open files, {:.1f} MB", thread_count(process),
                     count_files(process, "fd"), resident_megabytes(process));
}

}  // namespace bench
