// Delimiters and root signs, as large as what they belong to.
#pragma once
#include "math/box.h"
#include "math/fonts.h"

namespace math {

/// Around the axis of its level, and higher than `height` if there is such a one. Only a space for
/// U+0000.
Box tall_delimiter(Fonts& fonts, char32_t character, float height, Level level);
/// One of the sizes 1 to 4, whatever is beside it.
Box sized_delimiter(Fonts& fonts, char32_t character, int size, Level level);

}  // namespace math
