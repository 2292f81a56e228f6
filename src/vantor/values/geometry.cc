/*
 * Finds the box around a transformed rectangle, and writes points, sizes and rectangles as debug
 * records, those of a rectangle nesting the other two.
 */
#include "vantor/values/geometry.h"

#include "vantor/values/debug_text.h"

namespace vantor {

Bounds TransformationMatrix::transformed_bounding_box(const Bounds& bounds) const {
  // The identity hands the rectangle back exactly, without the rounding of adding sizes to the
  // origin and subtracting again.
  if (*this == TransformationMatrix{}) return bounds;
  Point near = apply(bounds.origin);
  Point far = near;
  // A rotation can bring any corner to the edge, so all count. The quarter turn (x, y) to (-y, x)
  // takes a 2 by 1 rectangle at the origin to x from -1 to 0 and y from 0 to 2.
  for (Point corner : {Point{bounds.right(), bounds.top()}, Point{bounds.left(), bounds.bottom()},
                       bounds.far_corner()}) {
    Point mapped = apply(corner);
    near = {total_min(near.x, mapped.x), total_min(near.y, mapped.y)};
    far = {total_max(far.x, mapped.x), total_max(far.y, mapped.y)};
  }
  return Bounds::from_corners(near, far);
}

std::string debug_text(const Point& point) {
  return DebugText("Point")
      .field("x", debug_text(point.x))
      .field("y", debug_text(point.y))
      .finish();
}

std::string debug_text(const Size& size) {
  return DebugText("Size")
      .field("width", debug_text(size.width))
      .field("height", debug_text(size.height))
      .finish();
}

std::string debug_text(const Bounds& bounds) {
  return DebugText("Bounds")
      .field("origin", debug_text(bounds.origin))
      .field("size", debug_text(bounds.size))
      .finish();
}

}  // namespace vantor
