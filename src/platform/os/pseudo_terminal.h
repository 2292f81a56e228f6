// A program on a terminal of its own, whose other end is held here: what the
// program draws is read, what its user types is written.
//
//   auto shell = TRY(PseudoTerminal::start({.program = "/bin/sh", .environment = entries},
//                                          {.columns = 80, .lines = 24}));
//   shell->write_all("ls\n");
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "platform/os/pipe.h"
#include "platform/os/start_process.h"

namespace platform {

struct TerminalSize {
  int columns = 80;
  int lines = 24;
};

/// One thread may read while another writes; the rest is for one thread at a
/// time. When the object goes, the program is killed and reaped.
class PseudoTerminal {
 public:
  /// The terminal becomes the program's three streams and its controlling
  /// terminal, whatever `program` says of those.
  static base::Result<std::unique_ptr<PseudoTerminal>> start(ProcessStart program,
                                                             TerminalSize size);
  ~PseudoTerminal();

  /// What was drawn, waiting for the first byte; 0 once no program has the terminal any more.
  base::Result<size_t> read(std::span<char> buffer) const;
  /// Waits while the terminal's input is full: a program need not read it.
  base::Result<> write_all(std::string_view bytes) const { return stream_.write_all(bytes); }
  /// Calls off a read or write that waits, and every later one.
  Canceller canceller() const { return stream_.canceller(); }
  /// For waiting with a deadline (wait.h).
  const Descriptor& descriptor() const { return stream_.descriptor(); }

  /// Tells the program, too.
  base::Result<> resize(TerminalSize size);

  /// The exit code, or nothing while the program runs. Ended by a signal, a
  /// program has 128 and the signal's number.
  base::Result<std::optional<int>> exit_code();
  /// Waits for the end. A program may wait for its output to be read.
  base::Result<int> wait();
  /// Ends the program at once. What else runs on the terminal is told that it hung up.
  void kill();

  pid_t id() const { return process_; }

 private:
  PseudoTerminal(Pipe stream, pid_t process) : stream_(std::move(stream)), process_(process) {}
  base::Result<std::optional<int>> ask(int flags);

  Pipe stream_;
  pid_t process_;
  std::optional<int> exit_code_;
};

}  // namespace platform
