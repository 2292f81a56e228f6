// A program on a terminal of its own, whose other end is held here: what the
// program draws is read, what its user types is written.
//
//   PseudoTerminal shell = TRY(PseudoTerminal::start(
//       {.program = "/bin/sh", .environment = entries}, {.columns = 80, .lines = 24}));
//   shell.write_all("ls\n");
#pragma once
#include <span>
#include <string_view>

#include "platform/os/pipe.h"
#include "platform/os/process.h"
#include "platform/os/start_process.h"

namespace platform {

struct TerminalSize {
  int columns = 80;
  int lines = 24;
};

/// One thread may read while another writes; the rest is for one thread at a
/// time. A program may not end before its output is read. When it is killed, what
/// else runs on its terminal is told that it hung up.
class PseudoTerminal : public Process {
 public:
  /// The terminal becomes the program's three streams and its controlling
  /// terminal, whatever `program` says of those.
  static base::Result<PseudoTerminal> start(ProcessStart program, TerminalSize size);

  /// What was drawn, waiting for the first byte; 0 once no program has the terminal any more.
  base::Result<size_t> read(std::span<char> buffer) const;
  /// Waits while the terminal's input is full: a program need not read it.
  base::Result<> write_all(std::string_view bytes) const { return stream_.write_all(bytes); }
  /// Calls off a read or write that waits, and every later one.
  Canceller canceller() const { return stream_.canceller(); }
  /// Lets wait_for() wait with a deadline.
  const Descriptor& descriptor() const { return stream_.descriptor(); }

  /// Tells the program, too.
  base::Result<> resize(TerminalSize size);

 private:
  PseudoTerminal(pid_t process, Pipe stream) : Process(process), stream_(std::move(stream)) {}

  Pipe stream_;
};

}  // namespace platform
