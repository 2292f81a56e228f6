// What a window's graphics device is, in words for people.
#pragma once
#include "platform/gpu/identity.h"
#include "vantor/platform/window.h"

namespace vantor {

GpuDriverInfo describe_driver(const platform::gpu::Identity& identity);

}  // namespace vantor
