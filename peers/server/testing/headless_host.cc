/*
 * Starts a server from the HEADLESS_HOST script and runs commands on it over SSH with the server's
 * own key.
 */
#include "peers/server/testing/headless_host.h"

#include "corvel/ssh/run.h"

namespace server {

base::Result<HeadlessHost> HeadlessHost::start() {
  corvel::OpenSshClient client = TRY(corvel::locate_openssh_client());
  // The SSH client was looked up first, so without one no server is started.
  return HeadlessHost(TRY(corvel::SshServer::start_script(HEADLESS_HOST)), std::move(client));
}

std::string HeadlessHost::run(const std::string& command, const std::string& login) {
  // A copy, so the login holds for this call only.
  corvel::SshTarget target = server_.target;
  target.login = login;
  auto ssh = corvel::build_key_only_command(client_, target, server_.key, command).value();
  corvel::SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(180)};
  auto output = corvel::run_ssh_command(std::move(ssh), "", deadline);
  return output ? *output : output.error().text;
}

}  // namespace server
