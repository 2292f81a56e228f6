/*
 * Checks the exact lines in the log with a clock set by hand, and that an unusable or absent
 * folder is silently accepted.
 */
#include "headless/mux/trace_log.h"

#include <gtest/gtest.h>

#include "testing/temp_folder.h"

namespace headless {
namespace {

TEST(TraceLog, EachEventIsALineWithItsTime) {
  testing::TempFolder folder;
  platform::ManualClock clock;
  // Neither folder exists yet; the first write creates both.
  TraceLog log(folder / "new/config", clock);
  log.write("mux-lost", "the first reason");
  // 3,723,042 ms are 1 h, 2 min, 3 s and 42 ms.
  clock.advance(std::chrono::milliseconds(3'723'042));
  log.write("mux-resend", "p1: 2 inputs");
  EXPECT_EQ(testing::read_file(folder / "new/config/trace.log"),
            "2026-03-07 01:00:00.000 event mux-lost the first reason\n"
            "2026-03-07 02:02:03.042 event mux-resend p1: 2 inputs\n");
}

TEST(TraceLog, AFolderThatCannotBeWrittenIsNoFault) {
  testing::TempFolder folder;
  testing::write_file(folder / "taken", "");
  // A file stands where the folder should be, so the log can't be opened.
  TraceLog log(folder / "taken");
  log.write("mux-lost", "x");
  TraceLog(std::nullopt).write("mux-lost", "x");
  EXPECT_EQ(testing::read_file(folder / "taken"), "");
}

}  // namespace
}  // namespace headless
