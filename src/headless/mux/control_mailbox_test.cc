/*
 * Checks the mailbox through its public calls, with fixed moments instead of a clock so that the
 * expected times are exact. The helper take drains one batch and decodes it into a short text,
 * which lets a test compare frames and their order at once. The last two tests walk a ping through
 * queueing, writing and answering, and count on the first ping of a new mailbox having number 1.
 */
#include "headless/mux/control_mailbox.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>

#include "mux_proto/frame.h"
#include "testing/moment.h"

namespace headless {
namespace {

using std::chrono::seconds;
using ::testing::start;

/// The frames that are written next, as "stream/kind:value".
std::string take(ControlMailbox& mailbox, uint64_t signs_of_life = 0) {
  std::string bytes;
  mailbox.take(bytes, start, signs_of_life);
  std::string_view rest = bytes;
  std::string seen;
  while (auto frame = mux_proto::take_frame(rest)) {
    auto message = mux_proto::decode_frame(frame->kind, frame->body).value().value();
    if (auto* credit = std::get_if<mux_proto::Credit>(&message)) {
      seen += fmt::format("credit {} {},", frame->stream, credit->bytes);
    } else if (auto* pong = std::get_if<mux_proto::Pong>(&message)) {
      // A pong shows the length of its payload, not the content.
      seen += fmt::format("pong {},", pong->payload.size());
    } else if (std::holds_alternative<mux_proto::Ping>(message)) {
      seen += "ping,";
    }
  }
  return seen;
}

TEST(ControlMailbox, CreditOfOneStreamIsAddedUp) {
  ControlMailbox mailbox;
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(mailbox.add_credit(2, 100));
    EXPECT_FALSE(mailbox.add_credit(3, 1));
  }
  EXPECT_FALSE(mailbox.add_pong("abc"));
  // Pongs precede credits even when added later. Stream 2 got 3 times 100 and stream 3 got 3 times
  // 1, each in a single frame.
  EXPECT_EQ(take(mailbox), "pong 3,credit 2 300,credit 3 3,");
  EXPECT_EQ(take(mailbox), "");

  // The earlier 300 were taken along with their entry, so the sum starts anew and the largest
  // 32-bit value just fits.
  EXPECT_FALSE(mailbox.add_credit(2, 0xFFFFFFFF));
  EXPECT_STREQ(mailbox.add_credit(2, 1), "mux control CREDIT overflow");
}

TEST(ControlMailbox, WhatCannotBeWrittenSoonIsBounded) {
  ControlMailbox mailbox;
  // These 128,000 bytes are also more than one batch carries, which the check of more below needs.
  for (int i = 0; i < 64; ++i) EXPECT_FALSE(mailbox.add_pong(std::string(2000, 'x')));
  EXPECT_STREQ(mailbox.add_pong(""), "mux control PONG record limit exceeded");
  // 4032 streams and the 64 pongs make exactly 4096 entries. Stream 1 would need another, while
  // stream 64 already has one.
  for (int i = 64; i < 4096; ++i) EXPECT_FALSE(mailbox.add_credit(i, 1));
  EXPECT_STREQ(mailbox.add_credit(1, 1), "mux control mailbox is full");
  EXPECT_FALSE(mailbox.add_credit(64, 1));

  std::string batch;
  EXPECT_TRUE(mailbox.take(batch, start, 0).more);
  // The byte limit counts pongs alone, so the credits that follow them need some room on top.
  EXPECT_LE(batch.size(), 65'536 + 64 * 13);

  ControlMailbox large;
  EXPECT_FALSE(large.add_pong(std::string(32 << 20, 'x')));
  // Twice 32 MiB reaches the limit of 64 MiB exactly, which is still allowed; one more byte is
  // not.
  EXPECT_FALSE(large.add_pong(std::string(32 << 20, 'x')));
  EXPECT_STREQ(large.add_pong("x"), "mux control PONG byte limit exceeded");
}

TEST(ControlMailbox, OnePingIsOutUntilAnyFrameComes) {
  ControlMailbox mailbox;
  EXPECT_FALSE(mailbox.silent_since(start, 0));
  EXPECT_TRUE(mailbox.add_ping(start, 0));
  EXPECT_FALSE(mailbox.add_ping(start, 0));
  // Waiting to be written behind much else is not the brain's silence.
  EXPECT_EQ(mailbox.silent_since(start + seconds(3), 0), start + seconds(3));
  EXPECT_EQ(take(mailbox), "ping,");
  EXPECT_EQ(take(mailbox), "");
  mailbox.ping_written(1, start + seconds(1), start + seconds(2));
  // The write ended at 1 s but the link drained at 2 s, and the later one counts. The 9 s passed
  // here have no effect once the ping is written.
  EXPECT_EQ(mailbox.silent_since(start + seconds(9), 0), start + seconds(2));

  // A frame answers it, also one that isn't the pong.
  EXPECT_FALSE(mailbox.silent_since(start, 1));
  EXPECT_TRUE(mailbox.add_ping(start, 1));
  // The count moved from 1 to 2 while the ping was queued, so it is no longer needed.
  EXPECT_EQ(take(mailbox, 2), "");
}

TEST(ControlMailbox, ARoundTripIsMeasuredFromBothEndsOfTheWrite) {
  for (bool answered_first : {false, true}) {
    ControlMailbox mailbox;
    mailbox.add_ping(start - seconds(4), 0);
    std::string frame;
    mailbox.take(frame, start, 0);
    std::string_view payload = std::string_view(frame).substr(mux_proto::header_size);
    base::Instant written = start + seconds(1);
    // At 0 s the answer comes before the write ends at 1 s, at 3 s after it.
    base::Instant answered = start + seconds(answered_first ? 0 : 3);

    EXPECT_FALSE(mailbox.pong_received(payload.substr(1), answered));
    // This has the right length but another number; the payload above is one byte short.
    EXPECT_FALSE(mailbox.pong_received("87654321", answered));
    std::optional<RoundTrip> trip;
    if (answered_first) {
      EXPECT_FALSE(mailbox.pong_received(payload, answered));
      trip = mailbox.ping_written(1, written, written);
    } else {
      EXPECT_FALSE(mailbox.ping_written(1, written, written));
      trip = mailbox.pong_received(payload, answered);
    }
    ASSERT_TRUE(trip);
    EXPECT_EQ(trip->local_queue, seconds(4));
    // Answered first, the difference is minus 1 s and is raised to zero; otherwise it is 3 s less
    // 1 s.
    EXPECT_EQ(trip->lower, seconds(answered_first ? 0 : 2));
    EXPECT_EQ(trip->upper, seconds(answered_first ? 0 : 3));
    EXPECT_FALSE(mailbox.pong_received(payload, answered));
  }
}

}  // namespace
}  // namespace headless
