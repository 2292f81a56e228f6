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
  ServerClock clock;
  uint32_t told = 0;
  for (uint32_t now = 0; now < 100'000'000; now += 10'000, told += 9'999)
    EXPECT_LE(now - clock.local_time(told, now), 1u);
}

}  // namespace
}  // namespace platform
