/*
 * Runs a Client against a real local socket, but hands `read()` made-up times, so that a silence
 * of twenty seconds takes none. What the test writes at `theirs` is read by the Client at once,
 * and the count in the Host tells how many requests got through. The Client's own frames stay in
 * its outbox until `answer_pings()` has them written.
 */
#include "peers/brain/client.h"

#include <gtest/gtest.h>

#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace brain {
namespace {

using base::Instant;
using std::chrono::seconds;

struct Questions : Host {
  const mux_proto::ServerHello& hello() const override { return ours; }
  std::shared_ptr<Pane> find_pane(std::string_view) const override { return nullptr; }
  void answer(Client&, mux_proto::Request) override { ++count; }

  mux_proto::ServerHello ours{.proto = mux_proto::our_version};
  int count = 0;
};

struct ClientTest : ::testing::Test {
  void say(uint32_t stream, const mux_proto::Message& message, Instant now) {
    EXPECT_TRUE(theirs.write_all(mux_proto::encode_frame(message, stream)));
    // The frame is already in the socket, so this one read gets it, together with any Pong that
    // `answer_pings()` left there.
    client.read(now);
  }
  void ask(Instant now) {
    const std::string question = mux_proto::encode_control(mux_proto::Request{.method = "what"});
    say(mux_proto::control_stream, mux_proto::Control{question}, now);
  }
  /// As a client does that is alive. Nothing of it has come yet.
  void answer_pings(Instant now) {
    // `read()` only queues a Ping; without this it would never reach the other end.
    client.write(now);
    std::string heard(4096, 0);
    heard.resize(theirs.read(heard).value());
    std::string_view frames = heard;
    // The first line is queued once, when the Client is made, so only the first call in a test
    // meets it.
    if (heard.starts_with(mux_proto::first_line))
      frames.remove_prefix(mux_proto::first_line.size());
    while (auto frame = mux_proto::take_frame(frames)) {
      const mux_proto::Decoded message = mux_proto::decode_frame(frame->kind, frame->body);
      if (auto* ping = std::get_if<mux_proto::Ping>(&**message))
        EXPECT_TRUE(theirs.write_all(
            mux_proto::encode_frame(mux_proto::Pong{ping->payload}, mux_proto::connection_stream)));
    }
  }

  // The order of the members matters: `connect()` needs the time and the listener, and the Client
  // needs a connection to accept and a Host that outlives it.
  const Instant start = Instant::clock::now();
  testing::TempFolder folder;
  platform::Listener listener = platform::network().listen(folder / "socket").value();
  platform::Socket theirs =
      platform::network().connect(folder / "socket", start + seconds(10)).value();
  Questions host;
  Client client{listener.accept().value(), 1, host};
};

TEST_F(ClientTest, WhatComesAfterALongSilenceCountsOnceTheClientAnswers) {
  say(mux_proto::connection_stream,
      mux_proto::Hello{mux_proto::ClientHello::create("main").to_json()}, start);
  ask(start + seconds(8));
  EXPECT_EQ(host.count, 1);
  // Twelve seconds after the last frame, so this request is held back behind a Ping. The next one
  // comes without a pause, but waits too, as the Ping is still unanswered.
  ask(start + seconds(20));
  ask(start + seconds(20));
  EXPECT_EQ(host.count, 1) << "it may have given up, and have said the same elsewhere";
  answer_pings(start + seconds(20));
  ask(start + seconds(21));
  // The two held requests, the Pong and the new request are now taken in order: 1 + 3.
  EXPECT_EQ(host.count, 4);
}

TEST_F(ClientTest, AnAnswerThatWasHeldUpItselfCountsNoMore) {
  say(mux_proto::connection_stream,
      mux_proto::Hello{mux_proto::ClientHello::create("main").to_json()}, start);
  ask(start + seconds(20));
  answer_pings(start + seconds(20));
  ask(start + seconds(40));  // the line broke again, and the client may have given up
  // The Pong for second 20 is read here, but twenty seconds of silence have led to a new question,
  // which has another time in it and so doesn't match.
  EXPECT_EQ(host.count, 0);
  answer_pings(start + seconds(40));
  ask(start + seconds(41));
  EXPECT_EQ(host.count, 3);
}

}  // namespace
}  // namespace brain
