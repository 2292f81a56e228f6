// Colours and fills. Painting works in HSL; code that names a colour by its
// hex number starts from `color_from_rgb_hex` and lets it convert.
#pragma once
#include <cstdint>

namespace vantor {

struct Hsla;

/// Red, green, blue and alpha, each from 0 to 1.
struct Rgba {
  float red = 0;
  float green = 0;
  float blue = 0;
  float alpha = 0;

  Hsla to_hsla() const;
  friend constexpr bool operator==(const Rgba&, const Rgba&) = default;
};

/// Hue, saturation, lightness and alpha, each from 0 to 1; hue 1 is hue 0 again.
struct Hsla {
  float hue = 0;
  float saturation = 0;
  float lightness = 0;
  float alpha = 0;

  constexpr Hsla() = default;
  constexpr Hsla(float hue, float saturation, float lightness, float alpha)
      : hue(hue), saturation(saturation), lightness(lightness), alpha(alpha) {}
  Hsla(const Rgba& color) : Hsla(color.to_hsla()) {}

  Rgba to_rgba() const;
  /// `top` painted over this colour; the alpha stays this colour's.
  Hsla blend(const Hsla& top) const;
  Hsla scale_alpha(float factor) const;

  friend constexpr bool operator==(const Hsla&, const Hsla&) = default;
};

inline constexpr Hsla black{0, 0, 0, 1};
inline constexpr Hsla white{0, 0, 1, 1};
inline constexpr Hsla transparent{0, 0, 0, 0};

/// 0xRRGGBB, opaque.
constexpr Rgba color_from_rgb_hex(uint32_t hex) {
  return {static_cast<float>(hex >> 16 & 0xFF) / 255, static_cast<float>(hex >> 8 & 0xFF) / 255,
          static_cast<float>(hex & 0xFF) / 255, 1};
}
/// 0xRRGGBBAA.
constexpr Rgba color_from_rgba_hex(uint32_t hex) {
  Rgba color = color_from_rgb_hex(hex >> 8);
  color.alpha = static_cast<float>(hex & 0xFF) / 255;
  return color;
}
Rgba rgba_clamped(float red, float green, float blue, float alpha);

/// Equal bit for bit: 0 and -0 differ, a NaN equals itself.
bool hsla_total_eq(const Hsla& a, const Hsla& b);

struct LinearColorStop {
  Hsla color;
  float percentage = 0;
  friend constexpr bool operator==(const LinearColorStop&, const LinearColorStop&) = default;
};

enum class BackgroundKind : uint32_t { Solid, LinearGradient, PatternSlash, Checkerboard };
enum class ColorSpace : uint32_t { Srgb, Oklab };

/// What a shape is filled with, laid out as the GPU reads it. A colour turns
/// into a solid fill by itself.
struct Background {
  BackgroundKind kind = BackgroundKind::Solid;
  ColorSpace color_space = ColorSpace::Srgb;
  Hsla solid;
  float gradient_angle_or_pattern_height = 0;
  LinearColorStop colors[2];
  uint32_t pad = 0;

  constexpr Background() = default;
  constexpr Background(const Hsla& color) : solid(color) {}
  Background(const Rgba& color) : solid(color) {}

  /// From `from` to `to`; an angle of 0 degrees points up, 90 to the right.
  static Background linear_gradient(float angle, const LinearColorStop& from,
                                    const LinearColorStop& to);

  /// True when it paints nothing.
  bool is_transparent() const;
  Background scale_alpha(float factor) const;

  friend constexpr bool operator==(const Background&, const Background&) = default;
};
static_assert(sizeof(Background) == 72);

}  // namespace vantor
