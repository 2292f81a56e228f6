// What main() does before anything else.
#pragma once
#include <sys/resource.h>

namespace platform {

/// Fills the environment (environment.h), makes writing to a closed pipe an
/// error instead of the end of the process, gives the main thread a stack on
/// which deep trees can be walked, and lets the system have large blocks of memory
/// as soon as they are freed.
void set_up_process();

/// The limit that set_up_process() found, for the programs that this one starts;
/// null when it changed nothing.
const rlimit* original_stack_limit();

}  // namespace platform
