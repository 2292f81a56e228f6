/*
 * Drives a tunnel over a connected WebSocket pair: the test plays the gateway on `far`, while the
 * tunnel's own thread serves `near`. The cases cover bulk traffic both ways, the text each kind of
 * ending leaves for the next read, closing from this side, and a gateway that never reads.
 * StallWatch is tested apart, with made-up times.
 */
#include "headless/gateway/tunnel.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <future>
#include <string>

#include "headless/gateway/stall_watch.h"
#include "platform/web/testing/connected_pair.h"

namespace headless {
namespace {

using platform::test_patience;
using platform::WebSocket;
using std::chrono::seconds;

// Gives the error's text in place of the bytes, so that a test can compare one string whether the
// read succeeds or fails.
std::string read_all(MuxTransport& transport, size_t size) {
  std::string text(size, '\0');
  for (size_t have = 0; have < size;) {
    auto count = transport.read(std::span(text).subspan(have));
    if (!count) return count.error().text;
    have += *count;
  }
  return text;
}

TEST(Tunnel, MuchGoesBothWaysAtOnce) {
  auto [near, far] = platform::websocket_pair();
  far.limit_messages(16 << 20);
  auto transport = start_far_tunnel(std::move(near));
  std::string typed(5 << 20, 't');
  std::string shown(3 << 20, 's');
  auto typing = std::async(std::launch::async, [&] { return transport->write_all(typed); });
  auto reading =
      std::async(std::launch::async, [&] { return read_all(*transport, shown.size()) == shown; });
  // The tunnel cuts these 3 MiB into 48 pieces of 64 KiB. The empty message after it must add
  // nothing to what the reader gets.
  ASSERT_TRUE(far.write(WebSocket::Binary, shown));
  ASSERT_TRUE(far.write(WebSocket::Binary, ""));
  std::string received;
  // One thread serves both directions of the far end, so it flushes and reads by turns and waits
  // only when there is nothing to read.
  while (received.size() < typed.size() || far.unsent() > 0) {
    (void)far.flush();
    auto message = far.read();
    ASSERT_TRUE(message) << message.error().text;
    if (*message) {
      received += (*message)->bytes;
    } else {
      ASSERT_TRUE(far.await_change(test_patience()));
    }
  }
  EXPECT_TRUE(received == typed);
  EXPECT_TRUE(typing.get());
  EXPECT_TRUE(reading.get());
}

TEST(Tunnel, TheNextReadTellsWhatEndedIt) {
  struct Case {
    void (*end)(WebSocket&);
    std::string reason;
  };
  const Case cases[] = {
      {[](WebSocket& far) { (void)far.send(WebSocket::Text, "{}", test_patience()); },
       "the far deck's gateway said something that is no tunnel frame"},
      {[](WebSocket& far) { far.close(); }, "the far deck's gateway closed the tunnel"},
      {[](WebSocket& far) { far.socket().shut_down(); },
       "the far deck's tunnel was cut: the far side went without closing it"},
  };
  for (const Case& c : cases) {
    auto [near, far] = platform::websocket_pair();
    auto transport = start_far_tunnel(std::move(near));
    c.end(far);
    EXPECT_EQ(read_all(*transport, 1), c.reason);
    EXPECT_FALSE(transport->write_all("typed too late"));
  }
}

TEST(Tunnel, ClosingItTellsTheGateway) {
  auto [near, far] = platform::websocket_pair();
  auto transport = start_far_tunnel(std::move(near));
  ASSERT_TRUE(transport->write_all("last"));
  // Receiving this before the close matters: the tunnel's loop stops as soon as its state is
  // closed, without sending what is still queued.
  EXPECT_EQ(far.receive(test_patience())->bytes, "last");
  transport->close();
  EXPECT_EQ(far.receive(test_patience()).error().kind, base::ErrorKind::NotConnected);
  EXPECT_EQ(read_all(*transport, 1), "far mux tunnel closed");
}

TEST(Tunnel, AGatewayThatTakesNothingIsGivenUp) {
  auto [near, far] = platform::websocket_pair();
  // unused
  auto transport = start_far_tunnel(std::move(near), seconds(0));
  while (transport->write_all(std::string(1 << 20, 'x'))) continue;
  EXPECT_EQ(read_all(*transport, 1),
            "the far deck's tunnel took nothing for 0 s, or its socket failed on a write");
}

// The queue is down to 0 first, so no deadline stands. Bytes move at 100 s and the limit is 10 s,
// so the deadline is 110 s. At 109 s one byte moves, which makes it 119 s: 118 s is not over yet,
// and 119 s is. The note of 99 and 99 shows that a longer queue alone doesn't renew the time.
TEST(StallWatch, CountsAnewWheneverBytesMove) {
  StallWatch watch(seconds(10));
  base::Instant start{seconds(100)};
  watch.note(5, 0, start);
  EXPECT_FALSE(watch.deadline());
  watch.note(90, 80, start);
  watch.note(80, 80, start + seconds(9));
  EXPECT_EQ(watch.deadline(), start + seconds(10));
  watch.note(80, 79, start + seconds(9));
  EXPECT_FALSE(watch.is_over(start + seconds(18)));
  watch.note(99, 99, start + seconds(18));
  EXPECT_TRUE(watch.is_over(start + seconds(19)));
}

}  // namespace
}  // namespace headless
