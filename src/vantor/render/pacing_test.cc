/*
 * Tests how the renderer paces its frames and gets its device back. Where exact durations are
 * expected, time is passed in or comes from a ManualClock; FakeHost stands for the windows and
 * TiredDriver for a driver that refuses at first. The tests share frame_pacing and the
 * environment, so what one of them sets there stays set for the next unless it is undone.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/gpu/driver.h"
#include "platform/os/testing/stand_in.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/render/gpu_timer.h"
#include "vantor/render/present_pacing.h"
#include "vantor/render/vsync_provider.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

TEST(RefreshInterval, MakesTheBestOfWhatTheCompositorTells) {
  struct Case {
    base::Result<CompositionTiming> timing;
    Duration interval;
  };
  // 166'660 / 10'000'000 s is 16.666 ms. With 60 or 16 in that place, the expected value follows
  // the rate beside it instead: 1 s / 144 is 6.944 ms. Zeros or an error have to give 60 Hz.
  const Case cases[] = {
      {CompositionTiming{10'000'000, 166'660, 60, 1}, 16'666us},
      {CompositionTiming{10'000'000, 60, 60, 1}, 16'666us},
      {CompositionTiming{10'000'000, 0, 0, 0}, 16'666us},
      {CompositionTiming{1000, 16, 144, 1}, 6944us},
      {base::fail(base::ErrorKind::Other, "no compositor"), 16'666us},
  };
  for (const Case& c : cases)
    EXPECT_EQ(std::chrono::floor<std::chrono::microseconds>(refresh_interval_of(c.timing)),
              c.interval);
}

TEST(RedrawPacer, PaintsWhenAskedAndNowAndThenOtherwise) {
  constexpr Duration refresh = 6944us;  // 144 Hz: a frame lasts two refreshes
  Instant now = std::chrono::steady_clock::now();
  frame_pacing.last_input.set(now - 10s);
  frame_pacing.last_frame.set(now - 10s);
  RedrawPacer pacer;
  EXPECT_TRUE(pacer.wants_redraw(now, refresh, true));
  EXPECT_TRUE(pacer.wants_redraw(now, refresh, false)) << "the request lasts for a frame";
  EXPECT_TRUE(pacer.wants_redraw(now, refresh, false));
  int painted = 0;
  // The time passed in stands still, so the pacer has to count calls: one in eight is granted, ten
  // in 80.
  for (int i = 0; i < 80; ++i) painted += pacer.wants_redraw(now, refresh, false);
  EXPECT_EQ(painted, 10);

  frame_pacing.last_frame.set(now - 1ms);
  EXPECT_FALSE(pacer.wants_redraw(now, refresh, true)) << "a frame has just been drawn";
  frame_pacing.last_input.set(now - 50ms);
  EXPECT_TRUE(pacer.wants_redraw(now, refresh, true)) << "unless somebody is typing";
}

/// A platform with one window that closes after some refreshes.
struct FakeHost : VsyncHost {
  explicit FakeHost(const platform::ManualClock& clock) : clock(clock) {}

  base::Result<CompositionTiming> composition_timing() override {
    return CompositionTiming{10'000'000, 166'660, 60, 1};
  }
  // Moves the clock by a refresh instead of sleeping, so the time a run takes can be added up
  // exactly.
  base::Result<> wait_for_refresh() override {
    clock.advance(16'666us);
    frame_pacing.activity = true;
    return {};
  }
  void wait_while_idle() override {}
  // True five times, then false, which lets the run end.
  bool has_windows() override { return refreshes-- > 0; }
  void invalidate_windows() override { ++painted; }
  void replace_devices(const GpuDevices& devices) override { replacement = devices; }
  // Needs the replacement to have arrived already, so repainted also checks the order of the two
  // calls.
  void repaint_windows() override { repainted = replacement != nullptr; }

  const platform::ManualClock& clock;
  int refreshes = 5;
  int painted = 0;
  GpuDevices replacement;
  bool repainted = false;
};

/// Refuses the first few devices.
struct TiredDriver : gpu::Driver {
  explicit TiredDriver(int refusals) : refusals(refusals) {}
  base::Result<std::shared_ptr<gpu::Device>> create_device(gpu::Adapter adapter) override {
    asked.push_back(adapter);
    if (refusals-- > 0) return base::fail(base::ErrorKind::Other, "not now");
    return gpu::Driver::create_device(adapter);
  }
  int refusals;
  std::vector<gpu::Adapter> asked;
};

TEST(VsyncProvider, BringsBackALostDevice) {
  GpuDevices lost = create_gpu_devices().value();
  platform::ManualClock clock;
  FakeHost host(clock);
  run_vsync_provider(host, lost, clock);
  EXPECT_EQ(host.painted, 5);
  EXPECT_FALSE(host.replacement);

  lost->lose();
  TiredDriver driver(4);  // two attempts with two adapters each
  platform::StandIn<gpu::Driver> in_force(driver);
  FakeHost other(clock);
  Instant start = clock.now();
  run_vsync_provider(other, lost, clock);
  EXPECT_TRUE(other.repainted);
  EXPECT_NE(other.replacement, lost);
  // Four refusals use up two attempts; the third gets its first adapter, the fifth request in all.
  EXPECT_EQ(driver.asked.size(), 5u);
  // Six refreshes take 99.996 ms, five with a window and one more that finds none. The other 750
  // ms pass on the clock while the device is being brought back.
  EXPECT_EQ(clock.now() - start, 6 * 16'666us + 350ms + 2 * 100ms + 200ms);
}

TEST(GpuDevices, PreferTheCardUnlessToldOtherwise) {
  using enum gpu::Adapter;
  struct Case {
    const char* forced;
    int refusals;
    std::vector<gpu::Adapter> asked;
  };
  // A forced software adapter goes first, and a refusal falls back to the usual order: "yes" with
  // two refusals asks for Software, then Default, then Software again.
  const Case cases[] = {{"0", 0, {Default}},
                        {"", 1, {Default, Software}},
                        {"1", 0, {Software}},
                        {"yes", 2, {Software, Default, Software}}};
  for (const Case& c : cases) {
    setenv("ONDREL_VANTOR_WARP", c.forced, 1);
    TiredDriver driver(c.refusals);
    platform::StandIn<gpu::Driver> in_force(driver);
    EXPECT_TRUE(create_gpu_devices());
    EXPECT_EQ(driver.asked, c.asked) << c.forced;
  }
  unsetenv("ONDREL_VANTOR_WARP");
  // Unforced, there are two adapters to try, so two refusals leave none.
  TiredDriver driver(2);
  platform::StandIn<gpu::Driver> in_force(driver);
  EXPECT_THAT(create_gpu_devices().error().text, testing::HasSubstr("No Direct3D 11 compatible"));
}

TEST(PresentPacing, KeepsToTheTicksOfTheTestStand) {
  constexpr Duration tick{1'000'000'000 / 60};
  platform::ManualClock clock;
  StandPresent stand;
  stand.pacing = true;
  stand.start = clock.now();
  // Two and a half ticks in, the next is the third. The second call gets the fourth though the
  // clock hasn't moved, so the stand has to remember what it gave out.
  clock.advance(5 * tick / 2);
  EXPECT_EQ(next_present_time(stand, clock.now()), stand.start + 3 * tick);
  EXPECT_EQ(next_present_time(stand, clock.now()), stand.start + 4 * tick) << "the next one";
  // After a present at 4.5 ticks, tick 5 would be just half a tick away; keeping 0.9 of a tick
  // gives 5.4.
  stand.last_present = stand.start + 9 * tick / 2;
  EXPECT_EQ(next_present_time(stand, clock.now()), *stand.last_present + tick * 9 / 10)
      << "never much closer than a tick";
}

TEST(GpuTimer, MeasuresFramesAndLimitsTheirMarks) {
  setenv("ONDREL_PERF", "", 1);  // read when the statistics are first asked for
  GpuDevices device = create_gpu_devices().value();
  gpu::Context& context = device->context();
  size_t measured = 0;
  GpuTimer timer;
  for (int frame = 0; frame < 6; ++frame) {
    timer.begin_frame(context);
    for (int i = 0; i < 600; ++i) timer.mark(context, PassKind::Quads);
    timer.end_frame(context);
    context.flush();
  }
  with_perf_stats([&](PerfStats& stats) {
    measured = stats.gpu_frame_ns.size() + stats.dropped_gpu_frames;
    EXPECT_EQ(stats.gpu_pass_ns[static_cast<size_t>(PassKind::Quads)].size(),
              stats.gpu_frame_ns.size());
  });
  // Six frames share four slots: the last two reuse those of the first two, which by then have
  // been measured or counted as dropped.
  EXPECT_GE(measured, 2u) << "at most four frames are still on their way";
}

}  // namespace
}  // namespace vantor
