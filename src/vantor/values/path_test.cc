/*
 * Builds small outlines and checks the triangles that come out by their total area and their
 * bounds. Because the area counts overlaps twice, a joint or hole that is covered wrongly shows up
 * as a wrong sum. The later tests cover turns too sharp for a mitre, pieces that shrink to a
 * point, and drawing on after a close.
 */
#include "vantor/values/path.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vantor {
namespace {

/// The area of all triangles together: overlaps would count twice.
double area(const Path& path) {
  double sum = 0;
  for (size_t i = 0; i < path.vertices.size(); i += 3) {
    Point a = path.vertices[i].xy_position;
    Point b = path.vertices[i + 1].xy_position - a;
    Point c = path.vertices[i + 2].xy_position - a;
    // Half the cross product of two sides; the absolute value makes the winding of a triangle
    // irrelevant.
    sum += std::abs(b.x * c.y - b.y * c.x) / 2;
  }
  return sum;
}

// `points` must hold at least one point, since the first is read unconditionally.
Path polygon(PathBuilder builder, std::vector<Point> points, bool closed) {
  builder.move_to(points.front());
  for (size_t i = 1; i < points.size(); ++i) builder.line_to(points[i]);
  if (closed) builder.close();
  return builder.build().value();
}

TEST(PathBuilder, FillsExactlyTheOutline) {
  Path square = polygon(PathBuilder::new_fill(), {{10, 10}, {20, 10}, {20, 20}, {10, 20}}, true);
  EXPECT_NEAR(area(square), 100, 1e-4);
  EXPECT_EQ(square.bounds, (Bounds{{10, 10}, {10, 10}}));

  // An arrow head, which turns inwards.
  EXPECT_NEAR(area(polygon(PathBuilder::new_fill(), {{0, 0}, {10, 5}, {0, 10}, {5, 5}}, false)), 25,
              1e-4);
  // Two triangles that meet where the outline crosses itself.
  EXPECT_NEAR(area(polygon(PathBuilder::new_fill(), {{0, 0}, {10, 10}, {10, 0}, {0, 10}}, true)),
              50, 1e-4);
}

TEST(PathBuilder, AnInnerPieceCutsAHole) {
  PathBuilder frame = PathBuilder::new_fill();
  for (float inset : {0.0f, 2.0f}) {
    frame.move_to({inset, inset});
    frame.line_to({10 - inset, inset});
    frame.line_to({10 - inset, 10 - inset});
    frame.line_to({inset, 10 - inset});
    frame.close();
  }
  // Both squares run the same way round. Between y = 2 and 8 the edges pair up as 0 to 2 and 8 to
  // 10, which leaves the 6 by 6 middle empty.
  EXPECT_NEAR(area(frame.build().value()), 100 - 36, 1e-4);
}

TEST(PathBuilder, AStrokeHasButtEndsAndNoDarkerJoints) {
  EXPECT_NEAR(area(polygon(PathBuilder::new_stroke(2), {{0, 0}, {10, 0}}, false)), 20, 1e-4);
  // A right angle: the outer corner is square, the inner one is covered once.
  Path corner = polygon(PathBuilder::new_stroke(2), {{0, 0}, {10, 0}, {10, 10}}, false);
  EXPECT_NEAR(area(corner), 40, 1e-4);
  EXPECT_EQ(corner.bounds, (Bounds{{0, -1}, {11, 11}}));
  // A closed square frame, in both directions.
  EXPECT_NEAR(area(polygon(PathBuilder::new_stroke(2), {{0, 0}, {10, 0}, {10, 10}, {0, 10}}, true)),
              80, 1e-3);
  // Outer square minus inner one: 12 * 12 - 8 * 8 = 80. Going round the other way swaps which side
  // of each strip is the inner one.
  EXPECT_NEAR(area(polygon(PathBuilder::new_stroke(2), {{0, 0}, {0, 10}, {10, 10}, {10, 0}}, true)),
              80, 1e-3);
}

TEST(PathBuilder, ASharpTurnIsCutOff) {
  Path spike = polygon(PathBuilder::new_stroke(2), {{0, 0}, {10, 0}, {0, 0.5f}}, false);
  // An uncut mitre would reach about 40 past the corner, far over the limit of 4 half widths.
  EXPECT_LE(spike.bounds.right(), 11.1f);
  // Straight back along the same line.
  Path back = polygon(PathBuilder::new_stroke(2), {{0, 0}, {10, 0}, {0, 0}}, false);
  // The two sides cancel out, so the mitre is NaN; the negated comparison in `join` counts that as
  // sharp.
  EXPECT_LE(back.bounds.right(), 11.1f);
}

TEST(PathBuilder, PiecesWithoutALineDrawNothing) {
  PathBuilder builder = PathBuilder::new_stroke(1);
  builder.move_to({5, 5});
  builder.line_to({5, 5});
  builder.move_to({7, 7});
  EXPECT_TRUE(builder.build().value().vertices.empty());

  // The piece begun at (7, 7) is still open and takes this point.
  builder.line_to({NAN, 0});
  EXPECT_FALSE(builder.build().has_value());
}

TEST(PathBuilder, AfterClosingALineGoesOnFromTheStart) {
  PathBuilder builder = PathBuilder::new_stroke(1);
  builder.move_to({0, 0});
  builder.line_to({10, 0});
  builder.close();
  builder.line_to({0, 10});
  // Two separate lines of 10 by 1: a closed piece of only two points is stroked as an open one.
  EXPECT_NEAR(area(builder.build().value()), 20, 1e-4);
}

}  // namespace
}  // namespace vantor
