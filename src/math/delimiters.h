// Delimiters and root signs, as large as what they belong to.
#pragma once
#include "math/box.h"
#include "math/fonts.h"

namespace math {

/// A delimiter around the axis of its level, and higher than `height` where there is such a one.
/// For U+0000 only a space.
Box tall_delimiter(Fonts& fonts, char32_t character, float height, Level level);
/// A delimiter in one of the sizes 1 to 4, whatever is beside it.
Box sized_delimiter(Fonts& fonts, char32_t character, int size, Level level);

}  // namespace math
