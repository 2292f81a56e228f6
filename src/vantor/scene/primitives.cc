/*
 * Looks up the names of primitives and computes the visible bounds of shadows and monochrome
 * sprites, which can paint outside their own bounds.
 */
#include "vantor/scene/primitives.h"

#include <array>

namespace vantor {

std::string_view name_of(PrimitiveKind kind) {
  static constexpr std::array<std::string_view, primitive_kinds> names{
      "Shadow",           "Quad",    "Path", "Underline", "MonochromeSprite",
      "PolychromeSprite", "Surface", "Mesh", "PostRegion"};
  return names[static_cast<size_t>(kind)];
}

Bounds clipped_bounds(const Shadow& shadow) {
  // A blur radius of 5 adds 15 on each side: a shadow from -10 to -5 then spans -25 to 10.
  float reach = 3 * shadow.blur_radius;
  const auto& [origin, size] = shadow.bounds;
  Bounds blurred{origin - Point{reach, reach}, {size.width + 2 * reach, size.height + 2 * reach}};
  return blurred.intersect(shadow.content_mask);
}

Bounds clipped_bounds(const MonochromeSprite& sprite) {
  return sprite.transformation.transformed_bounding_box(sprite.bounds)
      .intersect(sprite.content_mask);
}

}  // namespace vantor
