/*
 * Opens a terminal pair, starts a program on one end and reads and writes at the other. start()
 * unlocks and opens the program's end, sets the size, and only then starts the program, which so
 * finds its terminal ready. The owner's end lives on as a Pipe, through which read() and resize()
 * work.
 */
#include "platform/os/pseudo_terminal.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <termios.h>

#include <cerrno>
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
  // The other end can't be opened while it is locked.
  if (unlockpt(terminal.number()) != 0) return last_failure();
  // Opened through the descriptor, so no path under /dev/pts is needed. O_NOCTTY keeps it from
  // becoming the controlling terminal of this process.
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

Result<PseudoTerminal> PseudoTerminal::start(ProcessStart program, TerminalSize size) {
  Descriptor terminal(posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
  if (!terminal) return last_failure();
  Descriptor other_end = TRY(open_other_end(terminal));
  // Before the program starts, so that its first look at the size is right.
  TRY(set_size(terminal, size));
  program.streams.fill(other_end.number());
  program.session = ProcessStart::Session::OfTerminal;
  Pipe stream = TRY(Pipe::create(std::move(terminal)));
  // This process's copy of the other end closes on return. If it stayed open, read() would never
  // learn that the programs have gone.
  return PseudoTerminal(TRY(start_process(program)), std::move(stream));
}

Result<size_t> PseudoTerminal::read(std::span<char> buffer) const {
  Result<size_t> count = stream_.read(buffer);
  // How the system says that the other end is closed everywhere.
  if (!count && count.error().number == EIO) return 0;
  return count;
}

Result<> PseudoTerminal::resize(TerminalSize size) {
  // The system sends SIGWINCH to the foreground programs when the size changes.
  return set_size(descriptor(), size);
}

}  // namespace platform
