/*
 * Feeds generated terminal output to torture(), which does its own checking. The seeds are fixed,
 * so a failing input comes back on the next run.
 */
#include "brindle_terminal/testing/torture.h"

#include <gmock/gmock.h>

#include <random>

#include "base/log.h"
#include "brindle_terminal/testing/random_output.h"

namespace brindle_terminal {
namespace {

TEST(Torture, LeavesTheTerminalWhole) {
  for (unsigned seed = 1; seed <= 300; ++seed) {
    std::minstd_rand random(seed);
    std::string input;
    for (int i = 0; i < 20; ++i) {
      input += random_output(random(), 20);
      // Three odd bytes close every round: one from 0xF5 to 0xF9, one from 2 to 31, one from 1 to
      // 12.
      input += static_cast<char>(0xF5 + random() % 5);
      input += static_cast<char>(2 + random() % 30);
      input += static_cast<char>(1 + random() % 12);
    }
    torture(input);
  }
}

TEST(Torture, CanBeWrittenToTheLog) {
  std::string log;
  base::set_log_sink([&](base::LogLevel, std::string_view, std::string_view text) { log += text; });
  base::set_log_level(base::LogLevel::Trace);
  for (unsigned seed = 1; seed <= 20; ++seed) torture(random_output(seed, 500));
  base::set_log_level(base::LogLevel::Warn);
  // The sink holds a reference to the local log, so it must be replaced before this test returns.
  base::set_log_sink({});
  EXPECT_THAT(log, testing::HasSubstr("Linefeed"));
  EXPECT_THAT(log, testing::HasSubstr(
                       "[unhandled hook] params=[1;2], ints: \"\", ignore: false, action: 'q'"));
}

}  // namespace
}  // namespace brindle_terminal
