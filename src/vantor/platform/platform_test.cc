/*
 * Checks the value types and helpers around the platform with fixed inputs, and drives the fake
 * platform and fake text system through their real interfaces. Frame pacing is state that outlives
 * a call, so its test sets each case up and puts plain values back at the end.
 */
#include "vantor/platform/platform.h"

#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_platform.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

TEST(PlatformDisplay, AWindowWithoutAPlaceIsCentred) {
  PlatformDisplay small{.bounds = {{0, 0}, {1280, 720}}};
  PlatformDisplay large{.display_id = 1, .bounds = {{1280, 0}, {2560, 1440}}};
  EXPECT_EQ(small.default_bounds(), small.bounds);
  // Six tenths of each side, centred: 2560 * 0.6 = 1536, and 1280 + (2560 - 1536) / 2 = 1792.
  EXPECT_EQ(large.default_bounds(), (Bounds{{1792, 288}, {1536, 864}}));

  const PlatformDisplay displays[] = {small, large};
  auto centered = [&](std::optional<uint32_t> id, std::optional<PlatformDisplay> primary) {
    return centered_window_bounds(id, {1000, 680}, displays, primary);
  };
  EXPECT_EQ(centered(1, small), (Bounds{{2060, 380}, {1000, 680}}));
  EXPECT_EQ(centered({}, small), (Bounds{{140, 20}, {1000, 680}}));
  EXPECT_EQ(centered(7, small), (Bounds{{140, 20}, {1000, 680}}));  // unplugged meanwhile
  EXPECT_EQ(centered({}, {}), (Bounds{{0, 0}, {1000, 680}}));
  const PlatformDisplay tiny{.bounds = {{10, 0}, {960, 540}}};  // a usual one at 200 %
  // 1000 by 680 exceeds this display in both directions, so the window gets exactly the display's
  // place.
  EXPECT_EQ(centered({}, tiny), tiny.bounds);
}

TEST(FramePacing, FramesFollowTheCapAndTheRefresh) {
  set_frame_rate_cap(250);
  // Caps are held between 1 and 100 frames a second: 250 counts as 100, and 0 as 1.
  EXPECT_EQ(paced_frame_interval({}), 10ms);
  set_frame_rate_cap(0);
  EXPECT_EQ(paced_frame_interval({}), 1s);
  set_frame_rate_cap(60);
  EXPECT_EQ(paced_frame_interval({}), 16666667ns);
  frame_pacing.follow_refresh = true;
  set_frame_rate_cap(30);
  // Following the refresh gives whole refreshes, here 3 * 6 ms; the cap of 30 would have meant
  // about 33 ms.
  EXPECT_EQ(paced_frame_interval(6ms), 18ms);
  EXPECT_EQ(paced_frame_interval(25ms), 25ms);
  EXPECT_EQ(paced_frame_interval({}), 10ms);
  frame_pacing.follow_refresh = false;
  set_frame_rate_cap(100);

  TimeMark mark;
  EXPECT_EQ(mark.get(), std::nullopt);
  // The clock's zero is a valid time and must differ from a mark that was never set.
  mark.set(Instant());
  EXPECT_EQ(mark.get(), Instant());
}

TEST(PromptAnswer, HasItsKindByItsLabel) {
  EXPECT_EQ(PromptAnswer::from_label("Ok").kind, PromptAnswer::Kind::Ok);
  EXPECT_EQ(PromptAnswer::from_label("OK").kind, PromptAnswer::Kind::Other);
  EXPECT_EQ(PromptAnswer::from_label("Cancel").kind, PromptAnswer::Kind::Cancel);
}

TEST(PlatformKey, IsKnownOnlyWhileItsMessageIsHandled) {
  {
    PlatformKeyScope scope({PlatformKey::Kind::VirtualKey, 86, {.control = true}});
    EXPECT_EQ(last_platform_key().code, 86u);
  }
  EXPECT_EQ(last_platform_key().kind, PlatformKey::Kind::None);
}

TEST(FakePlatform, RunsUntilTheWorkBeforeTheQuitIsDone) {
  FakePlatform platform;
  std::string log;
  platform.callbacks.on_quit = [&] { log += "quit"; };
  platform.run([&] {
    platform.foreground_executor().spawn([&] { log += "first "; }).detach();
    platform.quit();
    // Queued after the quit, so it is dropped, while the task queued before still runs.
    platform.foreground_executor().spawn([&] { log += "never "; }).detach();
  });
  EXPECT_EQ(log, "first quit");
}

TEST(FakePlatform, ShapesTextWithFixedAdvances) {
  FakeTextSystem text;
  FontId font = text.font_id({}).value();
  // The run's length counts UTF-8 bytes: 1 + 3 + 1 = 5. The advances are 5, 10 and 5, so byte 4,
  // where "b" starts, stands at 15.
  LineLayout line = text.layout_line("a端b", 10, std::vector<FontRun>{{5, font}});
  EXPECT_EQ(line.width, 20);
  EXPECT_EQ(line.x_for_index(4), 15);
}

}  // namespace
}  // namespace vantor
