#include "corvel/status_bar/view/status_icons.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "corvel/controls/pen.h"

namespace corvel {

namespace {

using vantor::Point;
using Points = Pen::Points;

constexpr float pi = std::numbers::pi_v<float>;
constexpr Point center{6, 6};

/// Points on a circle, both ends included.
Points arc(Point middle, float radius, float from, float to, int pieces) {
  Points points;
  for (int i = 0; i <= pieces; ++i) {
    float angle = from + (to - from) * static_cast<float>(i) / static_cast<float>(pieces);
    points.push_back({middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle)});
  }
  return points;
}

void ring(const Pen& pen, Point middle, float radius, int pieces, float width) {
  pen.stroke(width, {arc(middle, radius, 0, 2 * pi, pieces)});
}

/// Two circles that meet in the horns.
void paint_moon(const Pen& pen) {
  Points outline = arc({6.3f, 6}, 4.1f, 0.1f * pi, 1.59f * pi, 14);
  Points inside = arc({8, 5.1f}, 3.1f, 1.44f * pi, 0.25f * pi, 10);
  outline.insert(outline.end(), inside.begin(), inside.end());
  pen.stroke(1.25f, {outline});
}

void paint_sun(const Pen& pen) {
  ring(pen, center, 2.2f, 14, 1.2f);
  std::vector<Points> rays;
  Points near = arc(center, 3.4f, 0, 2 * pi, 8);
  Points far = arc(center, 4.8f, 0, 2 * pi, 8);
  for (size_t i = 0; i < 8; ++i) rays.push_back({near[i], far[i]});
  pen.stroke(1.15f, rays);
}

void paint_bell(const Pen& pen) {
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

void paint_servers(const Pen& pen) {
  for (float top : {1.5f, 6.7f}) {
    pen.box({1.2f, top}, {10.8f, top + 3.8f});
    pen.bar({3, top + 1.2f}, {1.4f, 1.4f}, 1);
    pen.bar({6.2f, top + 1.4f}, {2.8f, pen.hairline});
  }
}

}  // namespace

void paint_status_icon(StatusIcon icon, const vantor::Hsla& color, Point origin,
                       vantor::Window& window) {
  const Pen pen{color, origin, window};
  switch (icon) {
    case StatusIcon::Chevron: return pen.stroke(1.3f, {{{1.8f, 2.9f}, {5.1f, 6}, {1.8f, 9.1f}}});
    case StatusIcon::Zoom:
      ring(pen, {5.1f, 5.1f}, 3.2f, 16, 1.25f);
      return pen.stroke(1.35f, {{{7.5f, 7.5f}, {10.4f, 10.4f}}});
    case StatusIcon::Grid:
      pen.box({1.4f, 1.8f}, {10.6f, 10.2f});
      pen.bar({5.7f, 2.2f}, {pen.hairline, pen.snapped(7.6f)});
      return pen.bar({1.8f, 5.7f}, {pen.snapped(8.4f), pen.hairline});
    case StatusIcon::ThemeSystem:
      ring(pen, center, 4, 18, 1.2f);
      return pen.fill(arc(center, 3.8f, -pi / 2, pi / 2, 10));
    case StatusIcon::ThemeBlack: return paint_moon(pen);
    case StatusIcon::ThemeWhite: return paint_sun(pen);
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
    case StatusIcon::OtherMachine: return paint_servers(pen);
    case StatusIcon::Scrollback:
      return pen.stroke(1.3f, {{{2.2f, 2.2f}, {8.8f, 2.2f}},
                               {{5.5f, 10.2f}, {5.5f, 4.4f}},
                               {{2.7f, 6.9f}, {5.5f, 4.1f}, {8.3f, 6.9f}}});
    case StatusIcon::Bell: return paint_bell(pen);
    case StatusIcon::FreshBell:
      paint_bell(pen);
      return window.insert_quad({.bounds = {{origin.x + 8.8f, origin.y + 1.1f}, {2.4f, 2.4f}},
                                 .corner_radii = vantor::Corners::all(1.2f),
                                 .background = color});
    case StatusIcon::Pause:
      for (float left : {2.6f, 7.2f}) pen.bar({left, 2}, {pen.snapped(2.2f), pen.snapped(8)});
  }
}

}  // namespace corvel
