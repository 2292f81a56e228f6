/*
 * Makes devices on the adapter's shared Display, and swap chains for them; in_force is set at
 * compile time, so driver() works even while other static objects are being constructed.
 */
#include "platform/gpu/driver.h"

#include "platform/gpu/display.h"

namespace platform::gpu {

static Driver system_driver;
constinit std::atomic<Driver*> Driver::in_force = &system_driver;

base::Result<std::shared_ptr<Device>> Driver::create_device(Adapter adapter) {
  return Device::create(TRY(Display::of(adapter)));
}

base::Result<std::unique_ptr<SwapChain>> Driver::create_swap_chain(std::shared_ptr<Device> device,
                                                                   const SwapChainDesc& desc) {
  return SwapChain::create(std::move(device), desc);
}

}  // namespace platform::gpu
