/*
 * Checks the range of the correction parameters and the shape of the coverage curve for black and
 * for white text.
 */
#include "vantor/scene/glyph_gamma.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

namespace vantor {
namespace {

TEST(GlyphGamma, StaysWithinWhatTheTableKnows) {
  constexpr float odd = 4 * 65536.0f / 65025;
  struct Case {
    TextRenderingParameters wanted;
    float first_ratio;
    float contrast;
  };
  // A gamma of 0.5 gives the same first ratio as 1.0, which is 0. Contrast is held between 0 and
  // 3, so -1 and 5 land on the ends.
  const Case cases[] = {{{1.0f, 0.5f}, 0, 0.5f},
                        {{0.5f, -1}, 0, 0},
                        {{1.8f, 5}, 0.036725f * odd, 3},
                        {{2.5f, 1}, 0.050775f * odd, 1},
                        {{NAN, INFINITY}, 0.036725f * odd, 1}};
  for (const Case& c : cases) {
    GlyphGammaParams params = glyph_gamma_params(c.wanted);
    EXPECT_FLOAT_EQ(params.gamma_ratios[0], c.first_ratio) << c.wanted.gamma;
    EXPECT_FLOAT_EQ(params.grayscale_enhanced_contrast, c.contrast) << c.wanted.gamma;
  }
}

TEST(GlyphGamma, MakesUpForLightTextThatLooksThin) {
  const auto dark = corrected_coverages(color_from_rgb_hex(0x000000));
  const auto light = corrected_coverages(color_from_rgb_hex(0xFFFFFF));
  for (const auto& corrected : {dark, light}) {
    EXPECT_EQ(corrected[0], 0);
    EXPECT_EQ(corrected[255], 255);
    EXPECT_TRUE(std::ranges::is_sorted(corrected));
  }
  // Both curves are fixed at 0 and 255, so they can only differ in between.
  EXPECT_GT(light[128], dark[128] + 30);
}

}  // namespace
}  // namespace vantor
