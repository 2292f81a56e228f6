// Font files for terminals, for a text system's `add_fonts`: "Corvel Embedded Mono H"
// (Hack) and "Corvel Embedded Mono F" (Fira Code), each regular and bold.
#pragma once
#include <array>
#include <cstdint>
#include <span>

namespace platform::text {

std::array<std::span<const uint8_t>, 4> embedded_fonts();

}  // namespace platform::text
