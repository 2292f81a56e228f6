#include "platform/web/patience.h"

namespace platform {

base::Result<> await(const Descriptor& descriptor, Want want, const Patience& patience) {
  switch (TRY(wait_for(descriptor, want, patience.deadline, patience.cancel))) {
    case Waited::TimedOut:
      return base::fail(base::ErrorKind::TimedOut, "the other side did not answer in time");
    case Waited::Woken: return base::fail(base::ErrorKind::Interrupted, "called off");
    default: return {};  // whoever reads or writes now learns of an end
  }
}

}  // namespace platform
