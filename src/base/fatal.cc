#include "base/fatal.h"

#include <cstdio>
#include <cstdlib>

namespace base {

void fatal(std::string_view message) {
  fmt::print(stderr, "{}\n", message);
  std::fflush(stderr);
  std::abort();
}

}  // namespace base
