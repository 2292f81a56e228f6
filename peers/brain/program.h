// What runs in a pane: a shell on a terminal of its own (shell.h), or what a
// benchmark puts in its place. Nothing here ever waits.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/result.h"
#include "peers/brain/login.h"
#include "platform/os/descriptor.h"
#include "platform/os/pseudo_terminal.h"

namespace brain {

class Program {
 public:
  virtual ~Program() = default;

  /// Readable when there is output, writable when there is room for input.
  virtual const platform::Descriptor& terminal() const = 0;
  /// Readable in its place when there is output. Another one after any read().
  virtual const platform::Descriptor& output() const { return terminal(); }
  /// Readable once the program has ended.
  virtual const platform::Descriptor& end() const = 0;

  /// "Would block" when there is nothing yet; 0 when nothing will come any more.
  virtual base::Result<size_t> read(std::span<char> buffer) = 0;
  /// Takes what there is room for, or "would block".
  virtual base::Result<size_t> write(std::string_view bytes) = 0;

  virtual void resize(platform::TerminalSize) {}
  /// Tells the program that its terminal is gone. It may take a moment to end.
  virtual void hang_up() {}
  /// Somebody has ended it by force. Asked once it has ended, before its exit code.
  virtual bool was_killed() { return false; }
  /// None while it runs.
  virtual std::optional<int> exit_code() { return {}; }

  /// Whoever has the terminal now has just reported its state.
  virtual void note_report() {}
  /// What the person would see in the shell now.
  struct Activity {
    /// Where the shell is, and what runs in it; empty where that can't be seen.
    std::string folder;
    std::string foreground_folder;
    bool at_prompt = false;
    /// What is typed and printed belongs to another machine.
    bool is_remote = false;
    /// Whoever reported its state last has ended, or was suspended.
    bool reporter_has_left = false;
    /// It was the shell, which stays.
    bool shell_reported = false;
  };
  virtual Activity activity() { return {}; }
};

/// Starts what runs in a new pane. An empty folder means the user's own.
using StartProgram = std::function<base::Result<std::unique_ptr<Program>>(
    const std::string& folder, platform::TerminalSize size, const Login& login)>;

}  // namespace brain
