/*
 * Runs the loop that follows the screen's refresh. Each round sleeps while all is idle, waits for
 * the refresh, publishes its time in frame_pacing, sees to a lost device and then lets RedrawPacer
 * decide whether the windows are asked to paint. Activity is read and cleared in one step, so a
 * request that comes later counts for the next round.
 */
#include "vantor/render/vsync_provider.h"

#include <algorithm>

#include "base/log.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view vsync_target = "vantor::platform::windows::vsync";
constexpr std::string_view platform_target = "vantor::platform::windows::platform";
constexpr std::string_view devices_target = "vantor::platform::windows::directx_devices";

/// How many refreshes one frame lasts.
int64_t refreshes_per_frame(Duration refresh_interval) {
  Duration paced = paced_frame_interval(refresh_interval);
  // Rounds up: a paced interval of 20 ms on a screen of 16 ms lasts 2 refreshes. The refresh
  // interval must not be 0.
  return (paced + refresh_interval - 1ns) / refresh_interval;
}

// To be called only once removed_reason() has failed, as its error is read here. `devices` is the
// loop's own and changes only on success. The windows are repainted after the host has moved to
// the new devices.
void recover(VsyncHost& host, GpuDevices& devices, const platform::Clock& clock) {
  base::log(base::LogLevel::Error, platform_target, "DirectX device lost detected: {}",
            devices->removed_reason().error().text);
  clock.sleep(350ms);
  for (int attempt = 0; attempt < 5; ++attempt) {
    if (attempt > 0) clock.sleep(100ms);
    base::Result<GpuDevices> created = create_gpu_devices();
    if (!created) {
      base::log(base::LogLevel::Error, devices_target,
                "Failed to recreate new DirectX devices after device lost: {}",
                created.error().text);
      continue;
    }
    devices = std::move(*created);
    base::log(base::LogLevel::Info, platform_target, "DirectX devices successfully recreated.");
    host.replace_devices(devices);
    clock.sleep(200ms);
    host.repaint_windows();
    return;
  }
  // The next refresh finds the device still lost and tries again.
  base::log(base::LogLevel::Error, platform_target,
            "Failed to recover DirectX devices after multiple attempts.");
}

}  // namespace

Duration refresh_interval_of(const base::Result<CompositionTiming>& timing) {
  constexpr Duration usual = 16'666'000ns;
  if (!timing) {
    base::log(base::LogLevel::Error, vsync_target, "Failed to get DWM interval: {}",
              timing.error().text);
    return usual;
  }
  // In whole ticks: 10 MHz gives 10, and a period of 166,667 ticks gives 16,666 µs. A clock below
  // 1 MHz gives 0, which must not be divided by.
  uint64_t ticks_per_us = timing->ticks_per_second / 1'000'000;
  uint64_t interval_us = ticks_per_us ? timing->refresh_period_ticks / ticks_per_us : 0;
  // Less than a millisecond isn't believed, and the rate is used if there is one: 60000/1001 gives
  // 16,683 µs.
  if (interval_us < 1000 && timing->rate_numerator)
    interval_us = uint64_t{timing->rate_denominator} * 1'000'000 / timing->rate_numerator;
  return interval_us ? std::chrono::microseconds(interval_us) : usual;
}

bool RedrawPacer::is_candidate(Duration refresh_interval, bool activity) {
  if (activity) {
    // Activity also pays for this many further rounds, so that a frame held back by the pacing
    // still gets its turn after the requests end.
    frame_budget_ =
        static_cast<uint32_t>(std::max<int64_t>(1, refreshes_per_frame(refresh_interval)));
  } else if (frame_budget_ > 0) {
    --frame_budget_;
  } else {
    // With the budget spent, seven rounds are passed over and the eighth counts. Returning here
    // keeps the count going; the other branches reset it.
    return ++idle_rounds_ % 8 == 0;
  }
  idle_rounds_ = 0;
  return true;
}

bool RedrawPacer::wants_redraw(Instant now, Duration refresh_interval, bool activity) {
  if (!is_candidate(refresh_interval, activity)) return false;
  // Whoever types sees the answer at the next refresh.
  std::optional<Instant> input = frame_pacing.last_input.get();
  // Skips the distance from the last frame, checked below, but not the candidate check above.
  if (input && now - *input < 80ms) return true;
  std::optional<Instant> frame = frame_pacing.last_frame.get();
  int64_t refreshes = refreshes_per_frame(refresh_interval);
  if (!frame || refreshes < 2) return true;
  // The last frame must be at least `refreshes` minus one and a half intervals old: half an
  // interval for 2, one and a half for 3. The slack allows for uneven timing, and doubling both
  // sides keeps to whole numbers.
  return 2 * (now - *frame) >= (2 * refreshes - 3) * refresh_interval;
}

void run_vsync_provider(VsyncHost& host, GpuDevices devices, const platform::Clock& clock) {
  Duration interval = refresh_interval_of(host.composition_timing());
  RedrawPacer pacer;
  while (true) {
    host.wait_while_idle();
    Instant start = clock.now();
    // A wait that fails or returns at once would make this loop spin, so it sleeps for an interval
    // instead.
    if (!host.wait_for_refresh() || clock.now() - start < 1ms) {
      base::log(base::LogLevel::Trace, vsync_target,
                "VSyncProvider::wait_for_vsync() took less time than expected");
      clock.sleep(interval);
    }
    frame_pacing.vsync_interval_us = static_cast<uint64_t>(interval / 1us);
    frame_pacing.last_vsync.set(clock.now());

    if (!devices->removed_reason()) recover(host, devices, clock);
    if (!host.has_windows()) return;
    if (pacer.wants_redraw(clock.now(), interval, frame_pacing.activity.exchange(false)))
      host.invalidate_windows();
  }
}

}  // namespace vantor
