/*
 * Chooses the random cases of a test from an environment variable, or from a default list plus a
 * fresh number.
 */
#include "testing/random_cases.h"

#include <cstdio>
#include <cstdlib>
#include <random>

namespace testing {

std::vector<uint32_t> random_cases(const char* variable, std::vector<uint32_t> usual) {
  const char* wanted = std::getenv(variable);
  if (!wanted) {
    usual.push_back(std::random_device()());
    return usual;
  }
  unsigned first = 0, last = 0;
  // "17" fills one number, so the range is 17 to 17; "1-5000" fills both.
  if (std::sscanf(wanted, "%u-%u", &first, &last) == 1) last = first;
  std::vector<uint32_t> all;
  for (uint32_t number = first; number <= last; ++number) all.push_back(number);
  return all;
}

}  // namespace testing
