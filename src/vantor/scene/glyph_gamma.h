// How the coverage of a glyph becomes its darkness: text has to look equally
// heavy in light colours on dark ground and the other way round.
#pragma once
#include <array>
#include <cstdint>

#include "vantor/values/color.h"

namespace vantor {

struct TextRenderingParameters {
  float gamma = 1.8f;
  float grayscale_enhanced_contrast = 1;
};

/// What the shaders correct coverage with.
struct GlyphGammaParams {
  std::array<float, 4> gamma_ratios{};
  float grayscale_enhanced_contrast = 0;
};

/// A value that isn't a finite number is replaced by the system's, which is the default.
GlyphGammaParams glyph_gamma_params(const TextRenderingParameters& wanted = {});

/// What the shaders make of each coverage in a colour: for pictures that stand beside text.
std::array<uint8_t, 256> corrected_coverages(const Rgba& color);

}  // namespace vantor
