/*
 * A zero-timeout poll() asks standard error first; when it reports nothing, the text is dropped.
 */
#include "base/console.h"

#include <poll.h>
#include <unistd.h>

#include <cstdio>

namespace base {

void write_to_console(std::string_view text) {
  pollfd console{.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
  if (poll(&console, 1, 0) != 0) (void)std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace base
