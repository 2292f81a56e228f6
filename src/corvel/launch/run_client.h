// The client from its start to its end, on the desktop that the user sits at:
//
//   int main() {
//     platform::set_up_process();
//     corvel::end_program(corvel::run_client());
//   }
#pragma once
#include "corvel/launch/launch_client.h"

namespace corvel {

/// Gives the exit code.
int run_client(LaunchOptions options = {});

/// Workers may still run. They must not meet what the end of a program destroys.
[[noreturn]] void end_program(int exit_code);

}  // namespace corvel
