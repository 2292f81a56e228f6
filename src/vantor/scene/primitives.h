// The kinds of things that a scene is made of. The small, frequent ones are
// draw records and go to the GPU as they are (draw_records.h); the others the
// renderer prepares first.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>
#include <variant>
#include <vector>

#include "vantor/scene/draw_records.h"
#include "vantor/values/path.h"

namespace vantor {

/// In the order in which they are drawn where their draw order is the same.
enum class PrimitiveKind : uint8_t {
  Shadow,
  Quad,
  Path,
  Underline,
  MonochromeSprite,
  PolychromeSprite,
  Surface,
  Mesh,
  PostRegion,
};
inline constexpr size_t primitive_kinds = 9;

/// A place for pictures that come from elsewhere. Nothing draws them yet.
struct Surface {
  Bounds bounds;
  Bounds content_mask;
  uint32_t order = 0;
};

/// Triangles with a colour at each corner. Scenes that draw the same mesh again
/// share its vertices, and the renderer uploads them once.
struct Mesh {
  std::shared_ptr<const std::vector<MeshVertex>> vertices;
  Bounds bounds;
  Bounds content_mask;
  uint32_t order = 0;
  float opacity = 1;
};

/// What the window's glass does to a region of the finished picture. Nothing is
/// drawn where all amounts are 0 and the blur isn't forced.
struct PostEffects {
  /// Laid over the region, `level_a` strong at the top and `level_b` at the bottom.
  Rgba shade_tint;
  /// The colour of blank space: what differs from it glows.
  Rgba page;
  /// The rim, unless one of the roles takes its place.
  Rgba chrome;
  Rgba role_ok;
  Rgba role_warn;
  Rgba role_bad;

  float level_a = 0;
  float level_b = 0;
  /// How strongly what is on the page glows into its surroundings.
  float bloom = 0;
  /// How far the rim reaches into the region, in logical pixels.
  float bezel = 0;
  /// How much of the last frame still shines through.
  float afterglow = 0;

  /// Where the rim is: 0 all around, 1 above, 2 above and below, 3 at the sides.
  uint8_t style = 0;
  /// The roles that the rim can show: 1 ok, 2 warn, 4 bad. The worst one wins.
  uint8_t variant = 0;
  /// The rim has its full strength instead of half.
  bool accent = false;
  bool force_blur = false;
  /// The page is light: then dark ink spreads instead of light.
  bool page_lit = false;
  bool roles_lit = false;
};

struct PostRegion {
  Bounds bounds;
  uint32_t order = 0;
  float scale = 1;
  PostEffects effects;
};

using Primitive = std::variant<Shadow, Quad, Path, Underline, MonochromeSprite, PolychromeSprite,
                               Surface, Mesh, PostRegion>;
static_assert(std::variant_size_v<Primitive> == primitive_kinds);

/// "MonochromeSprite"
std::string_view name_of(PrimitiveKind kind);

/// The pixels that a primitive can touch; empty where it can't be seen.
Bounds clipped_bounds(const Shadow& shadow);
Bounds clipped_bounds(const MonochromeSprite& sprite);
inline Bounds clipped_bounds(const PostRegion& region) {
  return region.bounds;
}
template <class T>
Bounds clipped_bounds(const T& primitive) {
  return primitive.bounds.intersect(primitive.content_mask);
}

}  // namespace vantor
