// What is drawn, record by record. The scene collects these, the renderer copies
// them to the GPU as they are, and the shaders read them: this file is compiled
// as C++ and as HLSL. The build compares what both made of it.
//
// All lengths are device pixels, all colours as painted, without gamma.
#ifdef __cplusplus
#pragma once
#include <array>
#include <cstdint>

#include "vantor/values/atlas.h"
#include "vantor/values/color.h"
#include "vantor/values/geometry.h"
#include "vantor/values/paint_quad.h"

namespace vantor {

using uint = uint32_t;
using float2 = Point;
using float4 = std::array<float, 4>;
using int4 = std::array<int32_t, 4>;

#else

// As in vantor/values. Members that aren't all scalars would be moved apart.
#define BorderStyle uint
#define BackgroundKind uint
#define ColorSpace uint
#define AtlasTextureKind uint
struct Bounds {
  float2 origin;
  float2 size;
};
struct Corners {
  float top_left;
  float top_right;
  float bottom_right;
  float bottom_left;
};
struct Edges {
  float top;
  float right;
  float bottom;
  float left;
};
struct Hsla {
  float hue;
  float saturation;
  float lightness;
  float alpha;
};
struct LinearColorStop {
  Hsla color;
  float percentage;
};
struct Background {
  BackgroundKind kind;
  ColorSpace color_space;
  Hsla solid;
  float gradient_angle_or_pattern_height;
  LinearColorStop colors[2];
  uint pad;
};
struct TransformationMatrix {
  float2 rotation_scale[2];
  float2 translation;
};
struct DeviceBounds {
  int2 origin;
  int2 size;
};
struct AtlasTextureId {
  uint index;
  AtlasTextureKind kind;
};
struct AtlasTile {
  AtlasTextureId texture_id;
  uint tile_id;
  uint padding;
  DeviceBounds bounds;
};

#endif

// ---- Primitives of the scene. `order` is given by the scene. ----

struct Shadow {
  uint order;
  float blur_radius;
  Bounds bounds;
  Corners corner_radii;
  Bounds content_mask;
  Hsla color;
};

struct Quad {
  uint order;
  BorderStyle border_style;
  Bounds bounds;
  Bounds content_mask;
  Background background;
  Hsla border_color;
  Corners corner_radii;
  Edges border_widths;
};

struct Underline {
  uint order;
  uint pad;
  Bounds bounds;
  Bounds content_mask;
  Hsla color;
  float thickness;
  uint wavy;
};

struct MonochromeSprite {
  uint order;
  uint pad;
  Bounds bounds;
  Bounds content_mask;
  Hsla color;
  AtlasTile tile;
  TransformationMatrix transformation;
};

struct PolychromeSprite {
  uint order;
  uint pad;  // 1: shows whole texels when enlarged
  uint grayscale;
  float opacity;
  Bounds bounds;
  Bounds content_mask;
  Corners corner_radii;
  AtlasTile tile;
};

struct MeshVertex {
  float4 position;  // x and y in parts of the mesh's bounds, z is the depth
  float4 color;
};

// ---- What the renderer makes of paths and of the window's glass ----

struct PathRasterizationVertex {
  float2 xy_position;
  float2 st_position;
  Background color;
  Bounds bounds;
};

struct PathSprite {
  float4 edges;  // left, top, right, bottom
};

struct PostSprite {
  Bounds bounds;
  float bloom;
  float bezel;
  uint flags;
  float scale;
  float4 chrome;
  float4 page;
  float4 role_ok;
  float4 role_warn;
  float4 role_bad;
  float4 shade_tint;
};

struct PostGate {
  int4 blocks;   // the ones to draw: left, top, right, bottom
  int4 scanned;  // the ones that were looked at
  int4 grid;     // width and height in blocks, how far the blur reaches
  int4 window;   // width and height in pixels
  float4 page;
};

// ---- Constants ----

struct GlobalParams {
  float4 gamma_ratios;
  float2 global_viewport_size;
  float grayscale_enhanced_contrast;
  uint pad;
};

struct MeshParams {
  float4 mesh_bounds;
  float4 mesh_clip;
  float4 mesh_style;
};

struct PostGateFlag {
  uint post_gated;
  uint post_kawase;
  uint pad0;
  uint pad1;
};

#ifdef __cplusplus
}  // namespace vantor
#endif
