// Small line drawings in one colour, such as the icons of buttons. Straight edges lie on whole
// device pixels:
//
//   Pen pen{color, bounds.origin, window};
//   pen.box({1, 1.5f}, {11, 8});
//   pen.stroke(1.2f, {{{2, 4}, {6, 8}, {10, 4}}});
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "vantor/values/path.h"
#include "vantor/window/window.h"

namespace corvel {

/// Draws in the box that begins at `origin`. Lengths are logical pixels. Lives for one frame.
struct Pen {
  using Points = std::vector<vantor::Point>;

  const vantor::Hsla& color;
  const vantor::Point origin;
  vantor::Window& window;
  const float scale = window.scale_factor();
  const float hairline = thickness(1.15f);

  float snapped(float length) const { return std::round(length * scale) / scale; }
  vantor::Point snapped(vantor::Point point) const {
    return {snapped(origin.x + point.x), snapped(origin.y + point.y)};
  }
  /// At least a device pixel.
  float thickness(float wanted) const { return std::max(std::round(wanted * scale), 1.0f) / scale; }

  /// Draws each line through its points.
  void stroke(float width, const std::vector<Points>& lines) const;
  void fill(const Points& outline) const;
  /// The outline of a rounded box.
  void box(vantor::Point near, vantor::Point far) const;
  void bar(vantor::Point at, vantor::Size size, float radius = 0) const;

 private:
  void draw(vantor::PathBuilder path, const std::vector<Points>& lines, bool is_closed) const;
};

}  // namespace corvel
