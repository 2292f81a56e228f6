#include "platform/os/start_process.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/os/process_setup.h"

namespace platform {

using base::Result;

namespace {

/// Everything the new process needs, laid out before it exists.
struct Plan {
  const char* program;
  char** arguments;
  char** environment;
  const char* folder;
  std::array<int, 3> streams;
  ProcessStart::Session session;
  std::optional<mode_t> file_mask;
  const OriginalLimits& limits;
};

std::vector<char*> pointers_to(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  return pointers;
}

/// Handlers of ours must not run in the new process, which still shares this one's memory. Signals
/// that are ignored stay so, but for the one that this process ignores by itself. In a terminal
/// none does: where this process was started in the background, Ctrl+C and Ctrl+\ would do nothing.
void reset_signals(bool all) {
  struct sigaction plain{};
  plain.sa_handler = SIG_DFL;
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction current{};
    if (sigaction(number, nullptr, &current) != 0) continue;
    bool has_handler = current.sa_handler != SIG_DFL && current.sa_handler != SIG_IGN;
    if (all || has_handler || number == SIGPIPE) sigaction(number, &plain, nullptr);
  }
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
}

bool place_streams(const std::array<int, 3>& streams) {
  for (int target = 0; target < 3; ++target) {
    int source = streams[static_cast<size_t>(target)];
    if (source == target) {
      fcntl(source, F_SETFD, 0);  // where dup2() would leave it to be closed
    } else if (dup2(source, target) < 0) {
      return false;
    }
  }
  return true;
}

/// Turns the new process into the program. Runs in this process's memory while
/// the calling thread stands still, so it only makes system calls.
[[noreturn]] void become(const Plan& plan, volatile int& error) {
  using enum ProcessStart::Session;
  bool ready = (plan.session == Shared || setsid() >= 0) && place_streams(plan.streams) &&
               (plan.session != OfTerminal || ioctl(0, TIOCSCTTY, 0) == 0) &&
               (!plan.folder || chdir(plan.folder) == 0);
  if (ready) {
    if (plan.file_mask) umask(*plan.file_mask);
    if (plan.limits.stack) setrlimit(RLIMIT_STACK, &*plan.limits.stack);
    if (plan.limits.open_files) setrlimit(RLIMIT_NOFILE, &*plan.limits.open_files);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);  // libraries don't always ask for it
    reset_signals(plan.session == OfTerminal);
    execve(plan.program, plan.arguments, plan.environment);
  }
  error = errno;
  _exit(127);
}

/// vfork() and not fork(): copying the page tables of a large process would
/// make its other threads wait.
pid_t start(const Plan& plan, volatile int& error) {
  pid_t process = vfork();
  if (process == 0) become(plan, error);
  return process;
}

/// A stream with a low number could be overwritten before it is put in place.
Result<std::vector<Descriptor>> lift_streams(std::array<int, 3>& streams) {
  std::vector<Descriptor> lifted;
  for (int target = 0; target < 3; ++target) {
    int& stream = streams[static_cast<size_t>(target)];
    if (stream >= 3 || stream == target) continue;
    lifted.emplace_back(fcntl(stream, F_DUPFD_CLOEXEC, 3));
    if (!lifted.back()) return last_failure();
    stream = lifted.back().number();
  }
  return lifted;
}

}  // namespace

Result<pid_t> start_process(const ProcessStart& request) {
  std::vector<char*> arguments = pointers_to(request.arguments);
  const std::string& name = request.name.empty() ? request.program : request.name;
  arguments.insert(arguments.begin(), const_cast<char*>(name.c_str()));
  arguments.push_back(nullptr);
  std::vector<char*> environment = pointers_to(request.environment);
  environment.push_back(nullptr);
  std::array<int, 3> streams = request.streams;
  std::vector<Descriptor> lifted = TRY(lift_streams(streams));
  Plan plan{
      .program = request.program.c_str(),
      .arguments = arguments.data(),
      .environment = environment.data(),
      .folder = request.folder.empty() ? nullptr : request.folder.c_str(),
      .streams = streams,
      .session = request.session,
      .file_mask = request.file_mask,
      .limits = original_limits(),
  };

  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, &before);
  volatile int error = 0;
  pid_t process = start(plan, error);
  if (process < 0) error = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);

  if (error == 0) return process;
  if (process > 0) waitpid(process, nullptr, 0);
  return std::unexpected(base::system_error(error));
}

int exit_code_of(int wait_status) {
  return WIFSIGNALED(wait_status) ? 128 + WTERMSIG(wait_status) : WEXITSTATUS(wait_status);
}

}  // namespace platform
