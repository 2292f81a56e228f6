#include "peers/gateway/relay.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <thread>

#include "mux_proto/frame.h"
#include "platform/web/testing/connected_pair.h"

namespace gateway {
namespace {

TEST(Relay, WhatCameAlongWithALongMessageDoesNotWaitForTheNextOne) {
  std::array<int, 2> ends{};
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
  const platform::Socket near{platform::Descriptor(ends[0])};
  const platform::Socket brain{platform::Descriptor(ends[1])};
  const platform::Wake stop = platform::Wake::create().value();
  std::atomic<base::Instant> last_input = base::Instant::max();
  auto [client, server] = platform::websocket_pair();
  std::jthread relaying([&, server = std::move(server)]() mutable {
    relay(std::move(server), near, stop, last_input);
  });

  // More than the brain takes at once.
  const std::string paste(1 << 20, 'p'), key = "k";
  ASSERT_TRUE(client.write(platform::WebSocket::Binary, paste));
  ASSERT_TRUE(client.send(platform::WebSocket::Binary, key, platform::test_patience()));
  std::string got(paste.size() + key.size(), '\0');
  for (size_t count = 0; count < got.size();) {
    auto waited = wait_for(brain.descriptor(), platform::Want::Read,
                           base::Instant::clock::now() + std::chrono::seconds(10));
    if (!waited || *waited != platform::Waited::Ready) {
      ADD_FAILURE() << count << " bytes of " << got.size();
      break;
    }
    count += brain.read(std::span(got).subspan(count)).value();
  }
  EXPECT_TRUE(got == paste + key);
  stop.set();
}

TEST(InputWatch, KnowsWhatAPersonDoesHoweverTheBytesAreCut) {
  using namespace mux_proto;
  struct Case {
    Message message;
    bool is_input;
  };
  const Case cases[] = {
      {Control{"{}"}, false}, {Input{1, "ls"}, true},  {Ping{"!!!!!!!!!!"}, false},
      {Credit{100}, false},   {Text{2, 0, "a"}, true}, {Resize{}, false},
      {Pong{}, false},        {Control{"{}"}, true},   {Resume{}, false}};
  for (size_t piece : {1, 4, 9, 10, 1000}) {
    InputWatch watch;
    for (const Case& c : cases) {
      const std::string frame = encode_frame(c.message, first_pane_stream);
      bool has_input = false;
      for (size_t at = 0; at < frame.size(); at += piece)
        has_input |= watch.sees_input(std::string_view(frame).substr(at, piece));
      EXPECT_EQ(has_input, c.is_input) << c.message.index() << " in pieces of " << piece;
    }
  }
}

}  // namespace
}  // namespace gateway
