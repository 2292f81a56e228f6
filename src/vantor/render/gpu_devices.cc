/*
 * Finds a graphics device by trying adapters in order: the default one, then the software one,
 * which a switch can also put first. A refusal becomes a log line and a null pointer, which sends
 * the search on; only when all refuse does the caller get an error.
 */
#include "vantor/render/gpu_devices.h"

#include "base/log.h"
#include "vantor/render/env_switch.h"
#include "vantor/render/log_names.h"

namespace vantor {
namespace {

/// Refusals are logged: the search goes on.
GpuDevices try_adapter(gpu::Adapter adapter, std::string_view remark) {
  base::Result<GpuDevices> device = gpu::driver().create_device(adapter);
  if (!device) {
    base::log(base::LogLevel::Error, devices_log, "{}", device.error().text);
    return nullptr;
  }
  base::log(base::LogLevel::Info, devices_log, "Using GPU: {}{}", (*device)->identity().description,
            remark);
  return *device;
}

}  // namespace

base::Result<GpuDevices> create_gpu_devices() {
  if (env_switch("ONDREL_VANTOR_WARP")) {
    // A forced software adapter that fails does not end the search; the default one comes next.
    if (GpuDevices device = try_adapter(gpu::Adapter::Software, " (WARP, forced)")) return device;
  }
  if (GpuDevices device = try_adapter(gpu::Adapter::Default, "")) return device;
  if (GpuDevices device = try_adapter(gpu::Adapter::Software, " (WARP fallback)")) return device;
  return base::fail(base::ErrorKind::Other,
                    "Getting DXGI adapter: No Direct3D 11 compatible DXGI adapter (including WARP) "
                    "found");
}

}  // namespace vantor
