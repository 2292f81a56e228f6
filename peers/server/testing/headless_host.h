// A bare server for one test: a whole small Debian with systemd. `peers/server/headless_host` tells
// how it lives.
//
//   auto host = HeadlessHost::start();
//   if (!host) GTEST_SKIP() << host.error().text;
//   host->run("systemctl --user is-system-running");
//   host->power_off();
//   host->power_on();
#pragma once
#include <string>

#include "corvel/ssh/testing/ssh_server.h"

namespace server {

class HeadlessHost {
 public:
  /// The error is why there can be none here.
  static base::Result<HeadlessHost> start();

  /// "deck" and "root" log in with the right key.
  const corvel::SshTarget& target() const { return server_.target; }
  const corvel::HostKey& key() const { return server_.key; }

  /// What the command writes there, or why it failed.
  std::string run(const std::string& command, const std::string& login = "deck");

  /// As if somebody pulled the plug.
  void power_off() { server_.order("power off"); }
  /// The same server starts again, and answers.
  void power_on() { server_.order("power on"); }

 private:
  HeadlessHost(corvel::SshServer server, corvel::OpenSshClient client)
      : server_(std::move(server)), client_(std::move(client)) {}

  corvel::SshServer server_;
  corvel::OpenSshClient client_;
};

}  // namespace server
