/*
 * Plays both ends of a far tunnel in one process: the transport that a connection reads and
 * writes, and the carrier whose channels hold the other end.
 */
#include "headless/mux/far_tunnel.h"

#include <gtest/gtest.h>

#include <array>
#include <future>

namespace headless {
namespace {

TEST(FarTunnel, BytesGoThroughInPieces) {
  auto [transport, carrier] = open_far_tunnel();
  // One write of 1,048,581 bytes is queued as a piece of 1 MiB and one of 5 bytes.
  EXPECT_TRUE(transport->write_all(std::string((1 << 20) + 5, 'x')));
  EXPECT_TRUE(carrier.wake.recv());
  EXPECT_EQ(carrier.from_mux.recv()->size(), 1 << 20);
  EXPECT_EQ(carrier.from_mux.recv()->size(), 5);

  // An empty piece has to be passed over, since a read of 0 bytes would mean the end.
  carrier.to_mux.send("");
  carrier.to_mux.send("hello");
  std::array<char, 3> buffer;
  EXPECT_EQ(transport->read(buffer), 3);
  EXPECT_EQ(transport->read(buffer), 2);
  EXPECT_EQ(std::string(buffer.data(), 2), "lo");
}

TEST(FarTunnel, AnEndReachesWhoeverWaits) {
  auto [transport, carrier] = open_far_tunnel();
  // Nobody carries the bytes, so the queue fills up.
  auto writing = std::async(std::launch::async, [&] {
    while (true) {
      if (auto written = transport->write_all("x"); !written) return written.error();
    }
  });
  carrier.state->fail("the far deck's gateway closed the tunnel");
  carrier.state->fail("later");
  EXPECT_EQ(writing.get(), (base::Error{base::ErrorKind::BrokenPipe, 0, "far mux tunnel closed"}));

  // Without a sender the read ends, and it reports the first reason given, not "later".
  carrier.to_mux = {};
  std::array<char, 3> buffer;
  EXPECT_EQ(transport->read(buffer).error().text, "the far deck's gateway closed the tunnel");
}

TEST(FarTunnel, ClosingItWakesWhoeverCarriesTheBytes) {
  auto [transport, carrier] = open_far_tunnel();
  transport->close();
  EXPECT_TRUE(carrier.wake.recv());
  EXPECT_TRUE(carrier.state->is_closed());
}

}  // namespace
}  // namespace headless
