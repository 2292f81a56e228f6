/*
 * Starts an SSH server that has two helper programs, then runs the gateway there as a child
 * process whose input and output stay connected. start() needs root and calls start_gateway()
 * before it hands the object out, so the port is known by the time route() reads it. Everything
 * else that happens on the server goes through run(), which builds a new SSH command each time and
 * gives it 60 seconds.
 */
#include "corvel/provision/testing/owned_server.h"

#include <fmt/format.h>
#include <unistd.h>

#include <array>

#include "base/decimal.h"
#include "base/fatal.h"
#include "platform/os/path.h"
#include "platform/os/program.h"

namespace corvel {

using base::Result;

static constexpr uint32_t deck = 1000;

/// They were built beside this one.
static std::string other_program(std::string_view name) {
  std::string program = platform::program_path().value();
  return platform::join_path(*platform::parent_path(program), name);
}

Result<OwnedServer> OwnedServer::start(const std::string& gateway_options) {
  if (getuid() != 0) {
    return base::fail(base::ErrorKind::AccessDenied,
                      "only root can make folders that the programs on a server trust");
  }
  OwnedServer server(
      TRY(SshServer::start({other_program("ondrel-gateway"), other_program("brain")})),
      TRY(locate_openssh_client()));
  server.start_gateway(gateway_options);
  return server;
}

headless::profile::Address OwnedServer::route() const {
  return {
      .uid = deck, .target = server_.target, .key = server_.key, .instance = "main", .port = port_};
}

void OwnedServer::start_gateway(const std::string& gateway_options) {
  gateway_.reset();
  // On the first call port_ is 0; on later ones it is the number parsed below, so the address from
  // route() still holds after a restart.
  std::string command = fmt::format("exec .local/bin/ondrel-gateway --instance main --port {} {}",
                                    port_, gateway_options);
  SshCommand ssh =
      build_key_only_command(client_, server_.target, server_.key, std::move(command)).value();
  using enum platform::Stream;
  ssh.command.input = ssh.command.output = Pipe;
  ssh.command.error = Inherited;
  // Moved out of `ssh`, which ends with this function, so that the folder lives on beside the
  // child.
  folder_ = std::move(ssh.folder);
  gateway_ = platform::start_child(ssh.command).value();

  std::string greeting;  // "the gateway listens at 127.0.0.1:PORT, its ..."
  std::array<char, 1024> buffer;
  // The line may come in pieces, so they are gathered up to the line feed. A failed read counts
  // like the end of the output.
  while (!greeting.contains('\n')) {
    size_t count = gateway_->output->read(buffer).value_or(0);
    if (count == 0) base::fatal("the gateway did not start: {}", greeting);
    greeting.append(buffer.data(), count);
  }
  size_t port = greeting.find(':') + 1;
  port_ = base::decimal<uint16_t>(greeting.substr(port, greeting.find(',') - port)).value();
}

void OwnedServer::start_brain() {
  run(".local/bin/brain --instance main --background");
}

void OwnedServer::signal_gateway(std::string_view signal) {
  run(fmt::format("pkill -{} -x ondrel-gateway", signal));
}

std::string OwnedServer::run(const std::string& command) {
  SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(60)};
  SshCommand ssh = build_key_only_command(client_, server_.target, server_.key, command).value();
  return run_ssh_command(std::move(ssh), "", deadline).value();
}

}  // namespace corvel
