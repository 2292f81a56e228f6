// What a driver tells about itself and the card behind it.
#pragma once
#include <cstdint>
#include <string>

namespace platform::gpu {

struct Identity {
  std::string description;
  /// The maker's PCI number; 0 where there is no card.
  uint32_t vendor_id = 0;
  /// Four 16-bit parts, the highest first; 0 where the driver doesn't tell.
  uint64_t driver_version = 0;
  bool is_software = false;
};

/// Asks the driver whose context is current on this thread.
Identity identify(void* egl_display);

}  // namespace platform::gpu
