// The font files for formulas, opened when they are first needed. One thread at a time.
#pragma once
#include <array>
#include <memory>

#include "math/font_metrics.h"
#include "platform/text/font_face.h"

namespace math {

/// In em.
struct CharSize {
  float width = 0;
  float height = 0;
  float depth = 0;
  float italic = 0;
  float skew = 0;
};

class Fonts {
 public:
  platform::text::FontFace& face(Font font);
  CharSize measure(Font font, char32_t character);

 private:
  std::array<std::unique_ptr<platform::text::FontFace>, 16> faces_;
};

}  // namespace math
