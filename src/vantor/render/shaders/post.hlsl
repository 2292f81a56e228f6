// The window's glass: a region of the picture is drawn again with blur, glow,
// tint, a bright rim and the fading trace of earlier frames.
//
// Blurring blank page is wasted work, so the picture is first looked at in
// blocks of 8 x 8 pixels: "scan" finds those with something on them, "spread"
// adds the neighbours that the blur reaches.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<PostSprite> post_sprites : register(t1);
StructuredBuffer<PostGate> post_gates : register(t1);
cbuffer PostGateFlagBuffer : register(b2) { PostGateFlag gate; };
Texture2D<float4> t_sprite : register(t0);
Texture2D<float4> t_glow : register(t3);
Texture2D<float4> t_post_scan : register(t5);
Texture2D<float4> t_post_gate : register(t6);
Texture2D<float4> t_post_bloom : register(t7);
SamplerState s_sprite : register(s0);

static const int block = 8;

// ---- Where there is something to blur ----

struct GateBlock {
  float4 position : SV_Position;
  nointerpolation int4 scanned : TEXCOORD0;
  nointerpolation int reach : TEXCOORD1;  // how many blocks the blur reaches
  nointerpolation float2 per_pixel : TEXCOORD2;
  nointerpolation float4 page : COLOR0;
};

GateBlock post_gate_vs(uint vertex : SV_VertexID) {
  PostGate record = post_gates[0];
  float2 place = lerp(float2(record.blocks.xy), float2(record.blocks.zw), corner_of(vertex));
  float2 part = place / float2(record.grid.xy);
  GateBlock output;
  output.position = float4(part.x * 2 - 1, 1 - part.y * 2, 0, 1);
  output.scanned = record.scanned;
  output.reach = record.grid.z;
  output.per_pixel = 1 / float2(record.window.xy);
  output.page = record.page;
  return output;
}

float4 post_scan_ps(GateBlock input) : SV_Target {
  // Sampled between four pixels, a texture gives their mean.
  float2 first = float2(int2(input.position.xy) * block) + 1;
  float3 most = 0;
  for (int y = 0; y < block; y += 2) {
    [unroll] for (int x = 0; x < block; x += 2) {
      float3 mean = t_sprite.Sample(s_sprite, (first + float2(x, y)) * input.per_pixel).rgb;
      most = max(most, abs(mean - input.page.rgb));
    }
  }
  float difference = max(most.r, max(most.g, most.b));
  return float4(difference > 0.004 ? 1 : 0, difference, 0, 0);
}

float4 post_spread_ps(GateBlock input) : SV_Target {
  int reach = input.reach;
  int2 last = input.scanned.zw - 1;
  float lit = 0;
  for (int y = -reach; y <= reach; ++y) {
    for (int x = -reach; x <= reach; ++x) {
      int2 near = clamp(int2(input.position.xy) + int2(x, y), input.scanned.xy, last);
      lit = max(lit, t_post_scan.Load(int3(near, 0)).r);
    }
  }
  return float4(lit, 0, 0, 0);
}

// ---- The blurred picture, at half the size ----

float2 place_of(float2 pixel) { return pixel / global.global_viewport_size; }

struct Blur {
  float4 position : SV_Position;
  nointerpolation float reach : TEXCOORD0;
};

Blur post_bloom_down_vs(uint vertex : SV_VertexID) {
  Bounds bounds = post_sprites[0].bounds;
  float margin = 8;
  Blur output;
  output.position =
      position_of(bounds.origin - margin + corner_of(vertex) * (bounds.size + 2 * margin));
  output.reach = max(post_sprites[0].scale, 0.5);
  return output;
}

float4 post_bloom_down_ps(Blur input) : SV_Target {
  // Each sample is the mean of four pixels, and drawing the half-sized picture at
  // full size smoothes it once more.
  float2 pixel = input.position.xy * 2;
  float2 near = float2(1, 2) * input.reach;
  float4 sum = t_sprite.Sample(s_sprite, place_of(pixel));
  sum += t_sprite.Sample(s_sprite, place_of(pixel + near));
  sum += t_sprite.Sample(s_sprite, place_of(pixel - near));
  sum += t_sprite.Sample(s_sprite, place_of(pixel + float2(near.y, -near.x)));
  sum += t_sprite.Sample(s_sprite, place_of(pixel + float2(-near.y, near.x)));
  return sum / 5;
}

// ---- The finished region ----

static const uint flag_force_blur = 1;
static const uint flag_page_lit = 2;
static const uint flag_accent = 1 << 7;

struct Glass {
  float4 position : SV_Position;
  nointerpolation float4 box : TEXCOORD0;
  nointerpolation float3 amounts : TEXCOORD1;  // of blur, bloom, afterglow
  nointerpolation float2 tint_line : TEXCOORD2;  // its strength: x + y * row
  nointerpolation float2 rim_slope : TEXCOORD3;  // 1 / its width at the sides, above and below
  nointerpolation float4 rim : COLOR0;
  nointerpolation float3 tint : COLOR1;
  nointerpolation float4 page : COLOR2;  // alpha: light spreads, or ink where it is below 0
};

float part_of_flags(uint flags, uint shift) { return float(flags >> shift & 255) / 255; }

Glass post_vs(uint vertex : SV_VertexID) {
  PostSprite sprite = post_sprites[0];
  Bounds bounds = sprite.bounds;
  uint flags = sprite.flags;
  Glass output;
  output.position = position_of(bounds.origin + corner_of(vertex) * bounds.size);
  output.box = float4(bounds.origin, bounds.origin + bounds.size);
  output.amounts =
      float3((flags & flag_force_blur) ? 1 : 0, sprite.bloom, part_of_flags(flags, 24));

  float2 tint = float2(part_of_flags(flags, 8), part_of_flags(flags, 16)) * sprite.shade_tint.a;
  float slope = (tint.y - tint.x) / max(bounds.size.y, 1);
  output.tint_line = float2(tint.x - slope * bounds.origin.y, slope);
  output.tint = sprite.shade_tint.rgb;

  uint style = flags >> 2 & 3;
  bool at_sides = style == 0 || style == 3;
  bool above = style != 3;
  float rim_slope = 1 / max(sprite.bezel, 1e-3);
  float nowhere = 1e6;
  output.rim_slope = float2(at_sides ? rim_slope : nowhere, above ? rim_slope : nowhere);
  // Only above: the lower edge is moved out of sight.
  if (style == 1) output.box.w = nowhere;

  uint shown = flags >> 4 & 7;
  output.rim = sprite.chrome;
  if ((shown & 1) && sprite.role_ok.a > 0) output.rim = sprite.role_ok;
  if ((shown & 2) && sprite.role_warn.a > 0) output.rim = sprite.role_warn;
  if ((shown & 4) && sprite.role_bad.a > 0) output.rim = sprite.role_bad;
  if (!(flags & flag_accent)) output.rim *= 0.5;
  output.page = float4(sprite.page.rgb, (flags & flag_page_lit) ? -1 : 1);
  return output;
}

float4 with_blur(Glass input, float4 color) {
  float4 blurred = t_post_bloom.Sample(s_sprite, place_of(input.position.xy));
  float lit = 1;
  if (gate.post_gated != 0) lit = t_post_gate.Load(int3(int2(input.position.xy) / block, 0)).r;
  float3 glow = max((blurred.rgb - input.page.rgb) * input.page.a, 0) * input.page.a;
  color = lerp(color, blurred, input.amounts.x * lit);
  return float4(color.rgb + glow * (input.amounts.y * lit), color.a);
}

float4 with_afterglow(Glass input, float4 color) {
  return max(color, t_glow.Load(int3(int2(input.position.xy), 0)) * input.amounts.z);
}

float4 with_tint_and_rim(Glass input, float4 color) {
  float2 pixel = input.position.xy;
  float tint = input.tint_line.x + input.tint_line.y * pixel.y;
  color.rgb += (input.tint * color.a - color.rgb) * tint;
  float2 to_edge = min(pixel - input.box.xy, input.box.zw - pixel) * input.rim_slope;
  float rim = saturate(1 - min(to_edge.x, to_edge.y));
  rim *= rim;
  return color + (input.rim - color * input.rim.a) * rim;
}

// Without a graphics card every line of a shader costs time, taken or not, so
// what a region doesn't have isn't in its shader.
float4 picture_at(Glass input) { return t_sprite.Load(int3(int2(input.position.xy), 0)); }

float4 post_ps(Glass input) : SV_Target { return with_tint_and_rim(input, picture_at(input)); }
float4 post_blur_ps(Glass input) : SV_Target {
  return with_tint_and_rim(input, with_blur(input, picture_at(input)));
}
float4 post_afterglow_ps(Glass input) : SV_Target {
  return with_tint_and_rim(input, with_afterglow(input, picture_at(input)));
}
float4 post_blur_afterglow_ps(Glass input) : SV_Target {
  return with_tint_and_rim(input, with_afterglow(input, with_blur(input, picture_at(input))));
}
