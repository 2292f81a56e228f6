/*
 * Reads and writes try the system call first and wait only when it would block. The wait ends when
 * the descriptor is ready or when the wake shared with the cancellers is set. Copies of a
 * canceller share one state, which outlives the pipe while any copy remains.
 */
#include "platform/os/pipe.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace platform {

using base::Result;

namespace {

std::unexpected<base::Error> cancelled() {
  return base::fail(base::ErrorKind::ConnectionAborted, "the operation was cancelled");
}

}  // namespace

void Canceller::cancel() const {
  // The flag comes first, so that a thread roused by the wake already finds it set.
  state_->cancelled = true;
  state_->wake.set();
}

Result<Pipe> Pipe::create(Descriptor end) {
  Canceller canceller(std::make_shared<Canceller::State>(TRY(Wake::create())));
  return Pipe(std::move(end), std::move(canceller));
}

Result<> Pipe::wait(Want want) const {
  if (TRY(wait_for(end_, want, {}, &canceller_.state_->wake)) == Waited::Woken) return cancelled();
  return {};
}

Result<size_t> Pipe::read(std::span<char> buffer) const {
  while (!canceller_.state_->cancelled) {
    ssize_t count = ::read(end_.number(), buffer.data(), buffer.size());
    if (count >= 0) return static_cast<size_t>(count);
    if (errno == EAGAIN) {
      TRY(wait(Want::Read));
    } else if (errno != EINTR) {
      return last_failure();
    }
  }
  return cancelled();
}

Result<> Pipe::write_all(std::string_view bytes) const {
  while (!bytes.empty()) {
    if (canceller_.state_->cancelled) return cancelled();
    ssize_t count = write(end_.number(), bytes.data(), bytes.size());
    if (count >= 0) {
      // The system may take only part: after 2 bytes of "hello", "llo" is left. A failure or
      // cancellation later on doesn't take back what was written.
      bytes.remove_prefix(static_cast<size_t>(count));
    } else if (errno == EAGAIN) {
      TRY(wait(Want::Write));
    } else if (errno != EINTR) {
      return last_failure();
    }
  }
  return {};
}

Result<Pipe> standard_stream(int number) {
  // The copy gets a number from 3 on, clear of the standard streams, and closing it leaves the
  // original open.
  Descriptor copy(fcntl(number, F_DUPFD_CLOEXEC, 3));
  if (!copy) return last_failure();
  return Pipe::create(std::move(copy));
}

}  // namespace platform
