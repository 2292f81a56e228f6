// What this gateway and everything behind it say of their version.
#pragma once

namespace gateway {

inline constexpr char version[] = "0.6.0";

}  // namespace gateway
