// What the shader gets for each layer of a colour glyph. C++ and HLSL read this.
#ifdef __cplusplus
#pragma once
#include "vantor/scene/draw_records.h"

namespace vantor {
#endif

struct ColorGlyphLayer {
  float4 color;
  /// Where the layer stands in the glyph.
  float2 origin;
  float2 size;
  /// The row of the texture that its coverage begins at.
  float first_row;
  float pad;
  float2 glyph_size;
};

#ifdef __cplusplus
}  // namespace vantor
#endif
