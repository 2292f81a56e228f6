/*
 * Lets a conversation stop in time, either between two steps or while it waits for a descriptor.
 * Both ways end in the same two errors.
 */
#include "corvel/ssh/deadline.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

namespace {

std::unexpected<base::Error> called_off() {
  return base::fail(ErrorKind::Interrupted, "SSH: операция отменена");
}
std::unexpected<base::Error> too_late() {
  return base::fail(ErrorKind::TimedOut, "SSH: истекло время ожидания");
}

}  // namespace

Result<> SshDeadline::check() const {
  if (cancel) {
    // A default instant lies at the clock's epoch, long past, so this looks without waiting.
    // Cancellation is asked first and wins over a passed deadline.
    auto look = platform::wait_for(cancel->descriptor(), platform::Want::Read, base::Instant{});
    if (look == platform::Waited::Ready) return called_off();
  }
  if (base::Instant::clock::now() >= deadline) return too_late();
  return {};
}

Result<> SshDeadline::await(const platform::Descriptor& descriptor, platform::Want want) const {
  switch (TRY(platform::wait_for(descriptor, want, deadline, cancel))) {
    case platform::Waited::Woken: return called_off();
    case platform::Waited::TimedOut: return too_late();
    default: return {};  // whoever reads or writes now learns of an end
  }
}

}  // namespace corvel
