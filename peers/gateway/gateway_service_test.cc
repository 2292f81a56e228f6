// The gateway as the service that clients install.
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <csignal>
#include <string>
#include <thread>

#include "peers/gateway/testing/gateway_process.h"
#include "peers/gateway/testing/own_port.h"
#include "platform/os/child.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace gateway {
namespace {

// Reads once and not to the end: gives what has come by then, 4096 bytes at most, and "" both at
// the end of the pipe and on an error.
std::string read_once(platform::Pipe& pipe) {
  std::array<char, 4096> buffer;
  return std::string(buffer.data(), pipe.read(buffer).value_or(0));
}

// Goes through both ways out of the wait: a signal while the port is still taken, and the port
// coming free.
TEST(GatewayService, WaitsForItsPortAndSaysSoOnce) {
  testing::TempFolder home;
  const OwnPort port;
  const platform::SocketAddress address{.ip = {127, 0, 0, 1}, .port = port.number()};
  auto start = [&] {
    return platform::start_child(
               {.program = gateway_program(),
                .arguments = {"--config-dir", home.path(), "run", "--port",
                              std::to_string(port.number()), "--control", home / "control.sock"},
                .output = platform::Stream::Pipe,
                .error = platform::Stream::Pipe})
        .value();
  };
  const std::string waits =
      "ondrel-gateway: port " + std::to_string(port.number()) + " is taken; waiting for it\n";
  {
    // Holds the port just for this block, so that the second half can take it again.
    const platform::Listener somebody = platform::network().listen(address).value();
    platform::Child ended = start();
    EXPECT_EQ(read_once(*ended.error), waits);
    // SIGTERM has to end a gateway that still waits just as it ends a running one, with 0.
    kill(ended.id(), SIGTERM);
    EXPECT_EQ(ended.wait(), 0);
  }
  auto somebody = platform::network().listen(address);
  platform::Child gateway = start();
  EXPECT_EQ(read_once(*gateway.error), waits);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));  // some tries
  // Putting an error in its place destroys the listener, which frees the port under the waiting
  // gateway.
  somebody = base::refuse("gone");
  EXPECT_TRUE(read_once(*gateway.output).contains(address.text()));
  kill(gateway.id(), SIGTERM);
  EXPECT_EQ(gateway.wait(), 0);
  // The child has ended, so this is all that followed the first message: further tries didn't
  // repeat it.
  EXPECT_EQ(read_once(*gateway.error), "");
}

}  // namespace
}  // namespace gateway
