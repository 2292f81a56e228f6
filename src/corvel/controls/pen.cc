/*
 * Turns points that are relative to `origin` into shapes in the window's coordinates and paints
 * them in one colour. Strokes and fills become paths in `draw` and keep their exact places, while
 * boxes and bars are quads whose position is first snapped to device pixels.
 */
#include "corvel/controls/pen.h"

#include <utility>

#include "vantor/platform/log_error.h"

namespace corvel {

void Pen::draw(vantor::PathBuilder path, const std::vector<Points>& lines, bool is_closed) const {
  for (const Points& line : lines) {
    for (size_t i = 0; i < line.size(); ++i) {
      vantor::Point point{origin.x + line[i].x, origin.y + line[i].y};
      i == 0 ? path.move_to(point) : path.line_to(point);
    }
    if (is_closed) path.close();
  }
  base::Result<vantor::Path> built = path.build();
  // A path that can't be built is logged, and nothing is painted for it.
  vantor::log_error_with_module(built);
  if (built) window.paint_path(std::move(*built), color);
}

void Pen::stroke(float width, const std::vector<Points>& lines) const {
  draw(vantor::PathBuilder::new_stroke(width), lines, false);
}

void Pen::fill(const Points& outline) const {
  draw(vantor::PathBuilder::new_fill(), {outline}, true);
}

void Pen::box(vantor::Point near, vantor::Point far) const {
  window.insert_quad({.bounds = vantor::Bounds::from_corners(snapped(near), snapped(far)),
                      .corner_radii = vantor::Corners::all(1.5f),
                      .border_widths = vantor::Edges::all(hairline),
                      .border_color = color});
}

void Pen::bar(vantor::Point at, vantor::Size size, float radius) const {
  // Qualified, since the member `fill` hides the function here.
  vantor::PaintQuad quad = vantor::fill({snapped(at), size}, color);
  quad.corner_radii = vantor::Corners::all(radius);
  window.insert_quad(quad);
}

}  // namespace corvel
