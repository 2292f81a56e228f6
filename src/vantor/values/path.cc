#include "vantor/values/path.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vantor {
namespace {

constexpr float miter_limit = 4;

/// Appends a triangle that is filled as a whole.
void push_filled(Path& path, Point a, Point b, Point c) {
  // The bounds start at the first corner, not at the origin.
  if (path.vertices.empty()) path.bounds = {a, {}};
  path.push_triangle({a, b, c}, {{0, 1}, {0, 1}, {0, 1}});
}

// ---- Filled outlines ----
//
// Horizontal lines through every corner and every crossing cut the outline into
// strips. Within a strip no two edges cross, so that the area between the first
// and the second, the third and the fourth and so on is filled.

struct Edge {
  Point top;
  Point bottom;

  double x_at(double y) const {
    double part = (y - top.y) / (static_cast<double>(bottom.y) - top.y);
    return top.x + part * (static_cast<double>(bottom.x) - top.x);
  }
};

std::vector<Edge> edges_of(const std::vector<Point>& outline) {
  std::vector<Edge> edges;
  for (size_t i = 0; i < outline.size(); ++i) {
    Point a = outline[i];
    Point b = outline[(i + 1) % outline.size()];
    if (a.y < b.y) edges.push_back({a, b});
    if (b.y < a.y) edges.push_back({b, a});
  }
  return edges;
}

/// Adds the height where the two edges cross between their ends, if they do.
void add_crossing(std::vector<double>& heights, const Edge& a, const Edge& b) {
  double top = std::max(a.top.y, b.top.y);
  double bottom = std::min(a.bottom.y, b.bottom.y);
  if (top >= bottom) return;
  double above = a.x_at(top) - b.x_at(top);
  double below = a.x_at(bottom) - b.x_at(bottom);
  if (above * below < 0) heights.push_back(top + (bottom - top) * above / (above - below));
}

void fill_outline(Path& path, const std::vector<Edge>& edges) {
  std::vector<double> heights;
  for (size_t i = 0; i < edges.size(); ++i) {
    heights.push_back(edges[i].top.y);
    heights.push_back(edges[i].bottom.y);
    for (size_t j = 0; j < i; ++j) add_crossing(heights, edges[i], edges[j]);
  }
  std::ranges::sort(heights);
  heights.erase(std::unique(heights.begin(), heights.end()), heights.end());

  struct Cut {
    double top;
    double bottom;
  };
  std::vector<Cut> cuts;
  for (size_t i = 1; i < heights.size(); ++i) {
    double top = heights[i - 1];
    double bottom = heights[i];
    cuts.clear();
    for (const Edge& edge : edges) {
      if (edge.top.y <= top && edge.bottom.y >= bottom)
        cuts.push_back({edge.x_at(top), edge.x_at(bottom)});
    }
    std::ranges::sort(cuts, {}, [](const Cut& cut) { return cut.top + cut.bottom; });
    for (size_t k = 1; k < cuts.size(); k += 2) {
      auto point = [](double x, double y) {
        return Point{static_cast<float>(x), static_cast<float>(y)};
      };
      Point a = point(cuts[k - 1].top, top);
      Point b = point(cuts[k].top, top);
      Point c = point(cuts[k].bottom, bottom);
      Point d = point(cuts[k - 1].bottom, bottom);
      if (a != b) push_filled(path, a, b, c);
      if (c != d) push_filled(path, a, c, d);
    }
  }
}

// ---- Stroked outlines ----
//
// A strip along each line. Where two lines meet, the strips share their corners,
// so that a half-transparent line isn't darker at its joints.

struct Strip {
  // At the start and the end of the line, on its left and on its right.
  std::array<Point, 2> left;
  std::array<Point, 2> right;
};

float dot(Point a, Point b) {
  return a.x * b.x + a.y * b.y;
}
float length(Point a) {
  return std::hypot(a.x, a.y);
}

/// Joins the end of `before` to the start of `after` at `corner`.
void join(Path& path, Strip& before, Strip& after, Point corner, Point before_line,
          Point after_line) {
  Point before_side = before.left[1] - corner;  // as long as half the line is wide
  Point after_side = after.left[0] - corner;
  float half_width = length(before_side);
  Point middle = before_side + after_side;
  float spread = dot(middle, middle);
  // The corner of the outer edges, relative to `corner`; far away for a sharp turn.
  Point miter = middle * (2 * half_width * half_width / spread);
  float reach = length(miter);
  bool sharp = !(reach <= miter_limit * half_width);

  bool turns_left = dot(before_side, after_line) > 0;  // the left edges are the inner ones
  auto& inner_before = turns_left ? before.left : before.right;
  auto& inner_after = turns_left ? after.left : after.right;
  auto& outer_before = turns_left ? before.right : before.left;
  auto& outer_after = turns_left ? after.right : after.left;
  Point inner = turns_left ? corner + miter : corner - miter;
  Point outer = turns_left ? corner - miter : corner + miter;

  // Lines that are too short for it overlap at the inner edge.
  float shortest = std::min(length(before_line), length(after_line));
  bool inner_fits = !sharp && reach <= shortest;
  if (inner_fits) inner_before[1] = inner_after[0] = inner;
  if (!sharp) {
    outer_before[1] = outer_after[0] = outer;
  } else {
    push_filled(path, outer_before[1], outer_after[0], corner);
  }
}

void stroke_outline(Path& path, std::vector<Point> points, bool closed, float line_width) {
  points.erase(std::unique(points.begin(), points.end()), points.end());
  if (closed && points.size() > 1 && points.front() == points.back()) points.pop_back();
  if (points.size() < 2) return;
  closed = closed && points.size() > 2;

  size_t count = closed ? points.size() : points.size() - 1;
  auto line = [&](size_t i) { return points[(i + 1) % points.size()] - points[i]; };
  std::vector<Strip> strips;
  for (size_t i = 0; i < count; ++i) {
    Point along = line(i);
    Point side = Point{-along.y, along.x} * (line_width / 2 / length(along));
    Point from = points[i];
    Point to = from + along;
    strips.push_back({{from + side, to + side}, {from - side, to - side}});
  }
  for (size_t i = closed ? 0 : 1; i < count; ++i) {
    size_t before = (i + count - 1) % count;
    join(path, strips[before], strips[i], points[i], line(before), line(i));
  }
  for (const Strip& strip : strips) {
    push_filled(path, strip.left[0], strip.left[1], strip.right[1]);
    push_filled(path, strip.left[0], strip.right[1], strip.right[0]);
  }
}

}  // namespace

void Path::push_triangle(const Point (&corners)[3], const Point (&curve)[3]) {
  Point near = bounds.origin;
  Point far = bounds.far_corner();
  for (int i = 0; i < 3; ++i) {
    near = {total_min(near.x, corners[i].x), total_min(near.y, corners[i].y)};
    far = {total_max(far.x, corners[i].x), total_max(far.y, corners[i].y)};
    vertices.push_back({corners[i], curve[i], {}});
  }
  bounds = Bounds::from_corners(near, far);
}

Path Path::scale_to_device(float scale) const {
  Path scaled = *this;
  for (PathVertex& vertex : scaled.vertices) {
    vertex.xy_position = vertex.xy_position * scale;
    vertex.content_mask = vertex.content_mask * scale;
  }
  scaled.bounds = bounds * scale;
  scaled.content_mask = content_mask * scale;
  return scaled;
}

void PathBuilder::move_to(Point point) {
  pieces_.push_back({{point}, false});
  open_ = true;
}

void PathBuilder::line_to(Point point) {
  if (!open_) move_to(pieces_.empty() ? Point{} : pieces_.back().points.front());
  pieces_.back().points.push_back(point);
}

void PathBuilder::close() {
  if (open_) pieces_.back().closed = true;
  open_ = false;
}

base::Result<Path> PathBuilder::build() const {
  for (const Piece& piece : pieces_) {
    for (Point point : piece.points) {
      if (!std::isfinite(point.x) || !std::isfinite(point.y))
        return base::fail(base::ErrorKind::InvalidData, "a path has no finite outline");
    }
  }
  Path path;
  if (line_width_ > 0) {
    for (const Piece& piece : pieces_)
      stroke_outline(path, piece.points, piece.closed, line_width_);
    return path;
  }
  std::vector<Edge> edges;
  for (const Piece& piece : pieces_) {
    std::vector<Edge> more = edges_of(piece.points);
    edges.insert(edges.end(), more.begin(), more.end());
  }
  fill_outline(path, edges);
  return path;
}

}  // namespace vantor
