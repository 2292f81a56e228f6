// Where devices and the surfaces of windows come from. A test that wants to see
// one refused puts its own Driver in force (platform/os/testing/stand_in.h).
#pragma once
#include <atomic>
#include <memory>

#include "base/result.h"
#include "platform/gpu/device.h"
#include "platform/gpu/swap_chain.h"

namespace platform::gpu {

enum class Adapter : uint8_t {
  Default,   // what the system draws with
  Software,  // the driver's own renderer, even where there is a graphics card
};

class Driver {
 public:
  static std::atomic<Driver*> in_force;

  constexpr Driver() = default;
  virtual ~Driver() = default;

  /// Any thread. Fails where the adapter can't do what our shaders need.
  virtual base::Result<std::shared_ptr<Device>> create_device(Adapter adapter);
  /// The drawing thread. A window has at most one swap chain at a time.
  virtual base::Result<std::unique_ptr<SwapChain>> create_swap_chain(std::shared_ptr<Device> device,
                                                                     const SwapChainDesc& desc);
};

inline Driver& driver() {
  return *Driver::in_force;
}

}  // namespace platform::gpu
