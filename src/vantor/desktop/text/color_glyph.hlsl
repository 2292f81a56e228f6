// One layer of a colour glyph: a shape in one colour, over those before it.
#include "vantor/render/shaders/common.hlsl"
#include "vantor/desktop/text/color_glyph_layer.h"

StructuredBuffer<ColorGlyphLayer> layers : register(t1);
Texture2D<float4> t_layers : register(t0);

struct Layer {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
  nointerpolation float3 coverage : COLOR1;
  nointerpolation int2 to_texel : TEXCOORD0;
};

Layer color_glyph_vs(uint vertex : SV_VertexID) {
  ColorGlyphLayer layer = layers[record_of(vertex)];
  float2 part = (layer.origin + corner_of(vertex) * layer.size) / layer.glyph_size;
  Layer output;
  output.position = float4(part.x * 2 - 1, 1 - part.y * 2, 0, 1);
  output.color = layer.color;
  output.coverage = coverage_terms(layer.color.rgb, global.gamma_ratios,
                                   global.grayscale_enhanced_contrast);
  output.to_texel = int2(0, int(layer.first_row)) - int2(layer.origin);
  return output;
}

float4 color_glyph_ps(Layer input) : SV_Target {
  float coverage = t_layers.Load(int3(int2(input.position.xy) + input.to_texel, 0)).r;
  return premultiplied(
      float4(input.color.rgb, input.color.a * corrected_coverage(coverage, input.coverage)));
}
