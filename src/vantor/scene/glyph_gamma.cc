/*
 * Turns settings for text gamma and contrast into factors for correcting glyph coverage, and
 * applies them on the CPU for one text colour. The result is a table of 256 entries, indexed by
 * the uncorrected coverage.
 */
#include "vantor/scene/glyph_gamma.h"

#include <algorithm>
#include <cmath>

namespace vantor {
namespace {

// For gamma 1.0, 1.1 and so on up to 2.2.
constexpr std::array<float, 4> ratios[] = {
    {0, 0, 0, 0},
    {0.00415f, -0.020175f, 0.055675f, -0.018775f},
    {0.00875f, -0.044f, 0.108125f, -0.03425f},
    {0.013575f, -0.070525f, 0.15755f, -0.0469f},
    {0.018475f, -0.099075f, 0.204175f, -0.057175f},
    {0.023325f, -0.129025f, 0.24815f, -0.0654f},
    {0.028025f, -0.159875f, 0.2897f, -0.071925f},
    {0.0325f, -0.191225f, 0.328975f, -0.077f},
    {0.036725f, -0.222775f, 0.3661f, -0.08085f},
    {0.040675f, -0.25425f, 0.401275f, -0.083675f},
    {0.044325f, -0.2855f, 0.434625f, -0.08565f},
    {0.0477f, -0.3163f, 0.46625f, -0.0869f},
    {0.050775f, -0.3466f, 0.496275f, -0.087525f},
};

}  // namespace

GlyphGammaParams glyph_gamma_params(const TextRenderingParameters& wanted) {
  constexpr TextRenderingParameters system;
  // Clamping would let a NaN through, and rounding it gives no usable index, so values that aren't
  // finite are replaced first.
  auto finite_or = [](float value, float fallback) {
    return std::isfinite(value) ? value : fallback;
  };
  float gamma = std::clamp(finite_or(wanted.gamma, system.gamma), 1.0f, 2.2f);
  float contrast =
      finite_or(wanted.grayscale_enhanced_contrast, system.grayscale_enhanced_contrast);

  GlyphGammaParams params;
  // Gamma 1.8 gives 18 - 10 = 8, the ninth row. The clamp to 1.0 and 2.2 keeps the index between 0
  // and 12, which are the 13 rows.
  params.gamma_ratios = ratios[std::lround(gamma * 10) - 10];
  for (size_t i = 0; i < 4; ++i)
    params.gamma_ratios[i] *= i % 2 ? 4 * 256.0f / 255 : 4 * 65536.0f / 65025;
  params.grayscale_enhanced_contrast = std::clamp(contrast, 0.0f, 3.0f);
  return params;
}

std::array<uint8_t, 256> corrected_coverages(const Rgba& color) {
  // The same as in render/shaders/common.hlsl.
  const GlyphGammaParams params = glyph_gamma_params();
  // These are the scaled factors from the parameters, and the name hides the raw table above.
  const auto& ratios = params.gamma_ratios;
  const float brightness = (color.red + 2 * color.green + color.blue) / 4;
  // Contrast works in full up to a brightness of 0.5 and fades to nothing at 0.75, so light text
  // gets none.
  const float contrast =
      params.grayscale_enhanced_contrast * std::clamp(4 * (0.75f - brightness), 0.0f, 1.0f);
  std::array<uint8_t, 256> corrected{};
  for (size_t i = 0; i < corrected.size(); ++i) {
    const float coverage = static_cast<float>(i) / 255;
    // This lifts the middle and keeps the ends: with a contrast of 1, coverage 0.5 becomes 1 /
    // 1.5, about 0.67, while 0 and 1 stay.
    const float c = coverage * (1 + contrast) / (1 + coverage * contrast);
    const float gamma =
        (ratios[0] * brightness + ratios[1]) * c + ratios[2] * brightness + ratios[3];
    // The factor c * (1 - c) is zero at both ends, so empty and full coverage stay 0 and 255
    // whatever the gamma.
    corrected[i] =
        static_cast<uint8_t>(std::lround(255 * std::clamp(c + c * (1 - c) * gamma, 0.0f, 1.0f)));
  }
  return corrected;
}

}  // namespace vantor
