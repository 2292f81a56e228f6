#include "corvel/screen/screen_colors.h"

#include <cstdlib>

namespace corvel {

using brindle_terminal::Flags;
using headless::CellColor;
using headless::ColorSource;

namespace {

constexpr Rgb rgb(uint32_t hex) {
  return {static_cast<uint8_t>(hex >> 16), static_cast<uint8_t>(hex >> 8),
          static_cast<uint8_t>(hex)};
}

constexpr headless::BasePalette light{
    rgb(0x2D333B), rgb(0xA82C32), rgb(0x226B3A), rgb(0x7C5808),  // black, red, green, yellow
    rgb(0x245999), rgb(0x733E94), rgb(0x146A73), rgb(0xE0E4E8),  // blue, magenta, cyan, white
    rgb(0x59626D), rgb(0xC4353C), rgb(0x2A7D46), rgb(0x8C640B),  // and once more, bright
    rgb(0x2E6CB5), rgb(0x874AAD), rgb(0x1A7982), rgb(0xF3F4F2),
};
constexpr headless::BasePalette dark{
    rgb(0x2B333C), rgb(0xE06C75), rgb(0x6BC490), rgb(0xDCB96E), rgb(0x6CA8E8), rgb(0xC08EE0),
    rgb(0x5CC4CF), rgb(0xD2DAE2), rgb(0x7D8792), rgb(0xF08C96), rgb(0x8AD9A8), rgb(0xEDCF8A),
    rgb(0x8EC2F5), rgb(0xD4A9F0), rgb(0x82DCE6), rgb(0xF2F5F6),
};

/// From 0 to 255.
int brightness(Rgb color) {
  return (299 * color.red + 587 * color.green + 114 * color.blue) / 1000;
}

bool is_of_palette(const CellColor& color) {
  return !color.is_set() || color.source == ColorSource::Theme;
}
/// Black, white, or the text's default colour.
bool is_grey(const CellColor& color) {
  return is_of_palette(color) && color.index < 16 && (color.index % 8 == 0 || color.index % 8 == 7);
}

}  // namespace

Rgb ScreenColors::resolve(const CellColor& color, Rgb otherwise) const {
  if (!color.is_set()) return otherwise;
  bool has_own = palette && color.source == ColorSource::Theme && color.index < palette->size();
  return has_own ? (*palette)[color.index] : color.rgb;
}

Rgb ScreenColors::background_of(const headless::ScreenCell& cell) const {
  return any(cell.flags & Flags::Reverse) ? resolve(cell.foreground, foreground)
                                          : resolve(cell.background, background);
}

Rgb ScreenColors::text_of(const headless::ScreenCell& cell) const {
  const bool is_reverse = any(cell.flags & Flags::Reverse);
  const CellColor& own = is_reverse ? cell.background : cell.foreground;
  const CellColor& ground = is_reverse ? cell.foreground : cell.background;
  const Rgb text = resolve(own, is_reverse ? background : foreground);
  if (!own.is_set() && !ground.is_set()) return text;

  // Programs take it for granted that black can be read on green, and white on the screen's own
  // ground. In a light window green is dark, and white is the ground: there they are swapped.
  // Who writes in the very colour of the ground wants to hide something.
  const Rgb behind = background_of(cell);
  const bool is_for_us_to_choose = is_grey(own) && is_of_palette(ground) && own != ground;
  constexpr int readable = 90;
  const bool is_lost = std::abs(brightness(text) - brightness(behind)) < readable;
  return is_for_us_to_choose && is_lost ? visible_on(behind) : text;
}

Rgb ScreenColors::visible_on(Rgb ground) const {
  auto distance = [&](Rgb color) { return std::abs(brightness(color) - brightness(ground)); };
  return distance(foreground) < distance(background) ? background : foreground;
}

bool is_dark(Rgb color) {
  return brightness(color) < 135;
}

ScreenColors screen_colors(vantor::WindowAppearance appearance,
                           const headless::TerminalColors& set_by_program) {
  ScreenColors colors = vantor::is_dark(appearance)
                            ? ScreenColors{rgb(0xF2F5F6), rgb(0x111315), &dark}
                            : ScreenColors{rgb(0x1C2024), rgb(0xFAFAF8), &light};
  if (set_by_program.foreground) colors.foreground = *set_by_program.foreground;
  if (set_by_program.background) {
    colors.background = *set_by_program.background;
    colors.palette = nullptr;
  }
  return colors;
}

}  // namespace corvel
