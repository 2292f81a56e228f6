/*
 * Cuts the connection's socket in a child process and checks that the next request ends it through
 * end_program.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/desktop/x11.h"

namespace platform {
namespace {

TEST(Display, EndsTheProgramWithoutCleaningUpWhenItGoesAway) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto lose_server = [] {
    // Only exit() would run this, so code 2 would betray a normal exit.
    std::atexit([] { _exit(2); });
    if (!connect_to_display()) return;
    shutdown(ConnectionNumber(x11()->display), SHUT_RDWR);
    XSync(x11()->display, false);
  };
  EXPECT_EXIT(lose_server(), testing::ExitedWithCode(1), "the X server is gone");
}

}  // namespace
}  // namespace platform
