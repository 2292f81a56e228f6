#include "platform/desktop/server_clock.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(ServerClock, TellsTheAgeOfEventsWhateverTheServerCounts) {
  for (uint32_t difference : {0u, 1'800'000u, 4'000'000'000u}) {
    ServerClock clock;
    auto age = [&](uint32_t happened, uint32_t arrives) {
      return arrives - clock.local_time(happened - difference, arrives);
    };
    EXPECT_EQ(age(1000, 1002), 0u) << "the first one came at once, as far as anybody knows";
    EXPECT_EQ(age(2000, 2001), 0u);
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

}  // namespace
}  // namespace platform
