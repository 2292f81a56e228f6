// The one way in which Corvel starts another program; child.h and the
// pseudo-terminals are built on it. The new process has the three standard
// streams and no other descriptor of ours, default signals, and the stack limit
// that this process was started with.
#pragma once
#include <sys/types.h>

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "platform/os/descriptor.h"

namespace platform {

struct ProcessStart {
  /// A path; `PATH` isn't searched.
  std::string program;
  /// Without the program's own name.
  std::vector<std::string> arguments;
  /// That name, where it isn't the path.
  std::string name;
  /// "NAME=value"
  std::vector<std::string> environment;
  /// The working folder; this process's own where it is empty.
  std::string folder;
  /// The rights that its new files don't get; this process's own where there is none.
  std::optional<mode_t> file_mask;
  /// What becomes standard input, output and error. They stay open here.
  std::array<int, 3> streams{0, 1, 2};
  enum class Session {
    Shared,
    Own,        // not ended with this process's terminal
    OfTerminal  // own, with the terminal at standard input as the controlling one
  } session = Session::Shared;
};

/// The new process's number. A program that can't be started is an error here,
/// not an exit code later.
base::Result<pid_t> start_process(const ProcessStart& start);

/// The exit code of an ended process, or 128 and the signal that ended it.
int exit_code_of(int wait_status);

}  // namespace platform
