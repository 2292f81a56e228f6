// The graphics device that all windows draw with. When it is lost, every window
// moves to a new one (window_renderer.h).
#pragma once
#include <memory>

#include "base/result.h"
#include "platform/gpu/driver.h"

namespace vantor {

namespace gpu = platform::gpu;

using GpuDevices = std::shared_ptr<gpu::Device>;

/// The first adapter that can do what we need; the software renderer, if need be
/// or when ONDREL_VANTOR_WARP asks for it. Any thread: it takes a while, so the
/// program starts it early.
base::Result<GpuDevices> create_gpu_devices();

}  // namespace vantor
