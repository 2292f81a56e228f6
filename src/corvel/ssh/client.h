// The system's own SSH client, and the one way in which it is started: with a key and never a
// password, without anybody's configuration, and towards exactly one host key.
#pragma once
#include <string>
#include <variant>

#include "corvel/ssh/pinned_host_key.h"
#include "corvel/ssh/target.h"
#include "platform/os/child.h"
#include "platform/os/socket.h"
#include "platform/os/temporary.h"

namespace corvel {

/// The programs of OpenSSH, as absolute paths. `PATH` is never asked.
struct OpenSshClient {
  std::string ssh;
  std::string keyscan;
};
base::Result<OpenSshClient> locate_openssh_client();

/// A program that is ready to start. It sees nothing of this process's environment, and its
/// working folder is one of its own.
struct SshCommand {
  platform::Command command;
  /// Must outlive the program.
  platform::TemporaryFolder folder;
};
base::Result<SshCommand> prepare_isolated_ssh_command(const std::string& program);

/// A command for the server's shell, or an address there that input and output are joined to.
using SshTail = std::variant<std::string, platform::SocketAddress>;

base::Result<SshCommand> build_key_only_command(const OpenSshClient& client,
                                                const SshTarget& target, const HostKey& key,
                                                const SshTail& tail);

}  // namespace corvel
