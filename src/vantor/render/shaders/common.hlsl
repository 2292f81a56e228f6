// What the shaders of all pipelines share.
//
// Pixel shaders read no records: the vertex shader reads what is needed once and
// hands it over unchanged ("nointerpolation"). On a machine without a graphics
// card that halves the time of a frame.
//
// Colours that are drawn are multiplied by their alpha, like those of the picture
// that they join.
#include "vantor/scene/draw_records.h"

cbuffer GlobalParamsBuffer : register(b0) { GlobalParams global; };

// Four vertices in a row draw one record: top left, top right, bottom left, bottom right.
uint record_of(uint vertex) { return vertex >> 2; }
float2 corner_of(uint vertex) { return float2(vertex & 1, vertex >> 1 & 1); }

float4 position_of(float2 pixel) {
  float2 part = pixel / global.global_viewport_size;
  return float4(part.x * 2 - 1, 1 - part.y * 2, 0, 1);
}

float2 clamp_to(float2 pixel, Bounds mask) {
  return clamp(pixel, mask.origin, mask.origin + mask.size);
}

// Not multiplied by its alpha.
float4 plain_rgba_of(Hsla color) {
  float3 hue = saturate(abs(frac(color.hue + float3(0, 2.0 / 3, 1.0 / 3)) * 6 - 3) - 1);
  float chroma = (1 - abs(2 * color.lightness - 1)) * color.saturation;
  return float4((hue - 0.5) * chroma + color.lightness, color.alpha);
}

float4 premultiplied(float4 color) { return float4(color.rgb * color.a, color.a); }

float4 rgba_of(Hsla color) { return premultiplied(plain_rgba_of(color)); }

// ---- Rounded rectangles ----

float4 radii_of(Corners radii) {
  return float4(radii.top_left, radii.top_right, radii.bottom_right, radii.bottom_left);
}

// The radius of the corner that lies in the direction of `from_center`.
float radius_towards(float2 from_center, float4 radii) {
  float2 side = from_center.x < 0 ? radii.xw : radii.yz;
  return from_center.y < 0 ? side.x : side.y;
}

// How far a point lies outside a rounded rectangle; negative inside.
float outside_of(float2 from_center, float2 half_size, float radius) {
  float2 beyond = abs(from_center) - half_size + radius;
  return length(max(beyond, 0)) + min(max(beyond.x, beyond.y), 0) - radius;
}

// ---- Fills ----

static const uint fill_solid = 0;
static const uint fill_gradient = 1;
static const uint fill_slashes = 2;
static const uint fill_checkerboard = 3;
static const uint space_oklab = 1;

float3 to_linear(float3 c) { return c <= 0.04045 ? c / 12.92 : pow((c + 0.055) / 1.055, 2.4); }
float3 from_linear(float3 c) {
  return c <= 0.0031308 ? c * 12.92 : 1.055 * pow(max(c, 0), 1 / 2.4) - 0.055;
}

float3 oklab_of(float3 color) {
  float3 c = to_linear(color);
  float3 lms = float3(dot(c, float3(0.4122214708, 0.5363325363, 0.0514459929)),
                      dot(c, float3(0.2119034982, 0.6806995451, 0.1073969566)),
                      dot(c, float3(0.0883024619, 0.2817188376, 0.6299787005)));
  lms = pow(max(lms, 0), 1.0 / 3);
  return float3(dot(lms, float3(0.2104542553, 0.7936177850, -0.0040720468)),
                dot(lms, float3(1.9779984951, -2.4285922050, 0.4505937099)),
                dot(lms, float3(0.0259040371, 0.7827717662, -0.8086757660)));
}

float3 color_of_oklab(float3 lab) {
  float3 lms = float3(dot(lab, float3(1, 0.3963377774, 0.2158037573)),
                      dot(lab, float3(1, -0.1055613458, -0.0638541728)),
                      dot(lab, float3(1, -0.0894841775, -1.2914855480)));
  lms = lms * lms * lms;
  return from_linear(float3(dot(lms, float3(4.0767416621, -3.3077115913, 0.2309699292)),
                            dot(lms, float3(-1.2684380046, 2.6097574011, -0.3413193965)),
                            dot(lms, float3(-0.0041960863, -0.7034186147, 1.7076147010))));
}

// A fill, made ready by the vertex shader.
struct Fill {
  uint kind;
  uint space;
  float4 from;  // the colour of a fill that has only one
  float4 to;
  float4 place;  // how far a gradient has gone: dot(xy, from_center) + z; else the pattern's size
};

Fill make_fill(uint2 kind_and_space, float4 from, float4 to, float4 place) {
  Fill fill;
  fill.kind = kind_and_space.x;
  fill.space = kind_and_space.y;
  fill.from = from;
  fill.to = to;
  fill.place = place;
  return fill;
}

Fill fill_of(Background background, float2 size) {
  float4 color = rgba_of(background.solid);
  float pattern_height = max(background.gradient_angle_or_pattern_height, 1);
  Fill fill = make_fill(uint2(background.kind, background.color_space), color, color,
                        float4(pattern_height, 0, 0, 0));
  if (background.kind != fill_gradient) return fill;

  fill.from = rgba_of(background.colors[0].color);
  fill.to = rgba_of(background.colors[1].color);
  if (background.color_space == space_oklab) {
    // Multiplied by alpha only after the way back.
    fill.from = plain_rgba_of(background.colors[0].color);
    fill.to = plain_rgba_of(background.colors[1].color);
    fill.from.rgb = oklab_of(fill.from.rgb);
    fill.to.rgb = oklab_of(fill.to.rgb);
  }
  // 0 degrees points up, 90 to the right. The line is as long as it takes for
  // the corners to get the outermost colours.
  float2 direction;
  sincos(radians(background.gradient_angle_or_pattern_height), direction.x, direction.y);
  direction.y = -direction.y;
  float line_length = max(dot(abs(direction), size), 1e-5);
  float start = background.colors[0].percentage;
  float stretch = 1 / max(background.colors[1].percentage - start, 1e-5);
  fill.place = float4(direction / line_length * stretch, (0.5 - start) * stretch, 0);
  return fill;
}

float4 fill_at(Fill fill, float2 from_center, float2 half_size) {
  float4 color = fill.from;
  if (fill.kind == fill_gradient) {
    color = lerp(fill.from, fill.to, saturate(dot(from_center, fill.place.xy) + fill.place.z));
    if (fill.space == space_oklab)
      color = premultiplied(float4(color_of_oklab(color.rgb), color.a));
  } else if (fill.kind == fill_slashes) {
    // Stripes that climb to the right, half as thick as the pattern is high.
    float2 pixel = from_center + half_size;
    float across = abs(frac((pixel.x + pixel.y) / fill.place.x) - 0.5) * fill.place.x;
    color *= saturate(0.5 + (fill.place.x * 0.25 - across) * 0.7071);
  } else if (fill.kind == fill_checkerboard) {
    float2 cell = floor((from_center + half_size) / fill.place.x);
    color *= frac((cell.x + cell.y) * 0.5) * 2;
  }
  return color;
}

// ---- Glyphs ----

// Coverage is corrected so that text looks equally heavy in every colour. What
// depends on the colour alone is worked out once a glyph.
float3 coverage_terms(float3 color, float4 gamma_ratios, float contrast) {
  float brightness = dot(color, float3(0.25, 0.5, 0.25));
  return float3(gamma_ratios.xz * brightness + gamma_ratios.yw,
                contrast * saturate(4 * (0.75 - brightness)));
}

float corrected_coverage(float coverage, float3 terms) {
  float c = coverage * (1 + terms.z) / (1 + coverage * terms.z);
  return c + c * (1 - c) * (terms.x * c + terms.y);
}
