#include "corvel/screen/screen_colors.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <optional>

namespace corvel {

using brindle_terminal::Flags;
using headless::CellColor;
using headless::ColorSource;

namespace {

/// From 0 to 255.
int brightness(Rgb color) {
  return (299 * color.red + 587 * color.green + 114 * color.blue) / 1000;
}

/// How much light a colour gives, from 0 to 1.
float luminance(Rgb color) {
  static const auto light = [] {
    std::array<float, 256> light{};
    for (std::size_t i = 0; i < light.size(); ++i) {
      const float part = static_cast<float>(i) / 255;
      light[i] = part <= 0.04045f ? part / 12.92f : std::pow((part + 0.055f) / 1.055f, 2.4f);
    }
    return light;
  }();
  return 0.2126f * light[color.red] + 0.7152f * light[color.green] + 0.0722f * light[color.blue];
}

/// From 1 for equal colours to 21 for black and white.
float contrast(Rgb a, Rgb b) {
  const auto [dark, bright] = std::minmax({luminance(a), luminance(b)});
  return (bright + 0.05f) / (dark + 0.05f);
}

bool is_of_palette(const CellColor& color) {
  return !color.is_set() || color.source == ColorSource::Theme;
}
/// Black, white, or the text's default colour.
bool is_grey(const CellColor& color) {
  return !color.is_set() || color.index % 8 == 0 || color.index % 8 == 7;
}

/// Black and white have nothing but their brightness to be seen by: of them more is wanted.
bool is_clear(Rgb grey, Rgb ground) {
  return std::abs(brightness(grey) - brightness(ground)) >= 90;
}

/// One of the 16 colours so that it can be read on `ground`: as the palette for such a ground has
/// it, if need be in its bright or its plain form.
std::optional<Rgb> readable_color(int index, Rgb ground) {
  const headless::BasePalette& colors = (is_dark(ground) ? dark_palette : light_palette).colors;
  for (int form : {index, index ^ 8})
    if (is_readable(colors[form], ground)) return colors[form];
  return std::nullopt;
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

  // Programs take it for granted that the 16 colours can be read on each other, and white on the
  // screen's own ground. In a light window they are all dark, and white is the ground.
  // Who writes in the very colour of the ground wants to hide something, but not who counts on
  // bold text being brighter.
  const bool is_hidden = own == ground && !any(cell.flags & Flags::Bold);
  const bool is_for_us_to_choose =
      is_of_palette(own) && own.index < 16 && is_of_palette(ground) && !is_hidden;
  if (!is_for_us_to_choose) return text;
  const Rgb behind = background_of(cell);
  if (is_grey(own)) return is_clear(text, behind) ? text : visible_on(behind);
  if (is_readable(text, behind)) return text;
  // Not white or black at once: colours tell files of one kind from another.
  return readable_color(own.index, behind).value_or(visible_on(behind));
}

Rgb ScreenColors::visible_on(Rgb ground) const {
  auto distance = [&](Rgb color) { return std::abs(brightness(color) - brightness(ground)); };
  return distance(foreground) < distance(background) ? background : foreground;
}

Rgb dimmed(Rgb text, Rgb ground) {
  auto mixed = [](uint8_t text, uint8_t ground) {
    return static_cast<uint8_t>(std::lround(std::lerp(ground, text, dim_opacity)));
  };
  return {mixed(text.red, ground.red), mixed(text.green, ground.green),
          mixed(text.blue, ground.blue)};
}

bool is_dark(Rgb color) {
  return brightness(color) < 135;
}

bool is_readable(Rgb text, Rgb ground) {
  return contrast(text, ground) >= 2.5f;
}

ScreenColors screen_colors(vantor::WindowAppearance appearance,
                           const headless::TerminalColors& set_by_program) {
  const WindowPalette& window = vantor::is_dark(appearance) ? dark_palette : light_palette;
  ScreenColors colors{window.foreground, window.background, &window.colors};
  if (set_by_program.foreground) colors.foreground = *set_by_program.foreground;
  if (set_by_program.background) {
    colors.background = *set_by_program.background;
    colors.palette = nullptr;
  }
  return colors;
}

}  // namespace corvel
