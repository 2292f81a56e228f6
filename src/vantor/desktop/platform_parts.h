// What the platform and its windows share.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>

#include "platform/desktop/pointer.h"
#include "vantor/desktop/window_list.h"
#include "vantor/desktop/windows_dispatcher.h"
#include "vantor/platform/executor.h"
#include "vantor/render/gpu_devices.h"

namespace vantor {

struct PlatformParts {
  PlatformParts(platform::HWND message_window, uint64_t validation)
      : message_window(message_window), validation(validation) {}

  /// The platform's message window, and the number that its messages carry.
  const platform::HWND message_window;
  const uint64_t validation;
  const std::shared_ptr<WindowsDispatcher> dispatcher =
      std::make_shared<WindowsDispatcher>(message_window, validation);
  const ForegroundExecutor foreground{dispatcher};
  WindowList windows;
  GpuDevices devices;
  /// Called after every message, also those that come out of no loop: it may have asked for
  /// frames. Empty while nobody follows the screen.
  std::function<void(platform::UINT message)> message_handled;
  /// Null shows no pointer.
  platform::HCURSOR cursor = nullptr;
};

}  // namespace vantor
