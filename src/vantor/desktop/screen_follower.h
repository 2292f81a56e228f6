// The thread that follows the screen's refresh, and what it sees of the platform.
#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "base/thread.h"
#include "vantor/desktop/platform_parts.h"
#include "vantor/render/vsync_provider.h"

namespace vantor {

class ScreenFollower final : public VsyncHost {
 public:
  /// `device_replaced` is called on the thread.
  ScreenFollower(std::shared_ptr<PlatformParts> platform,
                 std::function<void(const GpuDevices&)> device_replaced);
  /// The windows are gone by then: the thread waits for no answer of theirs.
  ~ScreenFollower() override;

  /// The main thread has handled a message, which may have asked for frames.
  void message_handled(platform::UINT message);

  base::Result<CompositionTiming> composition_timing() override;
  base::Result<> wait_for_refresh() override;
  void wait_while_idle() override;
  bool has_windows() override { return !ended_; }
  void invalidate_windows() override;
  void replace_devices(const GpuDevices& devices) override;
  void repaint_windows() override;

 private:
  std::shared_ptr<PlatformParts> platform_;
  std::function<void(const GpuDevices&)> device_replaced_;

  std::mutex lock_;
  std::condition_variable wanted_;
  std::atomic<bool> asleep_ = false;
  std::atomic<bool> ended_ = false;
  int idle_refreshes_ = 0;  // the thread's own

  base::Thread thread_;  // last: it uses all above
};

}  // namespace vantor
