#include "corvel/profile/warn.h"

#include <fmt/format.h>

#include "base/console.h"

namespace corvel {

void warn(std::string_view text) {
  base::write_to_console(fmt::format("Corvel: {}\n", text));
}

void warn(std::string_view about, std::string_view text) {
  base::write_to_console(fmt::format("Corvel {}: {}\n", about, text));
}

}  // namespace corvel
