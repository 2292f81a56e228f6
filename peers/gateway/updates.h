// How a gateway gets newer versions of itself: clients put signed releases into the inbox of its
// installation, and while nobody types, a program of its own installs them and starts the gateway
// again. That program is corvel/provision/server/update.py. The terminals live on.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "base/instant.h"
#include "base/result.h"
#include "base/thread.h"
#include "platform/os/wait.h"

namespace gateway {

/// Has the inbox looked at each time that nobody has typed for so long.
class Updates {
 public:
  struct Options {
    /// The installation's.
    std::string instance;
    uint16_t port = 0;
    /// Its folder, with the inbox in it.
    std::string root;
    std::chrono::seconds quiet_time{600};
    /// When somebody has last typed. Called on another thread.
    std::function<base::Instant()> last_input;
  };
  static base::Result<Updates> start(Options options);
  Updates(Updates&&) = default;
  ~Updates();

 private:
  explicit Updates(platform::Wake stop)
      : stop_(std::make_unique<platform::Wake>(std::move(stop))) {}

  std::unique_ptr<platform::Wake> stop_;
  base::Thread thread_;
};

// ---- Orders of the program that installs releases. They give exit codes. ----

/// Becomes it: for an instance, its port, and maybe the seconds for which nobody may have typed.
int run_update(std::span<char*> arguments);

/// Puts the two programs of a release into a folder, if the right key has signed them, and prints
/// the digest of the archive. Version and channel come from the standard input. 3: the release is
/// bad.
int unpack_release(const std::string& release, const std::string& folder);

}  // namespace gateway
