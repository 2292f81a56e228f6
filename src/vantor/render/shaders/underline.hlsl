// Lines under and through text, straight or wavy.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<Underline> underlines : register(t1);

struct Line {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
  nointerpolation float3 wave : TEXCOORD0;  // its middle, its height, whether there is one
};

Line underline_vs(uint vertex : SV_VertexID) {
  Underline underline = underlines[record_of(vertex)];
  float2 pixel = underline.bounds.origin + corner_of(vertex) * underline.bounds.size;
  Line output;
  output.position = position_of(clamp_to(pixel, underline.content_mask));
  output.color = rgba_of(underline.color);
  float middle = underline.bounds.origin.y + underline.bounds.size.y * 0.5;
  output.wave = float3(middle, underline.thickness, underline.wavy);
  return output;
}

float4 underline_ps(Line input) : SV_Target {
  // Counted from the window's edge, so that the waves of neighbouring lines join.
  float height = max(input.wave.y, 0.5);
  float turn = 6.2831853 / (height * 7);
  float sine, cosine;
  sincos(input.position.x * turn, sine, cosine);
  float slope = cosine * height * turn;
  float away = abs(input.position.y - input.wave.x - sine * height) * rsqrt(1 + slope * slope);
  float on_wave = saturate(0.5 + height * 0.5 - away);
  return input.color * (input.wave.z != 0 ? on_wave : 1);
}
