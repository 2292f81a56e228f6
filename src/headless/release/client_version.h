#pragma once

namespace headless {

/// What the client says of itself, to people and to the host of the releases.
inline constexpr char client_version[] = "0.5.57";

}  // namespace headless
