// The shadow of a rounded rectangle: the rectangle seen through a Gaussian blur.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<Shadow> shadows : register(t1);

struct BlurredBox {
  float4 position : SV_Position;
  nointerpolation float4 color : COLOR0;
  nointerpolation float4 box : TEXCOORD0;
  nointerpolation float4 radii : TEXCOORD1;
  nointerpolation float blur : TEXCOORD2;
};

BlurredBox shadow_vs(uint vertex : SV_VertexID) {
  Shadow shadow = shadows[record_of(vertex)];
  float reach = 3 * shadow.blur_radius;
  float2 corner = corner_of(vertex);
  float2 pixel = shadow.bounds.origin - reach + corner * (shadow.bounds.size + 2 * reach);
  BlurredBox output;
  output.position = position_of(clamp_to(pixel, shadow.content_mask));
  output.color = rgba_of(shadow.color);
  output.box = float4(shadow.bounds.origin + shadow.bounds.size * 0.5, shadow.bounds.size * 0.5);
  output.radii = radii_of(shadow.corner_radii);
  output.blur = max(shadow.blur_radius, 0.25);
  return output;
}

// The error function, right to three digits.
float4 erf(float4 x) {
  float4 a = abs(x);
  float4 d = 1 + (0.278393 + (0.230389 + 0.078108 * a * a) * a) * a;
  d *= d;
  return sign(x) * (1 - 1 / (d * d));
}

float4 shadow_ps(BlurredBox input) : SV_Target {
  float2 half_size = input.box.zw;
  float2 from_center = abs(input.position.xy - input.box.xy);
  float radius = min(radius_towards(input.position.xy - input.box.xy, input.radii),
                     min(half_size.x, half_size.y));
  float per_blur = 0.7071068 / input.blur;
  float shade;
  if (radius < 3 * input.blur) {
    // A blurred rectangle is the product of two blurred stripes. What its rounded
    // corner lacks is blurred so much that it has lost its shape: one soft spot.
    float4 ends = erf(float4(half_size - from_center, half_size + from_center) * per_blur);
    float2 stripes = 0.5 * (ends.xy + ends.zw);
    float2 from_spot = from_center - half_size + 0.2234 * radius;
    float spread = 2 * (input.blur * input.blur + 0.03 * radius * radius);
    float lacking = 0.2146 * radius * radius / (3.1415927 * spread);
    shade = stripes.x * stripes.y - lacking * exp(-dot(from_spot, from_spot) / spread);
  } else {
    // A slight blur follows the outline, and lies a little further in where that bends.
    float2 around = max(from_center - half_size + radius, 0);
    float reach = length(around);
    float bend = min(2 * min(around.x, around.y) / max(reach, 1e-5), 1);
    float outside = outside_of(from_center, half_size, radius);
    outside += bend * input.blur * input.blur / (2 * radius);
    shade = 0.5 - 0.5 * erf(outside * per_blur).x;
  }
  return input.color * saturate(shade);
}
