#include "platform/os/process_setup.h"

#include <malloc.h>

#include <algorithm>
#include <csignal>

#include "platform/os/environment.h"

namespace platform {
namespace {

constexpr rlim_t wanted_stack = 256 << 20;
constexpr rlim_t wanted_files = 1 << 16;
OriginalLimits originals;

/// Gives the limit before, if it is another one now.
std::optional<rlimit> raise_limit(int resource, rlim_t wanted) {
  rlimit limit{};
  if (getrlimit(resource, &limit) != 0) return {};
  rlimit raised{.rlim_cur = std::min(wanted, limit.rlim_max), .rlim_max = limit.rlim_max};
  if (limit.rlim_cur >= raised.rlim_cur || setrlimit(resource, &raised) != 0) return {};
  return limit;
}

/// Left alone, these limits rise with the first large block that is freed. From then on threads
/// keep the memory of files and messages that are long gone: a hundred megabytes after one file.
void give_large_blocks_back() {
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
}

}  // namespace

void set_up_process() {
  std::signal(SIGPIPE, SIG_IGN);
  originals = {raise_limit(RLIMIT_STACK, wanted_stack), raise_limit(RLIMIT_NOFILE, wanted_files)};
  give_large_blocks_back();
  fill_environment();
}

void outlive_terminal() {
  std::signal(SIGHUP, SIG_IGN);
}

const OriginalLimits& original_limits() {
  return originals;
}

}  // namespace platform
