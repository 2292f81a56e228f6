// Rectangles, in three degrees of effort: the renderer draws each stretch of
// quads with the cheapest that can show them.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<Quad> quads : register(t1);

static const uint border_dashed = 1;

// ---- One colour, straight corners, no border ----

struct PlainQuad {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
};

PlainQuad plain_quad_vs(uint vertex : SV_VertexID) {
  Quad quad = quads[record_of(vertex)];
  float2 pixel = quad.bounds.origin + corner_of(vertex) * quad.bounds.size;
  PlainQuad output;
  output.position = position_of(clamp_to(pixel, quad.content_mask));
  output.color = rgba_of(quad.background.solid);
  return output;
}

float4 plain_quad_ps(PlainQuad input) : SV_Target { return input.color; }

// ---- One colour, with rounded corners and a border that is equally wide all around ----

struct RoundedQuad {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
  nointerpolation float4 border_color : COLOR1;
  nointerpolation float4 box : TEXCOORD0;
  nointerpolation float4 radii : TEXCOORD1;
  nointerpolation float width : TEXCOORD2;
};

float4 widths_of(Quad quad) {
  Edges widths = quad.border_widths;
  return float4(widths.top, widths.right, widths.bottom, widths.left);
}

float4 box_of(Quad quad) {
  float4 box = float4(quad.bounds.origin + quad.bounds.size * 0.5, quad.bounds.size * 0.5);
  // A plain quad fills its pixels whole, whichever quads it is drawn with: none is on its edge.
  bool has_border = any(widths_of(quad)) && quad.border_color.alpha != 0;
  if (quad.background.kind == fill_solid && !has_border && !any(radii_of(quad.corner_radii)))
    box.zw += 0.5;
  return box;
}

// The outline's corners can't be rounder than the quad is small.
float4 radii_within(Quad quad) {
  return min(radii_of(quad.corner_radii), min(quad.bounds.size.x, quad.bounds.size.y) * 0.5);
}

float4 over(float4 top, float4 bottom) { return top + bottom * (1 - top.a); }

RoundedQuad rounded_quad_vs(uint vertex : SV_VertexID) {
  Quad quad = quads[record_of(vertex)];
  float2 pixel = quad.bounds.origin + corner_of(vertex) * quad.bounds.size;
  RoundedQuad output;
  output.position = position_of(clamp_to(pixel, quad.content_mask));
  output.color = rgba_of(quad.background.solid);
  output.border_color = over(rgba_of(quad.border_color), output.color);
  output.width = quad.border_widths.top;
  if (output.width == 0) output.border_color = output.color;
  output.box = box_of(quad);
  output.radii = radii_within(quad);
  return output;
}

float4 rounded_quad_ps(RoundedQuad input) : SV_Target {
  float2 from_center = input.position.xy - input.box.xy;
  float outside = outside_of(from_center, input.box.zw, radius_towards(from_center, input.radii));
  float on_border = saturate(outside + input.width + 0.5);
  return lerp(input.color, input.border_color, on_border) * saturate(0.5 - outside);
}

// ---- Everything ----

struct RichQuad {
  float4 position : SV_Position;
  nointerpolation float4 from : COLOR0;
  nointerpolation float4 to : COLOR1;
  nointerpolation float4 border_color : COLOR2;
  nointerpolation float4 box : TEXCOORD0;
  nointerpolation float4 radii : TEXCOORD1;
  nointerpolation float4 widths : TEXCOORD2;
  nointerpolation float4 place : TEXCOORD3;
  nointerpolation uint3 kinds : TEXCOORD4;  // of the fill, its colour space, the border's style
};

float2 widths_towards(float2 from_center, float4 widths) {
  return float2(from_center.x < 0 ? widths.w : widths.y, from_center.y < 0 ? widths.x : widths.z);
}

// How far a point lies outside the border's inner edge; negative on the fill.
float outside_of_fill(float2 from_center, float2 half_size, float radius, float2 widths) {
  float2 beyond = abs(from_center) - half_size;
  float2 inner_radii = radius - widths;
  float2 around = beyond + radius;
  float straight = max(beyond.x + widths.x, beyond.y + widths.y);
  if (!any(widths)) return -1;
  if (min(min(around.x, around.y), min(inner_radii.x, inner_radii.y)) <= 0) return straight;
  // Between sides of different width the inner edge is part of an ellipse.
  float2 scaled = around / inner_radii;
  float2 slope = scaled / inner_radii;
  float reach = length(scaled);
  return (reach - 1) * reach / max(length(slope), 1e-5);
}

RichQuad rich_quad_vs(uint vertex : SV_VertexID) {
  Quad quad = quads[record_of(vertex)];
  float2 pixel = quad.bounds.origin + corner_of(vertex) * quad.bounds.size;
  Fill fill = fill_of(quad.background, quad.bounds.size);
  RichQuad output;
  output.position = position_of(clamp_to(pixel, quad.content_mask));
  output.from = fill.from;
  output.to = fill.to;
  output.place = fill.place;
  output.border_color = rgba_of(quad.border_color);
  output.widths = widths_of(quad);
  if (!any(output.widths)) output.border_color = 0;
  output.box = box_of(quad);
  output.radii = radii_within(quad);
  output.kinds = uint3(fill.kind, fill.space, quad.border_style);
  return output;
}

// Is this point of the border on a dash? Seen from the middle of each side, the
// way to the middle of the next one holds a whole number of dashes, each twice
// as long as the border is wide, with gaps of that length between them.
float on_dash(float2 from_center, float2 half_size, float radius, float width) {
  float2 straight = half_size - radius;
  float2 around = abs(from_center) - straight;
  float quarter_turn = 1.5707963;
  float way = straight.x + radius * quarter_turn + straight.y;
  float gone = abs(from_center.x);
  if (around.x > 0 && around.y > 0) {
    gone = straight.x + radius * atan2(around.x, around.y);
  } else if (around.x > around.y) {
    gone = way - abs(from_center.y);
  }
  float period = way / max(round(way / (width * 4)), 1);
  float from_dash = abs(frac(gone / period + 0.5) - 0.5) * period;
  return saturate(0.5 + width - from_dash);
}

float4 rich_quad_ps(RichQuad input) : SV_Target {
  float2 from_center = input.position.xy - input.box.xy;
  float2 half_size = input.box.zw;
  float radius = radius_towards(from_center, input.radii);
  float2 widths = widths_towards(from_center, input.widths);
  float outside = outside_of(from_center, half_size, radius);
  float on_border = saturate(outside_of_fill(from_center, half_size, radius, widths) + 0.5);
  if (input.kinds.z == border_dashed)
    on_border *= on_dash(from_center, half_size, radius, max(max(widths.x, widths.y), 1));

  Fill fill = make_fill(input.kinds.xy, input.from, input.to, input.place);
  float4 color = over(input.border_color * on_border, fill_at(fill, from_center, half_size));
  return color * saturate(0.5 - outside);
}
