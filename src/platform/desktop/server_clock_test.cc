/*
 * Checks the ages that ServerClock gives to events, with made-up times instead of a server: under
 * clocks that are offset, that drift apart, and that stood still during sleep.
 */
#include "platform/desktop/server_clock.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(ServerClock, TellsTheAgeOfEventsWhateverTheServerCounts) {
  // The largest makes the server's times wrap around below zero.
  for (uint32_t difference : {0u, 1'800'000u, 4'000'000'000u}) {
    ServerClock clock;
    auto age = [&](uint32_t happened, uint32_t arrives) {
      return arrives - clock.local_time(happened - difference, arrives);
    };
    EXPECT_EQ(age(1000, 1002), 0u) << "the first one came at once, as far as anybody knows";
    EXPECT_EQ(age(2000, 2001), 0u);
    // The best delay so far is 1 ms. In the 30999 ms since then the clocks may have drifted by 30,
    // which is taken off the age.
    EXPECT_EQ(age(3000, 33'000), 29'999u - 30u) << "stopped for half a minute";
    EXPECT_EQ(age(33'500, 33'501), 0u);
  }
}

TEST(ServerClock, FollowsAClockThatIsSlower) {
  for (uint32_t pause : {100u, 10'000u}) {
    ServerClock clock;
    for (uint32_t now = 0; now < 100'000'000; now += pause)
      ASSERT_LE(now - clock.local_time(now - now / 10'000, now), 1u) << now;
  }
}

TEST(ServerClock, KnowsThatTheServerSlept) {
  ServerClock clock;
  constexpr uint32_t slept = 600'000;
  auto age = [&](uint32_t pressed, uint32_t arrives, uint64_t read) {
    return arrives - clock.local_time(pressed - slept, arrives, read);
  };
  EXPECT_EQ(clock.local_time(1000, 1000, 5), 1000u);
  EXPECT_TRUE(clock.mark(10, 500'000));  // a list comes while it sleeps
  EXPECT_FALSE(clock.mark(11, 500'999));
  EXPECT_TRUE(clock.mark(20, 700'000));
  EXPECT_GT(age(700'010, 700'020, 9), slept / 2) << "the line may have been stopped";
  // Mark 20 is not read yet, so mark 10 counts. The time worked out lies long before it was sent,
  // which shows that the server slept, and the comparison starts anew.
  EXPECT_EQ(age(700'020, 700'030, 19), 0u) << "while the last mark was on its way";
  EXPECT_EQ(age(701'000, 701'010, 20), 0u);
  EXPECT_NEAR(age(702'000, 732'000, 20), 30'000, 100) << "stopped since";
}

}  // namespace
}  // namespace platform
