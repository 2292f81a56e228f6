// Tunnels to a real SSH server, and some that lead to nobody.
#include "corvel/ssh/tunnel.h"

#include <gtest/gtest.h>

#include <array>
#include <thread>

#include "corvel/ssh/key_exchange.h"
#include "corvel/ssh/probe.h"
#include "corvel/ssh/run.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using platform::Socket;
using platform::SocketAddress;

SshDeadline soon() {
  return {base::Instant::clock::now() + 20s};
}

// Reads until the other side ends its stream. A failed read also ends the loop and returns what
// came before it, so the text alone doesn't tell the two apart.
std::string read_all(const Socket& socket) {
  std::string all;
  std::array<char, 4096> buffer;
  for (auto count = socket.read(buffer); count && *count > 0; count = socket.read(buffer))
    all.append(buffer.data(), *count);
  return all;
}

class RealServer : public testing::Test {
 protected:
  // A skip here keeps the test body from running, so the bodies may use server_ without checking
  // it.
  void SetUp() override {
    auto server = SshServer::start();
    if (!server) GTEST_SKIP() << server.error().text;
    server_.emplace(*std::move(server));
  }

  // Gives the output on success and the error's text on failure, so a test compares one string for
  // both. "request" is the command's input, which `cat` sends back below.
  std::string run(const std::string& command) const {
    auto prepared = build_key_only_command(client_, server_->target, server_->key, command);
    auto reply = run_ssh_command(std::move(prepared.value()), "request", soon());
    return reply ? *reply : reply.error().text;
  }
  base::Result<SshTunnel> open(const SocketAddress& gateway) const {
    return open_ssh_gateway_tunnel(client_, server_->target, server_->key, gateway, soon());
  }

  const OpenSshClient client_ = locate_openssh_client().value();
  std::optional<SshServer> server_;
};

TEST_F(RealServer, RunsACommand) {
  EXPECT_EQ(run("id -un; cat"), "deck\nrequest");
  EXPECT_EQ(run("exit 7"), "Ошибка команды SSH (7)");
}

TEST_F(RealServer, ShowsTheSameKeyToEveryProbe) {
  EXPECT_EQ(probe_host_keys(client_, server_->target, nullptr), server_->key);
  EXPECT_EQ(ask_host_key(server_->target, soon()), server_->key);
}

TEST_F(RealServer, IsRefusedWithAnotherKey) {
  server_->key = nobodys_host_key();
  EXPECT_EQ(run("id"), "SSH: не удалось подтвердить ключ сервера. Сверьте отпечаток с владельцем.");
}

// ---- The tunnel ----

const SocketAddress any_port{.ip = {127, 0, 0, 1}};

TEST_F(RealServer, JoinsAGatewayToASocket) {
  platform::Listener gateway = platform::network().listen(any_port).value();
  SshTunnel tunnel = open(gateway.address().value()).value();
  Socket client = tunnel.take_socket();
  std::string request(300'000, 'x');
  // Writes from its own thread: 300,000 bytes may not fit the buffers on the way, and write_all
  // would then wait for the reads below. Shutting down sending lets read_all(server) come to an
  // end.
  std::jthread typing([&] {
    EXPECT_TRUE(client.write_all(request));
    client.shut_down(Socket::Ways::Sending);
  });
  // Bounds the wait, so that a tunnel that never connects fails the test instead of leaving
  // accept() waiting.
  ASSERT_TRUE(soon().await(gateway.descriptor(), platform::Want::Read));
  {
    // Lives only in this block, so that the gateway's end is gone before the client reads to the
    // end.
    Socket server = gateway.accept().value();
    EXPECT_EQ(read_all(server), request);
    EXPECT_TRUE(server.write_all("answer"));
  }
  EXPECT_EQ(read_all(client), "answer") << "and then the gateway's end ends ours";
  EXPECT_EQ(tunnel.failure(20s), std::nullopt);
}

TEST_F(RealServer, TellsWhyThereIsNoGateway) {
  // Nobody listens there any more.
  SocketAddress gateway = platform::network().listen(any_port).value().address().value();
  // Opening succeeds although the listener was a temporary and is gone. The trouble shows
  // afterwards, as an empty stream and in failure().
  SshTunnel tunnel = open(gateway).value();
  EXPECT_EQ(read_all(tunnel.take_socket()), "");
  EXPECT_EQ(tunnel.failure(20s), (SshFailure{"could not reach the Corvel gateway", false}));

  // A refused login is final, unlike the unreachable gateway above.
  server_->target.login = "root";
  SshTunnel refused = open(gateway).value();
  EXPECT_EQ(read_all(refused.take_socket()), "");
  auto failure = refused.failure(20s);
  ASSERT_TRUE(failure);
  EXPECT_TRUE(failure->is_final);
  EXPECT_TRUE(failure->text.starts_with("Вход по ключу отклонён.")) << failure->text;
}

TEST(SshTunnel, LeadsOnlyToTheServerItself) {
  const SshTarget target{.host = "127.0.0.1", .port = 1, .login = "me"};
  // The client is /bin/false, so an empty string means that the address was accepted, not that a
  // tunnel works.
  auto open = [&](const char* gateway) {
    auto tunnel = open_ssh_gateway_tunnel({"/bin/false", ""}, target, nobodys_host_key(),
                                          *SocketAddress::parse(gateway), soon());
    return tunnel ? "" : tunnel.error().text;
  };
  for (const char* gateway : {"127.5.5.5:7000", "[::1]:7000"}) EXPECT_EQ(open(gateway), "");
  // Another machine, port 0, an IPv4 loopback address written as IPv6, and a loopback address with
  // a scope.
  for (const char* gateway :
       {"10.0.0.1:7000", "127.0.0.1:0", "[::ffff:127.0.0.1]:7000", "[::1%1]:7000"})
    EXPECT_EQ(open(gateway), "Недопустимый адрес шлюза SSH") << gateway;
}

}  // namespace
}  // namespace corvel
