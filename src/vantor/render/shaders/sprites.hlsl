// Pictures from the atlas: glyphs and icons in one colour, emoji and images in theirs.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<MonochromeSprite> mono_sprites : register(t1);
StructuredBuffer<PolychromeSprite> poly_sprites : register(t1);
Texture2D<float4> t_sprite : register(t0);
SamplerState s_sprite : register(s0);
SamplerState s_point : register(s1);

// The texels of a tile, half a texel within its edges: beyond them lie other tiles.
float4 texels_of(AtlasTile tile) {
  float2 origin = float2(tile.bounds.origin);
  return float4(origin + 0.5, origin + float2(tile.bounds.size) - 0.5);
}

float2 texture_place(float2 texel, float4 within) {
  float width, height;
  t_sprite.GetDimensions(width, height);
  return clamp(texel, within.xy, within.zw) / float2(width, height);
}

// ---- Glyphs: one texel a pixel ----

struct Glyph {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
  nointerpolation float3 coverage : COLOR1;
  nointerpolation int2 to_texel : TEXCOORD0;
};

Glyph glyph_vs(uint vertex : SV_VertexID) {
  MonochromeSprite sprite = mono_sprites[record_of(vertex)];
  float2 pixel = sprite.bounds.origin + corner_of(vertex) * sprite.bounds.size;
  Glyph output;
  output.position = position_of(clamp_to(pixel, sprite.content_mask));
  output.color = rgba_of(sprite.color);
  output.coverage = coverage_terms(plain_rgba_of(sprite.color).rgb, global.gamma_ratios,
                                   global.grayscale_enhanced_contrast);
  output.to_texel = sprite.tile.bounds.origin - int2(sprite.bounds.origin);
  return output;
}

float4 glyph_ps(Glyph input) : SV_Target {
  float coverage = t_sprite.Load(int3(int2(input.position.xy) + input.to_texel, 0)).r;
  return input.color * corrected_coverage(coverage, input.coverage);
}

// ---- Icons: stretched, turned, or between the pixels ----

struct Icon {
  float4 position : SV_Position;
  float2 texel : TEXCOORD0;
  nointerpolation float4 within : TEXCOORD1;
  nointerpolation float4 color : COLOR0;
  nointerpolation float3 coverage : COLOR1;
  float4 clip : SV_ClipDistance;
};

Icon icon_vs(uint vertex : SV_VertexID) {
  MonochromeSprite sprite = mono_sprites[record_of(vertex)];
  float2 corner = corner_of(vertex);
  float2 flat_pixel = sprite.bounds.origin + corner * sprite.bounds.size;
  TransformationMatrix turned = sprite.transformation;
  float2 pixel = float2(dot(turned.rotation_scale[0], flat_pixel),
                        dot(turned.rotation_scale[1], flat_pixel)) + turned.translation;
  Icon output;
  output.position = position_of(pixel);
  output.texel = float2(sprite.tile.bounds.origin) + corner * float2(sprite.tile.bounds.size);
  output.within = texels_of(sprite.tile);
  output.color = rgba_of(sprite.color);
  output.coverage = coverage_terms(plain_rgba_of(sprite.color).rgb, global.gamma_ratios,
                                   global.grayscale_enhanced_contrast);
  float2 mask_end = sprite.content_mask.origin + sprite.content_mask.size;
  output.clip = float4(pixel - sprite.content_mask.origin, mask_end - pixel);
  return output;
}

float4 icon_ps(Icon input) : SV_Target {
  float coverage = t_sprite.Sample(s_sprite, texture_place(input.texel, input.within)).r;
  return input.color * corrected_coverage(coverage, input.coverage);
}

// ---- Pictures with colours of their own ----

struct Picture {
  float4 position : SV_Position;
  float2 texel : TEXCOORD0;
  nointerpolation float4 within : TEXCOORD1;
  nointerpolation float4 box : TEXCOORD2;
  nointerpolation float4 radii : TEXCOORD3;
  nointerpolation float3 style : TEXCOORD4;  // opacity, shown in grey, shown in whole texels
};

Picture picture_vs(uint vertex : SV_VertexID) {
  PolychromeSprite sprite = poly_sprites[record_of(vertex)];
  float2 pixel = clamp_to(sprite.bounds.origin + corner_of(vertex) * sprite.bounds.size,
                          sprite.content_mask);
  float2 part = (pixel - sprite.bounds.origin) / sprite.bounds.size;
  Picture output;
  output.position = position_of(pixel);
  output.texel = float2(sprite.tile.bounds.origin) + part * float2(sprite.tile.bounds.size);
  output.within = texels_of(sprite.tile);
  output.box = float4(sprite.bounds.origin + sprite.bounds.size * 0.5, sprite.bounds.size * 0.5);
  output.radii = min(radii_of(sprite.corner_radii), min(output.box.z, output.box.w));
  output.style = float3(sprite.opacity, sprite.grayscale, sprite.pad);
  return output;
}

float4 picture_ps(Picture input) : SV_Target {
  float2 place = texture_place(input.texel, input.within);
  float4 color;
  if (input.style.z != 0) {
    color = t_sprite.SampleLevel(s_point, place, 0);
  } else {
    color = t_sprite.SampleLevel(s_sprite, place, 0);
  }
  if (input.style.y != 0) color.rgb = dot(color.rgb, float3(0.2126, 0.7152, 0.0722));
  float2 from_center = input.position.xy - input.box.xy;
  float outside = outside_of(from_center, input.box.zw, radius_towards(from_center, input.radii));
  return premultiplied(color) * saturate(input.style.x) * saturate(0.5 - outside);
}
