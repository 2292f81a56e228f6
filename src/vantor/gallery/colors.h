// The colours of the gallery.
#pragma once
#include "vantor/values/color.h"

namespace vantor::gallery {

// The text colour on page and raised is ink; on accent, warm and ink it is page. A change to one
// has to stay readable there.
inline const Hsla page = color_from_rgb_hex(0x202124);
inline const Hsla raised = color_from_rgb_hex(0x2B2D31);
inline const Hsla lit = color_from_rgb_hex(0x3A3D43);
inline const Hsla ink = color_from_rgb_hex(0xE6E7EA);
inline const Hsla soft = color_from_rgb_hex(0x9AA0A8);
inline const Hsla accent = color_from_rgb_hex(0x6AA5FF);
inline const Hsla warm = color_from_rgb_hex(0xFFB26A);

}  // namespace vantor::gallery
