/*
 * Turns a device's numeric identity into names and a dotted driver version for display.
 */
#include "vantor/render/gpu_driver_info.h"

#include <fmt/format.h>

namespace vantor {

GpuDriverInfo describe_driver(const platform::gpu::Identity& identity) {
  GpuDriverInfo info;
  info.device_name = identity.description;
  info.is_software_emulated = identity.is_software;
  switch (identity.vendor_id) {
    case 0x1002: info.vendor_name = "AMD Corporation"; break;
    case 0x10DE: info.vendor_name = "NVIDIA Corporation"; break;
    case 0x8086: info.vendor_name = "Intel Corporation"; break;
    default: info.vendor_name = fmt::format("Unknown Vendor (ID: 0x{:X})", identity.vendor_id);
  }
  // Four fields of 16 bits, highest first: 0x001F000F001004D2 reads 31.15.16.1234. A version of 0
  // leaves `driver_info` unset.
  if (uint64_t version = identity.driver_version) {
    info.driver_info = fmt::format("{}.{}.{}.{}", version >> 48, version >> 32 & 0xFFFF,
                                   version >> 16 & 0xFFFF, version & 0xFFFF);
  }
  return info;
}

}  // namespace vantor
