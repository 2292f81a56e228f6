// Colours that tests tell apart at a glance.
#pragma once
#include "vantor/values/color.h"

namespace vantor {

inline const Hsla red = color_from_rgb_hex(0xFF0000);
inline const Hsla green = color_from_rgb_hex(0x00FF00);
inline const Hsla blue = color_from_rgb_hex(0x0000FF);

}  // namespace vantor
