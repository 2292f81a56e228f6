#include "platform/os/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace platform {

Descriptor::~Descriptor() {
  if (number_ >= 0) close(number_);
}

base::Result<Descriptor> Descriptor::duplicate() const {
  int copy = fcntl(number_, F_DUPFD_CLOEXEC, 0);
  if (copy < 0) return last_failure();
  return Descriptor(copy);
}

std::unexpected<base::Error> last_failure() {
  return std::unexpected(base::system_error(errno));
}

}  // namespace platform
