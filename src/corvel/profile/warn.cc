#include "corvel/profile/warn.h"

#include <fmt/format.h>

#include <cstdio>

namespace corvel {

void warn(std::string_view text) {
  std::string line = fmt::format("Corvel: {}\n", text);
  // Not fmt::print(), which throws where the console is closed.
  (void)std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace corvel
