/*
 * Decides whether a frame request is worth answering and, if so, runs the waiting callbacks, draws
 * what has changed and presents it. Requests that force a draw or must present skip the pacing
 * check; the others have to be due, by recent input or by the time since the last frame. The
 * callbacks run before the dirty flag is read, so what they change can still be drawn by the same
 * request.
 */
#include "vantor/window/frame_schedule.h"

#include <fmt/format.h>

#include <cstdlib>
#include <string_view>

#include "base/console.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/platform/log_error.h"
#include "vantor/window/window.h"

namespace vantor {

using namespace std::chrono_literals;

namespace {

/// Whether KELM_MEASUREMENTS asks for the duration of every frame.
bool is_measuring() {
  static const bool on = [] {
    const char* value = std::getenv("KELM_MEASUREMENTS");
    return value && (value == std::string_view("true") || value == std::string_view("1"));
  }();
  return on;
}

/// Longer than half of the last refresh interval before a frame is due.
bool reaches(Duration since_last, Duration wanted, Duration refresh) {
  if (refresh <= Duration::zero()) return since_last >= wanted;
  // Rounds the wanted time up to whole refreshes; the next line takes off half of one, so a
  // request that comes a little early still counts. With a refresh of 10ms and 16ms wanted,
  // intervals is 2 and a frame is due from 15ms on.
  int64_t intervals = std::max<int64_t>(1, (wanted + refresh - 1ns) / refresh);
  return 2 * since_last >= refresh * (2 * intervals - 1);
}

}  // namespace

bool FrameSchedule::is_due(Instant now) const {
  // Whoever types or points sees the answer at once.
  std::optional<Instant> input = frame_pacing.last_input.get();
  if (input && now - *input < 80ms) return true;
  if (!last_frame) return true;
  std::optional<Duration> refresh = frame_pacing.vsync_interval();
  return reaches(std::max(now - *last_frame, Duration::zero()), paced_frame_interval(refresh),
                 refresh.value_or(Duration::zero()));
}

void handle_frame_request(const AsyncContext& app, WindowId window, FrameSchedule& schedule,
                          const WindowInvalidator& invalidator, FrameRequest request) {
  const PlatformDispatcher& clock = *app.foreground().dispatcher();
  Instant now = clock.now();
  if (!request.must_present && !request.force_draw && !schedule.is_due(now)) return;

  if (!schedule.next_frame_callbacks.empty()) {
    // The list is emptied before the calls, so a callback that asks for yet another frame waits
    // for the next request and doesn't grow the list being walked.
    auto callbacks = std::exchange(schedule.next_frame_callbacks, {});
    log_error_with_module(app.update_window(window, [&](Window& self, App& app) {
      for (FrameSchedule::Callback& callback : callbacks) callback(self, app);
    }));
  }

  bool draws = request.force_draw || invalidator.dirty;
  if (!draws && !request.must_present && !schedule.needs_present) return;
  schedule.last_frame = now;
  frame_pacing.last_frame.set(now);
  Instant start = clock.now();
  log_error_with_module(app.update_window(window, [&](Window& self, App& app) {
    if (draws) self.draw(app);
    self.present();
    if (draws) reset_element_arena();
  }));
  if (draws && is_measuring()) {
    std::chrono::duration<double, std::milli> duration = clock.now() - start;
    base::write_to_console(fmt::format("frame duration: {}ms\n", duration.count()));
  }
}

}  // namespace vantor
