// A home for a client that is measured, its brain and its terminals, apart from that of whoever
// measures:
//
//   OwnHome home("paste");
//   platform::Child brain = home.start_brain(home.write_script("shell", "exec cat"));
//   platform::Child client = home.start("ondrel-corvel");
#pragma once
#include <string>
#include <string_view>

#include "platform/os/child.h"
#include "platform/os/temporary.h"

namespace bench {

/// From now on it is this process's home, too. Make it before anything that starts threads.
class OwnHome {
 public:
  explicit OwnHome(std::string_view name);

  const std::string& path() const { return folder_.path(); }
  std::string config_dir() const { return path() + "/config/ondrel-corvel"; }
  /// Gives the script's path.
  std::string write_script(std::string_view name, std::string_view commands) const;
  /// The same for what `run_inside` does in this program, when it is called with "--inside FOLDER".
  std::string write_inside() const;

  /// A program of this build. The rest of the command may say more.
  static platform::Child start(std::string_view program, platform::Command command = {});
  /// With one terminal, in which `shell` runs, a path.
  static platform::Child start_brain(const std::string& shell);

 private:
  platform::TemporaryFolder folder_;
};

}  // namespace bench
