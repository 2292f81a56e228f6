#include "corvel/profile/warn.h"

#include <fmt/format.h>

#include <cstdio>

namespace corvel {

static void write_line(const std::string& line) {
  // Not fmt::print(), which throws where the console is closed.
  (void)std::fwrite(line.data(), 1, line.size(), stderr);
}

void warn(std::string_view text) {
  write_line(fmt::format("Corvel: {}\n", text));
}

void warn(std::string_view about, std::string_view text) {
  write_line(fmt::format("Corvel {}: {}\n", about, text));
}

}  // namespace corvel
