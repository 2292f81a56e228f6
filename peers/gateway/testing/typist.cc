/*
 * Sends input into a pane and builds the whole way to it anew when sending fails: socket, gateway
 * link, mux connection, pane.
 */
#include "peers/gateway/testing/typist.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "headless/terminal/glass_pane.h"
#include "platform/os/network.h"

namespace gateway {

using base::Instant;
using headless::MuxConnection;
using std::chrono::milliseconds;
using std::chrono::seconds;

void Typist::type(std::string_view text) {
  ASSERT_TRUE(pane_.link->send_input(text));
}

// The number moves on before its line is sent, so a line whose sending failed isn't typed again
// here. From the start, type_up_to(3) types 0, 1 and 2.
void Typist::type_up_to(int end) {
  while (next_ < end) {
    std::string line = fmt::format("{}\n", next_++);
    if (!pane_.link->send_input(line)) connect();
    std::this_thread::sleep_for(milliseconds(1));  // a person's pace
  }
}

void Typist::connect() {
  for (Instant end = Instant::clock::now() + seconds(60); Instant::clock::now() < end;) {
    if (try_to_connect()) return;
    std::this_thread::sleep_for(milliseconds(20));  // as a worker does between two tries
  }
  FAIL() << "there is no way back";
}

bool Typist::try_to_connect() {
  // A gateway that is stopped takes the connection and says nothing.
  Instant deadline = Instant::clock::now() + seconds(2);
  auto address = platform::SocketAddress::parse(device_.address).value();
  auto socket = platform::network().connect(address, deadline);
  if (!socket) return false;
  auto link = open_gateway_link(headless::ConnectedRoad{*std::move(socket), deadline},
                                device_.access, {}, nullptr);
  if (!link) {
    // While a gateway is away or starting, a refusal is expected, but it has to be one that allows
    // another try.
    EXPECT_TRUE(link.error().retryable) << link.error().text;
    return false;
  }
  headless::ConnectOptions options{
      .liveness = {.write_idle_ping = milliseconds(100), .stall_limit = seconds(1)}};
  auto connected =
      MuxConnection::connect(link->transport, mux_proto::ClientHello::create("main"), {}, options);
  if (!connected) return false;
  // Connection and registry are new each time, while the ResendStore in host_ stays the same from
  // one connection to the next.
  host_.connection = *connected;
  host_.panes = std::make_shared<headless::PaneRegistry>();
  // Only the first connection makes a terminal. Later ones open the same pane by its id, or the
  // typing would go on somewhere else.
  if (pane_id_.empty()) {
    auto space =
        host_.connection->request("space.create", json::Object{{"label", "w"}}, seconds(9));
    pane_id_ = *space->find("root_pane")->find_string("pane_id");
  }
  auto mirror = std::make_shared<headless::GlassPane>(
      headless::PaneIdentity{.pane_id = pane_id_}, 80, 24,
      std::make_shared<headless::WakeSignal>([] { return true; }));
  auto opened = open_pane(host_, mirror, pane_id_, {}, 1, headless::OpenSize::Claim);
  if (!opened) return false;
  pane_ = *std::move(opened);
  return true;
}

}  // namespace gateway
