// Debian's own SSH server in front of this machine, for one test. `peers/gateway/ssh_server` tells
// how it lives.
//
//   auto server = SshServer::start();
//   if (!server) GTEST_SKIP() << server.error().text;
#pragma once
#include <memory>

#include "corvel/ssh/client.h"
#include "platform/os/child.h"

namespace corvel {

/// A key that no server has.
HostKey nobodys_host_key();

/// Ends with the object, and everything that was started over it too.
class SshServer {
 public:
  /// The programs lie in the user's ~/.local/bin there. The error is why there can be none here.
  static base::Result<SshServer> start(std::vector<std::string> programs = {});
  /// Starts another script, which tells of its server in the same way.
  static base::Result<SshServer> start_script(const std::string& script,
                                              std::vector<std::string> arguments = {});
  SshServer(SshServer&&) = default;
  ~SshServer();

  /// "deck" logs in with the right key.
  SshTarget target;
  HostKey key;

  /// Returns when the script says that it has done it.
  void order(const std::string& line);

 private:
  explicit SshServer(platform::Child script)
      : script_(std::make_unique<platform::Child>(std::move(script))) {}

  std::unique_ptr<platform::Child> script_;
};

}  // namespace corvel
