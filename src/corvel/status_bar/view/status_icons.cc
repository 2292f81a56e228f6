/*
 * Draws the icons of the status bar as masks of coverage, which the window then paints in any
 * color. draw() puts an icon together from strokes, rings, boxes and fills in a square of 12
 * units, with y growing downwards. Pen turns each shape into a function that tells how deep a
 * point lies within it, and cover() evaluates that at the center of each device pixel. Shapes add
 * to the same pixels until take() hands them over.
 */
#include "corvel/status_bar/view/status_icons.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <utility>
#include <vector>

#include "vantor/platform/log_error.h"

namespace corvel {

namespace {

using vantor::Point;
using Points = std::vector<Point>;

constexpr float pi = std::numbers::pi_v<float>;
// The same 12 as the height of the box that the bar reserves for an icon.
constexpr float side = 12;
constexpr Point center{6, 6};

/// Points on a circle, both ends included.
Points arc(Point middle, float radius, float from, float to, int pieces) {
  // Gives one point more than there are pieces, which have to be at least 1. As y grows downwards,
  // an angle of pi / 2 points down. `from` may be the larger one; the points then run the other
  // way round.
  Points points;
  for (int i = 0; i <= pieces; ++i) {
    float angle = from + (to - from) * static_cast<float>(i) / static_cast<float>(pieces);
    points.push_back({middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle)});
  }
  return points;
}

float length(Point way) {
  return std::hypot(way.x, way.y);
}
float distance_to_line(Point point, Point from, Point to) {
  const Point way = to - from, here = point - from;
  const float square = way.x * way.x + way.y * way.y;
  // Where along the line the nearest point lies, from 0 to 1. Holding it within these ends gives
  // strokes round caps, and two equal points count as a single one instead of dividing by zero.
  const float share = square > 0 ? (here.x * way.x + here.y * way.y) / square : 0;
  return length(here - way * std::clamp(share, 0.0f, 1.0f));
}

/// Draws an icon as a mask for the atlas: paths would cost a pass of the graphics device in every
/// frame. Straight lines lie on device pixels.
class Pen {
 public:
  explicit Pen(float scale)
      : hairline(std::max(std::round(1.15f * scale), 1.0f) / scale),
        scale_(scale),
        pixels_side_(static_cast<int>(std::ceil(side * scale))),
        pixels_(static_cast<size_t>(pixels_side_) * static_cast<size_t>(pixels_side_)) {}

  // The width of a thin line: about 1.15 units, but a whole number of device pixels and at least
  // one. At a scale of 1.5 that is 1.725, rounded to 2 pixels or 1.33 units.
  const float hairline;
  // At a scale of 2, 8.4 units are 16.8 pixels, which become 17 or 8.5 units.
  float snapped(float length) const { return std::round(length * scale_) / scale_; }

  // The nearest piece of all lines decides, so joints and crossings are no darker than the rest. A
  // line needs two points to be seen.
  void stroke(float width, const std::vector<Points>& lines) {
    cover([&](Point point) {
      float distance = std::numeric_limits<float>::max();
      for (const Points& line : lines) {
        for (size_t i = 1; i < line.size(); ++i)
          distance = std::min(distance, distance_to_line(point, line[i - 1], line[i]));
      }
      return width / 2 - distance;
    });
  }
  void fill(const Points& outline) {
    cover([&](Point point) {
      float distance = std::numeric_limits<float>::max();
      bool is_inside = false;
      for (size_t i = 0; i < outline.size(); ++i) {
        // The remainder joins the last point to the first, so an outline needn't repeat it.
        const Point from = outline[i], to = outline[(i + 1) % outline.size()];
        distance = std::min(distance, distance_to_line(point, from, to));
        // Counts the edges to the right of the point; an odd number means inside. Comparing both
        // ends in the same way counts a shared corner once and leaves out level edges, which would
        // divide by zero.
        if ((from.y > point.y) != (to.y > point.y) &&
            point.x < from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x))
          is_inside = !is_inside;
      }
      return is_inside ? distance : -distance;
    });
  }
  void ring(Point middle, float radius, float width) {
    cover([=](Point point) { return width / 2 - std::abs(length(point - middle) - radius); });
  }
  void dot(Point middle, float radius) {
    cover([=](Point point) { return radius - length(point - middle); });
  }
  void box(Point near, Point far) {
    cover([=, this](Point point) {
      // Only the outline is drawn: the depth has to be above 0 and below the hairline, so the
      // middle stays empty.
      const float depth = depth_in(snapped(near), snapped(far), 1.5f, point);
      return std::min(depth, hairline - depth);
    });
  }
  void bar(Point at, vantor::Size size, float radius = 0) {
    // Snaps the place but not the size. A caller who wants the far edge sharp too gives a size
    // that is snapped already.
    const Point near = snapped(at);
    cover([=](Point point) {
      return depth_in(near, near + Point{size.width, size.height}, radius, point);
    });
  }

  // Moves the pixels out, so the pen can't draw any more after this.
  vantor::AtlasPicture take() { return {{pixels_side_, pixels_side_}, std::move(pixels_)}; }

 private:
  Point snapped(Point point) const { return {snapped(point.x), snapped(point.y)}; }
  /// How far the point lies within a box with round corners; less than 0 outside.
  static float depth_in(Point near, Point far, float radius, Point point) {
    const Point middle = (near + far) * 0.5f;
    // Measured from the centers of the round corners. In a box of 4 by 4 with a radius of 1 the
    // middle has -1 for both, and so a depth of 1 - 0 + 1 = 2, its distance to the edges.
    const float x = std::abs(point.x - middle.x) - (far.x - near.x) / 2 + radius;
    const float y = std::abs(point.y - middle.y) - (far.y - near.y) / 2 + radius;
    const float corner = std::hypot(std::max(x, 0.0f), std::max(y, 0.0f));
    return radius - corner - std::min(std::max(x, y), 0.0f);
  }

  /// `depth` says how far a point lies within the shape.
  template <class F>
  void cover(F depth) {
    for (int row = 0; row < pixels_side_; ++row) {
      for (int column = 0; column < pixels_side_; ++column) {
        const Point point{(static_cast<float>(column) + 0.5f) / scale_,
                          (static_cast<float>(row) + 0.5f) / scale_};
        // The depth in device pixels, plus a half: a pixel whose center lies on the edge is half
        // covered, and one that is half a pixel further in is full. This smooths the edges.
        const float share = std::clamp(depth(point) * scale_ + 0.5f, 0.0f, 1.0f);
        uint8_t& pixel = pixels_[static_cast<size_t>(row * pixels_side_ + column)];
        // Takes the larger value instead of the sum, so shapes that overlap join evenly and may be
        // drawn in any order.
        pixel = std::max(pixel, static_cast<uint8_t>(std::lround(share * 255)));
      }
    }
  }

  const float scale_;
  // Has to be declared before pixels_, whose size is computed from it in the constructor.
  const int pixels_side_;
  std::vector<uint8_t> pixels_;
};

/// Two circles that meet in the horns.
void draw_moon(Pen& pen) {
  Points outline = arc({6.3f, 6}, 4.1f, 0.1f * pi, 1.59f * pi, 14);
  // Runs backwards, from the upper horn, at about (7.4, 2.1), where the outer arc ends, to the
  // lower one, at about (10.2, 7.3), where it began. So the stroke closes by itself.
  Points inside = arc({8, 5.1f}, 3.1f, 1.44f * pi, 0.25f * pi, 10);
  outline.insert(outline.end(), inside.begin(), inside.end());
  pen.stroke(1.25f, {outline});
}

void draw_sun(Pen& pen) {
  pen.ring(center, 2.2f, 1.2f);
  std::vector<Points> rays;
  // Eight pieces give nine points, the last of which falls on the first; the loop takes only
  // eight.
  Points near = arc(center, 3.4f, 0, 2 * pi, 8);
  Points far = arc(center, 4.8f, 0, 2 * pi, 8);
  for (size_t i = 0; i < 8; ++i) rays.push_back({near[i], far[i]});
  pen.stroke(1.15f, rays);
}

void draw_bell(Pen& pen) {
  pen.stroke(1.25f, {{{2, 8.8f},
                      {2.8f, 7.4f},
                      {3, 4.6f},
                      {4.2f, 2.5f},
                      {6, 2},
                      {7.8f, 2.5f},
                      {9, 4.6f},
                      {9.2f, 7.4f},
                      {10, 8.8f},
                      {1.8f, 8.8f}},
                     {{4.7f, 10.2f}, {7.3f, 10.2f}}});
}

void draw_servers(Pen& pen) {
  // The same box twice, 5.2 units apart, with a lamp and a thin line in each.
  for (float top : {1.5f, 6.7f}) {
    pen.box({1.2f, top}, {10.8f, top + 3.8f});
    pen.bar({3, top + 1.2f}, {1.4f, 1.4f}, 1);
    pen.bar({6.2f, top + 1.4f}, {2.8f, pen.hairline});
  }
}

void draw(StatusIcon icon, Pen& pen) {
  switch (icon) {
    case StatusIcon::Chevron: return pen.stroke(1.3f, {{{1.8f, 2.9f}, {5.1f, 6}, {1.8f, 9.1f}}});
    case StatusIcon::Zoom:
      pen.ring({5.1f, 5.1f}, 3.2f, 1.25f);
      return pen.stroke(1.35f, {{{7.5f, 7.5f}, {10.4f, 10.4f}}});
    case StatusIcon::Grid:
      pen.box({1.4f, 1.8f}, {10.6f, 10.2f});
      // The bars' lengths are snapped here, since bar() snaps only where they begin.
      pen.bar({5.7f, 2.2f}, {pen.hairline, pen.snapped(7.6f)});
      return pen.bar({1.8f, 5.7f}, {pen.snapped(8.4f), pen.hairline});
    case StatusIcon::ThemeSystem:
      pen.ring(center, 4, 1.2f);
      // The arc goes from the top over the right to the bottom, and fill() closes it straight
      // through the center: the right half is filled.
      return pen.fill(arc(center, 3.8f, -pi / 2, pi / 2, 10));
    case StatusIcon::ThemeBlack: return draw_moon(pen);
    case StatusIcon::ThemeWhite: return draw_sun(pen);
    case StatusIcon::Agent:
      return pen.fill({{6, 1},
                       {7.4f, 4.6f},
                       {11, 6},
                       {7.4f, 7.4f},
                       {6, 11},
                       {4.6f, 7.4f},
                       {1, 6},
                       {4.6f, 4.6f}});
    case StatusIcon::Folder:
      return pen.stroke(1.2f, {{{1.3f, 2.8f},
                                {4.6f, 2.8f},
                                {5.8f, 4.2f},
                                {10.7f, 4.2f},
                                {10.7f, 9.8f},
                                {1.3f, 9.8f},
                                {1.3f, 2.4f}}});
    case StatusIcon::ThisMachine:
      pen.box({1, 1.5f}, {11, 8.2f});
      pen.bar({5.4f, 8.2f}, {pen.snapped(1.2f), pen.snapped(2.1f)});
      return pen.bar({3.2f, 10.1f}, {pen.snapped(5.6f), pen.hairline});
    case StatusIcon::OtherMachine: return draw_servers(pen);
    case StatusIcon::Scrollback:
      return pen.stroke(1.3f, {{{2.2f, 2.2f}, {8.8f, 2.2f}},
                               {{5.5f, 10.2f}, {5.5f, 4.4f}},
                               {{2.7f, 6.9f}, {5.5f, 4.1f}, {8.3f, 6.9f}}});
    case StatusIcon::Bell: return draw_bell(pen);
    // The same bell with a dot at its upper right, so both icons keep one shape.
    case StatusIcon::FreshBell: draw_bell(pen); return pen.dot({10, 2.3f}, 1.2f);
    case StatusIcon::Pause:
      for (float left : {2.6f, 7.2f}) pen.bar({left, 2}, {pen.snapped(2.2f), pen.snapped(8)});
  }
}

}  // namespace

void paint_status_icon(StatusIcon icon, const vantor::Hsla& color, Point origin,
                       vantor::Window& window) {
  constexpr uint32_t kind = 'i';  // no other masks are of it
  const float scale = window.scale_factor();
  // Captures by reference, so it must not be kept beyond this call.
  auto build = [&]() -> base::Result<std::optional<vantor::AtlasPicture>> {
    Pen pen(scale);
    draw(icon, pen);
    return pen.take();
  };
  // Names all that the pixels depend on: the icon and the scale. The color is left out, as the
  // mask holds only coverage and one mask serves for all colors.
  const vantor::MaskKey key{.id = static_cast<uint64_t>(icon), .kind = kind, .scale = scale};
  // A failure is logged and goes no further; the rest of the bar is still drawn.
  vantor::log_error_with_module(window.paint_mask(origin, key, color, build));
}

}  // namespace corvel
