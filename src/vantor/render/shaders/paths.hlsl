// Vector shapes: their triangles are drawn into a texture with four samples a
// pixel, and from there the parts that were touched into the window.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<PathRasterizationVertex> path_rasterization_sprites : register(t1);
StructuredBuffer<PathSprite> path_sprites : register(t1);
Texture2DMS<float4, 4> t_path_samples : register(t4);

struct PathCorner {
  float4 position : SV_Position;
  float2 curve : TEXCOORD0;
  nointerpolation float4 from : COLOR0;
  nointerpolation float4 to : COLOR1;
  nointerpolation float4 box : TEXCOORD1;
  nointerpolation float4 place : TEXCOORD2;
  nointerpolation uint2 kinds : TEXCOORD3;
  float4 clip : SV_ClipDistance;
};

PathCorner path_rasterization_vs(uint vertex : SV_VertexID) {
  PathRasterizationVertex corner = path_rasterization_sprites[vertex];
  Fill fill = fill_of(corner.color, corner.bounds.size);
  PathCorner output;
  output.position = position_of(corner.xy_position);
  output.curve = corner.st_position;
  output.from = fill.from;
  output.to = fill.to;
  output.place = fill.place;
  output.kinds = uint2(fill.kind, fill.space);
  output.box = float4(corner.bounds.origin + corner.bounds.size * 0.5, corner.bounds.size * 0.5);
  float2 end = corner.bounds.origin + corner.bounds.size;
  output.clip = float4(corner.xy_position - corner.bounds.origin, end - corner.xy_position);
  return output;
}

float4 path_rasterization_ps(PathCorner input) : SV_Target {
  // Inside the curve where s * s < t. The slope of that turns it into pixels.
  float2 s = float2(ddx(input.curve.x), ddy(input.curve.x));
  float2 t = float2(ddx(input.curve.y), ddy(input.curve.y));
  float slope = length(2 * input.curve.x * s - t);
  float outside = (input.curve.x * input.curve.x - input.curve.y) / max(slope, 1e-6);

  Fill fill = make_fill(input.kinds, input.from, input.to, input.place);
  float4 color = fill_at(fill, input.position.xy - input.box.xy, input.box.zw);
  return color * saturate(0.5 - outside);
}

float4 path_sprite_vs(uint vertex : SV_VertexID) : SV_Position {
  float4 edges = path_sprites[record_of(vertex)].edges;
  return position_of(lerp(edges.xy, edges.zw, corner_of(vertex)));
}

float4 path_sprite_ps(float4 position : SV_Position) : SV_Target {
  float4 sum = 0;
  [unroll] for (int i = 0; i < 4; ++i) sum += t_path_samples.Load(int2(position.xy), i);
  return sum * 0.25;
}
