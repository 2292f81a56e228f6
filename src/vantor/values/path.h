// Vector shapes: an outline is drawn with a `PathBuilder` and becomes a `Path`,
// the triangles that fill it.
//
//   PathBuilder cross = PathBuilder::new_stroke(1.25f);
//   cross.move_to({3, 3});
//   cross.line_to({13, 13});
//   if (auto path = cross.build()) window.paint_path(std::move(*path), color);
#pragma once
#include <cstdint>
#include <vector>

#include "base/result.h"
#include "vantor/values/color.h"
#include "vantor/values/geometry.h"

namespace vantor {

/// One corner of a triangle, laid out as the GPU reads it.
struct PathVertex {
  Point xy_position;
  /// Where the corner lies on the curve that the triangle cuts; (0, 1) at all
  /// three corners fills the whole triangle.
  Point st_position;
  Bounds content_mask;
};
static_assert(sizeof(PathVertex) == 32);

struct Path {
  std::vector<PathVertex> vertices;
  Background color;
  Bounds bounds;
  Bounds content_mask;
  /// Set by the scene: the path's place in its list, and when it is drawn.
  uint64_t id = 0;
  uint32_t order = 0;

  /// The bounds grow with every triangle.
  void push_triangle(const Point (&corners)[3], const Point (&curve)[3]);
  /// A copy with every coordinate multiplied by `scale`.
  Path scale_to_device(float scale) const;
};

/// Collects an outline of straight lines, filled or drawn as a line of some width.
class PathBuilder {
 public:
  static PathBuilder new_fill() { return PathBuilder(0); }
  static PathBuilder new_stroke(float line_width) { return PathBuilder(line_width); }

  /// Begins a new piece at `point`. A piece that was being drawn stays open-ended.
  void move_to(Point point);
  /// After `close`, goes on from the point where the closed piece began.
  void line_to(Point point);
  void close();

  /// Overlapping pieces of a filled outline cut holes into each other. Fails
  /// when a coordinate isn't a finite number.
  base::Result<Path> build() const;

 private:
  struct Piece {
    std::vector<Point> points;
    bool closed = false;
  };

  explicit PathBuilder(float line_width) : line_width_(line_width) {}

  float line_width_;  // 0 for a filled outline
  bool open_ = false;
  std::vector<Piece> pieces_;
};

}  // namespace vantor
