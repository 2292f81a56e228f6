// The home of somebody who works with terminals, for all that start a shell: tests and benchmarks.
// What is in it says the script of this name.
#pragma once
#include <string>
#include <vector>

namespace testing {

/// Furnishes the empty folder, which is this process's home from now on, and bash is its shell.
/// Call it before there are other threads.
void furnish_home(const std::string& folder);

/// What a brain there gives to its shells. Nothing that the tester has set is among it.
std::vector<std::string> shell_environment();

}  // namespace testing
