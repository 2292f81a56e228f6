/*
 * Runs a thread that keeps pace with the desktop's composition and tells the windows what it
 * finds. The thread runs `run_vsync_provider` with this object as its host, while the main thread
 * reports through `message_handled`. The two meet in `asleep_`, `ended_` and `lock_`: after a
 * stretch without activity the thread sleeps in `wait_while_idle` until a handled message or the
 * destructor wakes it.
 */
#include "vantor/desktop/screen_follower.h"

#include "base/fatal.h"
#include "platform/desktop/composition.h"
#include "platform/os/program.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {

using namespace platform;

ScreenFollower::ScreenFollower(std::shared_ptr<PlatformParts> platform,
                               std::function<void(const GpuDevices&)> device_replaced)
    : platform_(std::move(platform)), device_replaced_(std::move(device_replaced)) {
  // Started in the body, when the members that the thread uses are ready.
  auto thread = base::Thread::start("VSyncProvider",
                                    [this] { run_vsync_provider(*this, platform_->devices); });
  if (!thread) base::fatal("VSyncProvider: {}", thread.error().text);
  thread_ = std::move(*thread);
}

ScreenFollower::~ScreenFollower() {
  // Set before the lock is taken: a thread about to sleep either sees it in its condition or is
  // already waiting when the notice comes.
  ended_ = true;
  std::lock_guard held(lock_);
  wanted_.notify_one();
}

// ---- Sleeping ----

/// Whoever types or points doesn't wait for the next refresh. A paint comes when nothing else
/// is to be done, so that it shows all there is.
void ScreenFollower::message_handled(UINT message) {
  constexpr std::chrono::milliseconds attention{80};
  std::optional<Instant> input = frame_pacing.last_input.get();
  if (message != WM_PAINT && input && Instant::clock::now() - *input < attention)
    invalidate_windows();
  if (!asleep_ || !frame_pacing.activity) return;
  // With the lock held, the notice can't fall between the thread's look at the condition and its
  // wait.
  std::lock_guard held(lock_);
  wanted_.notify_one();
}

void ScreenFollower::wait_while_idle() {
  // Windows are asked to paint now and then without a wish; after one such time
  // there is nothing left that they could show.
  constexpr int until_all_is_shown = 16;
  if (frame_pacing.activity) idle_refreshes_ = 0;
  // Sixteen idle calls in a row return at once, the seventeenth sleeps. The count starts over, so
  // a woken thread has sixteen more.
  if (++idle_refreshes_ <= until_all_is_shown) return;
  idle_refreshes_ = 0;
  std::unique_lock held(lock_);
  asleep_ = true;
  wanted_.wait(held, [&] { return ended_ || frame_pacing.activity; });
  asleep_ = false;
}

// ---- The screen ----

base::Result<CompositionTiming> ScreenFollower::composition_timing() {
  DWM_TIMING_INFO info;
  if (DwmGetCompositionTimingInfo(nullptr, &info) != S_OK)
    return std::unexpected(last_system_error());
  return CompositionTiming{.ticks_per_second = performance_frequency,
                           .refresh_period_ticks = info.qpcRefreshPeriod,
                           .rate_numerator = info.rateRefresh.uiNumerator,
                           .rate_denominator = info.rateRefresh.uiDenominator};
}

base::Result<> ScreenFollower::wait_for_refresh() {
  if (DwmFlush() == S_OK) return {};
  return std::unexpected(last_system_error());
}

// ---- The windows ----

void ScreenFollower::invalidate_windows() {
  // RDW_INVALIDATE alone marks the window and doesn't wait for the paint, unlike the sent message
  // in `repaint_windows`.
  for (HWND window : platform_->windows.all())
    RedrawWindow(window, nullptr, nullptr, RDW_INVALIDATE);
}

void ScreenFollower::replace_devices(const GpuDevices& devices) {
  auto pointer = reinterpret_cast<LPARAM>(&devices);
  // SendMessageW returns after the receiver has handled the message, so `devices` outlives the
  // handlers that read it through the pointer. The message window comes first, then the callback,
  // then the top-level windows.
  SendMessageW(platform_->message_window, devices_replaced_message, platform_->validation, pointer);
  device_replaced_(devices);
  for (HWND window : platform_->windows.all())
    SendMessageW(window, devices_replaced_message, platform_->validation, pointer);
}

void ScreenFollower::repaint_windows() {
  for (HWND window : platform_->windows.all())
    SendMessageW(window, force_paint_message, platform_->validation, 0);
}

}  // namespace vantor
