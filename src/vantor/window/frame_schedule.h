// When a window draws. The system asks for frames far more often than there is
// something to show; a request that isn't worth a frame costs a look at the clock.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "vantor/app/async_context.h"
#include "vantor/app/window_base.h"
#include "vantor/platform/dispatcher.h"

namespace vantor {

/// Shared by a window and the callback through which the system asks for its frames.
struct FrameSchedule {
  using Callback = std::move_only_function<void(Window&, App&)>;

  /// Called by the next request, once.
  std::vector<Callback> next_frame_callbacks;
  /// The last frame was drawn, but not shown.
  bool needs_present = false;
  std::optional<Instant> last_frame;

  /// Whether the last frame, and the screen's refresh, let another one follow now.
  bool is_due(Instant now) const;
};

/// Draws and shows a frame where there is reason to.
void handle_frame_request(const AsyncContext& app, WindowId window, FrameSchedule& schedule,
                          const WindowInvalidator& invalidator, FrameRequest request);

}  // namespace vantor
