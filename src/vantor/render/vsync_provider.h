// The thread that follows the screen's refresh: it asks the windows to paint when
// a frame is due, and gets a new graphics device for them when theirs is lost.
#pragma once
#include <cstdint>
#include <optional>

#include "base/result.h"
#include "platform/os/clock.h"
#include "vantor/platform/dispatcher.h"
#include "vantor/render/gpu_devices.h"

namespace vantor {

/// What the compositor tells about the screen.
struct CompositionTiming {
  uint64_t ticks_per_second = 0;
  uint64_t refresh_period_ticks = 0;
  /// Refreshes a second, as a fraction.
  uint32_t rate_numerator = 0;
  uint32_t rate_denominator = 0;
};

/// The screen's refresh interval; that of 60 Hz where the compositor tells nothing sensible.
Duration refresh_interval_of(const base::Result<CompositionTiming>& timing);

/// The windows and the screen, as the thread sees them. It holds no lock while it
/// calls these.
class VsyncHost {
 public:
  virtual ~VsyncHost() = default;

  virtual base::Result<CompositionTiming> composition_timing() = 0;
  /// Returns at the screen's next refresh.
  virtual base::Result<> wait_for_refresh() = 0;
  /// Sleeps as long as nobody has set `frame_pacing.activity` and every window is
  /// clean and has shown its last frame. An idle program uses no processor time.
  virtual void wait_while_idle() = 0;
  /// False ends the thread.
  virtual bool has_windows() = 0;
  /// Asks every window to paint when it gets to it.
  virtual void invalidate_windows() = 0;

  /// The device was replaced: returns when everything that draws has moved over.
  virtual void replace_devices(const GpuDevices& devices) = 0;
  /// Makes every window paint, changed or not.
  virtual void repaint_windows() = 0;
};

/// Decides at which refreshes the windows are asked to paint.
class RedrawPacer {
 public:
  /// Asked at each refresh. `activity`: somebody has asked for frames since the last.
  bool wants_redraw(Instant now, Duration refresh_interval, bool activity);

 private:
  bool is_candidate(Duration refresh_interval, bool activity);

  uint32_t frame_budget_ = 0;
  uint32_t idle_rounds_ = 0;
};

/// The thread's body: runs until the host has no windows any more.
void run_vsync_provider(VsyncHost& host, GpuDevices devices,
                        const platform::Clock& clock = platform::system_clock());

}  // namespace vantor
