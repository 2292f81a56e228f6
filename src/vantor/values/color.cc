/*
 * Converts colours between RGB and HSL, and blends, fades and compares colours and fills. Blending
 * goes through RGB and back to HSL, while fading changes alpha alone and leaves the other channels
 * as they are.
 */
#include "vantor/values/color.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace vantor {
namespace {

float unit(float value) {
  return std::clamp(value, 0.0f, 1.0f);
}

}  // namespace

Hsla Rgba::to_hsla() const {
  // fmin and fmax pass over a NaN.
  float max = std::fmax(std::fmax(red, green), blue);
  float min = std::fmin(std::fmin(red, green), blue);
  float lightness = (max + min) / 2;
  float delta = max - min;

  float saturation = 0;
  // Black and white keep saturation 0; the divisor below would be 0 for both.
  if (lightness != 0 && lightness != 1) {
    saturation = delta / (lightness < 0.5f ? 2 * lightness : 2 - 2 * lightness);
  }

  float sector = 0;
  if (delta != 0) {
    // Counts sixths of the colour circle, starting at red. Pure blue gives (0 - 0) / 1 + 4 = 4, so
    // its hue is 4/6.
    if (max == red) {
      sector = std::fmod((green - blue) / delta, 6.0f);
      // fmod keeps the sign of its dividend: red 1, green 0, blue 0.5 gives -0.5, which wraps to
      // 5.5.
      if (sector < 0) sector += 6;
    } else if (max == green) {
      sector = (blue - red) / delta + 2;
    } else {
      sector = (red - green) / delta + 4;
    }
  }
  return {sector / 6, saturation, lightness, alpha};
}

Rgba Hsla::to_rgba() const {
  float chroma = (1 - std::abs(2 * lightness - 1)) * saturation;
  // A NaN hue counts as 0, because casting a NaN to int further down would be undefined.
  float turn = std::isnan(hue) ? 0 : hue * 6;
  float second = (1 - std::abs(std::fmod(turn, 2.0f) - 1)) * chroma;
  // Centres the channels on the lightness: lightness 0.75 with chroma 0.5 gives base 0.5, so they
  // run from 0.5 to 1.
  float base = lightness - chroma / 2;

  float r = 0, g = 0, b = 0;
  // The clamp keeps the cast within int for hues far out of range. Hue 1 gives turn 6, which lands
  // in the default case with second at 0, the same as hue 0.
  switch (static_cast<int>(std::clamp(std::floor(turn), 0.0f, 6.0f))) {
    case 1: r = second, g = chroma; break;
    case 2: g = chroma, b = second; break;
    case 3: g = second, b = chroma; break;
    case 4: r = second, b = chroma; break;
    case 5: r = chroma, b = second; break;
    default: r = chroma, g = second; break;
  }
  return {unit(r + base), unit(g + base), unit(b + base), alpha};
}

Hsla Hsla::blend(const Hsla& top) const {
  if (top.alpha >= 1) return top;
  if (top.alpha <= 0) return *this;
  Rgba below = to_rgba();
  Rgba above = top.to_rgba();
  // A weighted mean for each RGB channel: red 1 at alpha 0.25 over red 0 gives 0.25.
  auto mix = [&](float over, float under) { return over * top.alpha + under * (1 - top.alpha); };
  return Rgba{mix(above.red, below.red), mix(above.green, below.green), mix(above.blue, below.blue),
              alpha}
      .to_hsla();
}

Hsla Hsla::scale_alpha(float factor) const {
  // A factor above 1 counts as 1, so this fades a colour but can't make it more opaque.
  return {hue, saturation, lightness, alpha * unit(factor)};
}

Rgba rgba_clamped(float red, float green, float blue, float alpha) {
  return {unit(red), unit(green), unit(blue), unit(alpha)};
}

bool hsla_total_eq(const Hsla& a, const Hsla& b) {
  auto same = [](float x, float y) {
    return std::bit_cast<uint32_t>(x) == std::bit_cast<uint32_t>(y);
  };
  return same(a.hue, b.hue) && same(a.saturation, b.saturation) && same(a.lightness, b.lightness) &&
         same(a.alpha, b.alpha);
}

Background Background::linear_gradient(float angle, const LinearColorStop& from,
                                       const LinearColorStop& to) {
  Background background;
  background.kind = BackgroundKind::LinearGradient;
  background.gradient_angle_or_pattern_height = angle;
  background.colors[0] = from;
  background.colors[1] = to;
  return background;
}

bool Background::is_transparent() const {
  if (kind != BackgroundKind::LinearGradient) return solid.alpha == 0;
  // One visible stop is enough for a gradient to paint; its solid colour plays no part.
  return colors[0].color.alpha == 0 && colors[1].color.alpha == 0;
}

Background Background::scale_alpha(float factor) const {
  Background scaled = *this;
  // The solid colour and both stops are scaled whatever the kind, so the result holds for each
  // kind without a switch.
  scaled.solid = solid.scale_alpha(factor);
  for (LinearColorStop& stop : scaled.colors) stop.color = stop.color.scale_alpha(factor);
  return scaled;
}

}  // namespace vantor
