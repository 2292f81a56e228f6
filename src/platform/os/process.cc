/*
 * Asks for, waits for and forces the end of a child process. exit_code() and wait() both go
 * through ask(), which stores the code once the child is reaped. That stored code keeps later
 * calls from waiting for, or killing, a number that is no longer the child's.
 */
#include "platform/os/process.h"

#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/os/start_process.h"

namespace platform {

using base::Result;

Process::~Process() {
  // Moved from: there is no child to end.
  if (id_ == 0) return;
  // Killing alone would leave a zombie, so the child is reaped as well.
  kill();
  (void)wait();
}

Result<std::optional<int>> Process::ask(int flags) {
  while (!exit_code_) {
    int status = 0;
    pid_t ended = waitpid(id_, &status, flags);
    // Happens only with WNOHANG, while the child still runs. An interrupted call goes round the
    // loop again.
    if (ended == 0) return std::nullopt;
    if (ended > 0) exit_code_ = exit_code_of(status);
    if (ended < 0 && errno != EINTR) return last_failure();
  }
  return exit_code_;
}

Result<std::optional<int>> Process::exit_code() {
  return ask(WNOHANG);
}

Result<int> Process::wait() {
  // Without WNOHANG, ask() gives a code or an error, so the optional is filled here.
  return *TRY(ask(0));
}

Result<Descriptor> Process::end_signal() const {
  Descriptor signal(static_cast<int>(syscall(SYS_pidfd_open, id_, 0)));
  if (!signal) return last_failure();
  return signal;
}

void Process::kill() {
  // Once reaped, the number may belong to another process.
  if (id_ > 0 && !exit_code_) ::kill(id_, SIGKILL);
}

}  // namespace platform
