// A headless server that the user owns: the machine of corvel/ssh/testing/ssh_server.h with a
// gateway that runs there and obeys its owner.
//
//   auto server = OwnedServer::start();
//   if (!server) GTEST_SKIP() << server.error().text;
//   auto profile = add_management_profile(config_dir, server->route(), {}).value();
//   ... open_owner_session(config_dir, profile.route.id, stop) ...
//   server->signal_gateway("STOP");
#pragma once
#include <optional>
#include <string>

#include "corvel/ssh/run.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

class OwnedServer {
 public:
  /// The options are the gateway's. The error is why there can be no such server here.
  static base::Result<OwnedServer> start(const std::string& gateway_options = "");

  /// The way to the gateway's owner. It has no id before it is saved.
  headless::profile::Address route() const;

  /// Again on the same port, with its certificate and devices.
  void start_gateway(const std::string& gateway_options = "");
  /// Terminals can be opened from then on.
  void start_brain();
  /// "KILL", "STOP", "CONT". Returns when it has been sent.
  void signal_gateway(std::string_view signal);
  /// What the command writes there.
  std::string run(const std::string& command);
  /// Gives an order as its input takes it: "invite", "allow".
  void order(std::string_view line) { (void)gateway_->input->write_all(std::string(line) + "\n"); }

 private:
  explicit OwnedServer(SshServer server, OpenSshClient client)
      : server_(std::move(server)), client_(std::move(client)) {}

  SshServer server_;
  OpenSshClient client_;
  uint16_t port_ = 0;
  // The connection over which the gateway was started. It ends with that.
  std::optional<platform::TemporaryFolder> folder_;
  std::optional<platform::Child> gateway_;
};

}  // namespace corvel
