/*
 * Paints each sign directly into the window, as quads one device pixel thin or, for the cross, as
 * a stroked path. Corners are given in the sign's own square and go through one shared rounding to
 * device pixels.
 */
#include "vantor/elements/caption_glyph.h"

#include <cmath>

#include "vantor/platform/log_error.h"

namespace vantor {

void paint_caption_glyph(CaptionGlyph glyph, const Hsla& color, Point origin, Window& window) {
  const float scale = window.scale_factor();
  const float pixel = 1 / scale;
  // At a scale of 1.25, 3 is 3.75 device pixels, which rounds to 4 and gives 3.2.
  auto snap = [&](float value) { return std::round(value * scale) / scale; };
  auto at = [&](float x, float y) { return Point{snap(origin.x + x), snap(origin.y + y)}; };
  auto bar = [&](float y) { window.insert_quad(fill({at(2, y), {snap(12), pixel}}, color)); };
  auto square = [&](Point near, Point far) {
    window.insert_quad({.bounds = Bounds::from_corners(near, far),
                        .border_widths = Edges::all(pixel),
                        .border_color = color});
  };

  switch (glyph) {
    case CaptionGlyph::Menu:
      bar(6);
      bar(10);
      break;
    case CaptionGlyph::Minimize: bar(8); break;
    case CaptionGlyph::Maximize: square(at(3, 3), at(13, 13)); break;
    case CaptionGlyph::Restore:
      square(at(5, 2), at(14, 11));
      square(at(2, 5), at(11, 14));
      break;
    case CaptionGlyph::Close: {
      PathBuilder cross = PathBuilder::new_stroke(1.25f);
      cross.move_to(at(3, 3));
      cross.line_to(at(13, 13));
      cross.move_to(at(13, 3));
      cross.line_to(at(3, 13));
      base::Result<Path> path = cross.build();
      // A path that can't be built is logged and the sign is left out; the error must not reach
      // the dereference below.
      log_error_with_module(path);
      if (path) window.paint_path(std::move(*path), color);
      break;
    }
  }
}

}  // namespace vantor
