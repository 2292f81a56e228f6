// Points, sizes and rectangles. Plain records of 32-bit floats, in logical
// pixels unless a name says otherwise; their layout is what the GPU reads.
//
// Coordinates are compared in the total order of floats: -0 lies below +0 and
// a NaN beyond the infinities, so every comparison has an answer.
#pragma once
#include <bit>
#include <cstdint>
#include <string>

namespace vantor {

/// A number whose order as an integer is the total order of the floats.
constexpr int32_t total_order_key(float value) {
  int32_t bits = std::bit_cast<int32_t>(value);
  return bits ^ static_cast<int32_t>(static_cast<uint32_t>(bits >> 31) >> 1);
}
constexpr bool total_less(float a, float b) {
  return total_order_key(a) < total_order_key(b);
}
constexpr float total_min(float a, float b) {
  return total_less(b, a) ? b : a;
}
constexpr float total_max(float a, float b) {
  return total_less(a, b) ? b : a;
}

struct Point {
  float x = 0;
  float y = 0;

  friend constexpr Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
  friend constexpr Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
  friend constexpr Point operator*(Point a, float scale) { return {a.x * scale, a.y * scale}; }
  friend constexpr bool operator==(Point, Point) = default;
};

struct Size {
  float width = 0;
  float height = 0;

  friend constexpr Size operator*(Size a, float scale) {
    return {a.width * scale, a.height * scale};
  }
  friend constexpr bool operator==(Size, Size) = default;
};

/// A rectangle. Empty unless its width and its height are both above zero.
struct Bounds {
  Point origin;
  Size size;

  static constexpr Bounds from_corners(Point near, Point far) {
    return {near, {far.x - near.x, far.y - near.y}};
  }

  constexpr float left() const { return origin.x; }
  constexpr float top() const { return origin.y; }
  constexpr float right() const { return origin.x + size.width; }
  constexpr float bottom() const { return origin.y + size.height; }
  constexpr Point far_corner() const { return {right(), bottom()}; }
  constexpr Point center() const { return {origin.x + size.width / 2, origin.y + size.height / 2}; }
  constexpr bool is_empty() const { return !(size.width > 0 && size.height > 0); }

  /// The left and top edges belong to the rectangle, the right and bottom ones don't.
  constexpr bool contains(Point point) const {
    return point.x >= left() && point.y >= top() && point.x < right() && point.y < bottom();
  }

  /// The common part. Its width or height is negative where there is none.
  constexpr Bounds intersect(const Bounds& other) const {
    return from_corners({total_max(left(), other.left()), total_max(top(), other.top())},
                        {total_min(right(), other.right()), total_min(bottom(), other.bottom())});
  }

  friend constexpr Bounds operator*(const Bounds& a, float scale) {
    return {a.origin * scale, a.size * scale};
  }
  friend constexpr bool operator==(const Bounds&, const Bounds&) = default;
};

/// The smallest rectangle that holds both; an empty one adds nothing.
constexpr Bounds bounds_union(const Bounds& a, const Bounds& b) {
  if (a.is_empty()) return b;
  if (b.is_empty()) return a;
  return Bounds::from_corners({total_min(a.left(), b.left()), total_min(a.top(), b.top())},
                              {total_max(a.right(), b.right()), total_max(a.bottom(), b.bottom())});
}

struct Edges {
  float top = 0;
  float right = 0;
  float bottom = 0;
  float left = 0;

  static constexpr Edges all(float width) { return {width, width, width, width}; }

  friend constexpr Edges operator*(const Edges& a, float scale) {
    return {a.top * scale, a.right * scale, a.bottom * scale, a.left * scale};
  }
  friend constexpr bool operator==(const Edges&, const Edges&) = default;
};

struct Corners {
  float top_left = 0;
  float top_right = 0;
  float bottom_right = 0;
  float bottom_left = 0;

  static constexpr Corners all(float radius) { return {radius, radius, radius, radius}; }

  friend constexpr Corners operator*(const Corners& a, float scale) {
    return {a.top_left * scale, a.top_right * scale, a.bottom_right * scale, a.bottom_left * scale};
  }
  friend constexpr bool operator==(const Corners&, const Corners&) = default;
};

constexpr float corner_radii_max(const Corners& radii) {
  return total_max(total_max(radii.top_left, radii.top_right),
                   total_max(radii.bottom_right, radii.bottom_left));
}

/// A 2 x 2 matrix, row by row, and then a translation.
struct TransformationMatrix {
  float rotation_scale[2][2] = {{1, 0}, {0, 1}};
  float translation[2] = {0, 0};

  constexpr Point apply(Point point) const {
    return {rotation_scale[0][0] * point.x + rotation_scale[0][1] * point.y + translation[0],
            rotation_scale[1][0] * point.x + rotation_scale[1][1] * point.y + translation[1]};
  }
  /// The smallest rectangle that holds the four mapped corners.
  Bounds transformed_bounding_box(const Bounds& bounds) const;

  friend constexpr bool operator==(const TransformationMatrix&,
                                   const TransformationMatrix&) = default;
};
static_assert(sizeof(TransformationMatrix) == 24);

// Whole device pixels and texels.

struct DevicePoint {
  int32_t x = 0;
  int32_t y = 0;
  friend constexpr bool operator==(DevicePoint, DevicePoint) = default;
};

struct DeviceSize {
  int32_t width = 0;
  int32_t height = 0;
  friend constexpr bool operator==(DeviceSize, DeviceSize) = default;
};

struct DeviceBounds {
  DevicePoint origin;
  DeviceSize size;

  constexpr int32_t right() const { return origin.x + size.width; }
  constexpr int32_t bottom() const { return origin.y + size.height; }
  constexpr bool is_empty() const { return size.width <= 0 || size.height <= 0; }
  friend constexpr bool operator==(const DeviceBounds&, const DeviceBounds&) = default;
};

/// How logs and fatal messages show them: "Point { x: 1.5, y: 0.0 }".
std::string debug_text(const Point& point);
std::string debug_text(const Size& size);
std::string debug_text(const Bounds& bounds);

}  // namespace vantor
