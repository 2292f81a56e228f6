// Tests of endlessly many random cases, each of which follows from its number. "17" or "1-5000" in
// a variable of the environment says which ones are tried.
#pragma once
#include <cstdint>
#include <vector>

namespace testing {

/// Without the variable the usual ones, and one that nobody has tried.
std::vector<uint32_t> random_cases(const char* variable, std::vector<uint32_t> usual);

}  // namespace testing
