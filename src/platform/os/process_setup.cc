#include "platform/os/process_setup.h"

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

}  // namespace

void set_up_process() {
  std::signal(SIGPIPE, SIG_IGN);
  originals = {raise_limit(RLIMIT_STACK, wanted_stack), raise_limit(RLIMIT_NOFILE, wanted_files)};
  fill_environment();
}

const OriginalLimits& original_limits() {
  return originals;
}

}  // namespace platform
