#include "platform/os/pseudo_terminal.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

namespace platform {

using base::Result;

namespace {

Result<> set_size(const Descriptor& terminal, TerminalSize size) {
  winsize cells{};
  cells.ws_col = static_cast<unsigned short>(size.columns);
  cells.ws_row = static_cast<unsigned short>(size.lines);
  if (ioctl(terminal.number(), TIOCSWINSZ, &cells) != 0) return last_failure();
  return {};
}

/// The program's end.
Result<Descriptor> open_other_end(const Descriptor& terminal) {
  if (unlockpt(terminal.number()) != 0) return last_failure();
  Descriptor end(ioctl(terminal.number(), TIOCGPTPEER, O_RDWR | O_NOCTTY | O_CLOEXEC));
  if (!end) return last_failure();
  // Lets the system's line editing erase whole characters.
  termios settings{};
  if (tcgetattr(end.number(), &settings) != 0) return last_failure();
  settings.c_iflag |= IUTF8;
  if (tcsetattr(end.number(), TCSANOW, &settings) != 0) return last_failure();
  return end;
}

}  // namespace

Result<std::unique_ptr<PseudoTerminal>> PseudoTerminal::start(ProcessStart program,
                                                              TerminalSize size) {
  Descriptor terminal(posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
  if (!terminal) return last_failure();
  Descriptor other_end = TRY(open_other_end(terminal));
  TRY(set_size(terminal, size));
  program.streams.fill(other_end.number());
  program.session = ProcessStart::Session::OfTerminal;
  Pipe stream = TRY(Pipe::create(std::move(terminal)));
  pid_t process = TRY(start_process(program));
  return std::unique_ptr<PseudoTerminal>(new PseudoTerminal(std::move(stream), process));
}

PseudoTerminal::~PseudoTerminal() {
  kill();
  (void)wait();
}

Result<size_t> PseudoTerminal::read(std::span<char> buffer) const {
  Result<size_t> count = stream_.read(buffer);
  // How the system says that the other end is closed everywhere.
  if (!count && count.error().number == EIO) return 0;
  return count;
}

Result<> PseudoTerminal::resize(TerminalSize size) {
  return set_size(descriptor(), size);
}

Result<std::optional<int>> PseudoTerminal::ask(int flags) {
  while (!exit_code_) {
    int status = 0;
    pid_t ended = waitpid(process_, &status, flags);
    if (ended == 0) return std::nullopt;
    if (ended > 0) exit_code_ = exit_code_of(status);
    if (ended < 0 && errno != EINTR) return last_failure();
  }
  return exit_code_;
}

Result<std::optional<int>> PseudoTerminal::exit_code() {
  return ask(WNOHANG);
}

Result<int> PseudoTerminal::wait() {
  return *TRY(ask(0));
}

void PseudoTerminal::kill() {
  // Once reaped, the number may belong to another process.
  if (!exit_code_) ::kill(process_, SIGKILL);
}

}  // namespace platform
