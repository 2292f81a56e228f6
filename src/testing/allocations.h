// Counts what a benchmark takes from the heap. Programs that call this have their
// `operator new` replaced by one that counts.
#pragma once
#include <cstddef>

namespace testing {

/// Allocations of all threads since the program's start.
size_t allocations();

}  // namespace testing
