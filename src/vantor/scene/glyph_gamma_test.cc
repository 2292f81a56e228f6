#include "vantor/scene/glyph_gamma.h"

#include <gmock/gmock.h>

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

}  // namespace
}  // namespace vantor
