#include "platform/os/process_setup.h"

#include <malloc.h>

#include <csignal>
#include <optional>

#include "platform/os/environment.h"

namespace platform {
namespace {

constexpr rlim_t wanted_stack = 256 << 20;
std::optional<rlimit> stack_limit_before;

void raise_stack_limit() {
  rlimit limit{};
  if (getrlimit(RLIMIT_STACK, &limit) != 0 || limit.rlim_cur >= wanted_stack) return;
  rlimit raised{.rlim_cur = std::min(wanted_stack, limit.rlim_max), .rlim_max = limit.rlim_max};
  if (setrlimit(RLIMIT_STACK, &raised) == 0) stack_limit_before = limit;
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
  raise_stack_limit();
  give_large_blocks_back();
  fill_environment();
}

const rlimit* original_stack_limit() {
  return stack_limit_before ? &*stack_limit_before : nullptr;
}

}  // namespace platform
