// Names one of a window's connections.
#pragma once
#include <cstdint>

namespace corvel {

/// Never used again in the same window.
enum class SlotId : uint64_t { None };

}  // namespace corvel
