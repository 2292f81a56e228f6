// The colours of a terminal in a light and in a dark window, as long as its program sets none.
#pragma once
#include <cstdint>

#include "headless/terminal/indexed_color.h"

namespace corvel {

using headless::Rgb;

constexpr Rgb rgb(uint32_t hex) {
  return {static_cast<uint8_t>(hex >> 16), static_cast<uint8_t>(hex >> 8),
          static_cast<uint8_t>(hex)};
}

struct WindowPalette {
  Rgb foreground;
  Rgb background;
  headless::BasePalette colors;
};

inline constexpr WindowPalette light_palette{
    .foreground = rgb(0x1C2024),
    .background = rgb(0xFAFAF8),
    .colors = {rgb(0x2D333B), rgb(0xA82C32), rgb(0x226B3A), rgb(0x7C5808),  // black to yellow
               rgb(0x245999), rgb(0x733E94), rgb(0x146A73), rgb(0xE0E4E8),  // blue to white
               rgb(0x59626D), rgb(0xC4353C), rgb(0x2A7D46), rgb(0x8C640B),  // and bright
               rgb(0x2E6CB5), rgb(0x874AAD), rgb(0x1A7982), rgb(0xF3F4F2)}};

inline constexpr WindowPalette dark_palette{
    .foreground = rgb(0xF2F5F6),
    .background = rgb(0x111315),
    .colors = {rgb(0x2B333C), rgb(0xE06C75), rgb(0x6BC490), rgb(0xDCB96E), rgb(0x6CA8E8),
               rgb(0xC08EE0), rgb(0x5CC4CF), rgb(0xD2DAE2), rgb(0x7D8792), rgb(0xF08C96),
               rgb(0x8AD9A8), rgb(0xEDCF8A), rgb(0x8EC2F5), rgb(0xD4A9F0), rgb(0x82DCE6),
               rgb(0xF2F5F6)}};

}  // namespace corvel
