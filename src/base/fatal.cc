/*
 * Hands the message to write_to_console(), which may drop it, then aborts either way.
 */
#include "base/fatal.h"

#include <cstdlib>

#include "base/console.h"

namespace base {

void fatal(std::string_view message) {
  write_to_console(fmt::format("{}\n", message));
  std::abort();
}

}  // namespace base
