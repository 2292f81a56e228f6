// What main() does before anything else.
#pragma once
#include <sys/resource.h>

#include <optional>

namespace platform {

/// Fills the environment (environment.h), makes writing to a closed pipe an
/// error instead of the end of the process, gives the main thread a stack on
/// which deep trees can be walked, allows it many open files, because somebody drops a thousand
/// photos, and lets the system have large blocks of memory as soon as they are freed.
void set_up_process();

/// For programs with windows: whoever closes the terminal in which this one was started ends
/// neither it nor what it starts from now on.
void outlive_terminal();

/// The limits that set_up_process() found, for the programs that this one starts;
/// none where it changed nothing.
struct OriginalLimits {
  std::optional<rlimit> stack;
  std::optional<rlimit> open_files;
};
const OriginalLimits& original_limits();

}  // namespace platform
