// What a person and other programs do to the display of a test: press keys, move
// the mouse, manage windows. Everything ends after a while, so that a test that
// fails doesn't hang.
//
//   robot::run("xdotool", {"mousemove", "10", "20", "click", "1"});
//   robot::WindowManager manager;
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/instant.h"
#include "platform/os/process.h"

namespace platform::robot {

/// Runs a program of /usr/bin and gives what it printed, or else, with `input`,
/// lets it read that. Ends it after ten seconds.
std::string run(std::string_view program, std::vector<std::string> arguments,
                std::string_view input = {});

/// Clicks the buttons with which the desktop closes the window and maximises it.
void close_window(unsigned long window);
void maximize_window(unsigned long window);

/// Tells the window only now of a key (by its X key code) that was pressed at that time.
void tell_key(unsigned long window, unsigned key, base::Instant pressed_at);

/// A program that runs, with all that it starts, as long as the object lives.
class Running {
 public:
  Running(std::string_view program, std::vector<std::string> arguments,
          std::vector<std::string> environment = {});
  ~Running();

  /// Stops them all where they are, as a program that hangs, and lets them go on.
  void pause();
  void go_on();

 private:
  std::optional<Process> process_;
};

/// A window manager, once it has taken over.
class WindowManager {
 public:
  WindowManager();
  ~WindowManager();

 private:
  Running program_;
};

}  // namespace platform::robot
