/*
 * Paints each glyph with a pen that is made anew at every paint from the colour, the canvas's
 * origin and the window, so the coordinates count from the glyph's own corner and run from 0 to
 * 12.
 */
#include "corvel/palette/view/glyphs.h"

#include "corvel/controls/pen.h"
#include "vantor/elements/canvas.h"

namespace corvel {

static void paint(Glyph glyph, const Pen& pen) {
  switch (glyph) {
    case Glyph::Plus: {
      const float thickness = pen.thickness(1.35f);
      const float length = pen.snapped(7.2f);
      // 6 is the middle of the 12 pixels. Half the thickness comes off it, so that a bar 1.4 thick
      // lies from 5.3 to 6.7.
      const float middle = 6 - thickness / 2;
      pen.bar({2.4f, middle}, {length, thickness});
      return pen.bar({middle, 2.4f}, {thickness, length});
    }
    case Glyph::Layers:
      return pen.stroke(1.2f, {{{6, 1.6f}, {10.6f, 4.1f}, {6, 6.6f}, {1.4f, 4.1f}, {6, 1.6f}},
                               {{1.8f, 6.6f}, {6, 8.9f}, {10.2f, 6.6f}},
                               {{2.3f, 8.9f}, {6, 10.8f}, {9.7f, 8.9f}}});
    case Glyph::Folder:
      pen.box({1.2f, 3.8f}, {10.8f, 10.4f});
      return pen.stroke(1.2f, {{{1.8f, 4.1f}, {1.8f, 2.2f}, {5.6f, 2.2f}, {6.6f, 4.1f}}});
  }
}

vantor::AnyElement glyph(Glyph glyph, const vantor::Hsla& color) {
  return vantor::canvas(
             [glyph, color](const vantor::Bounds& bounds, vantor::Window& window, vantor::App&) {
               paint(glyph, {color, bounds.origin, window});
             })
      .size(12)
      .flex_none();
}

}  // namespace corvel
