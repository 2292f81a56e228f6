// The signs on the buttons of a window's own title bar. They are drawn, not written:
// their lines are one device pixel thin and sharp at any scale.
#pragma once
#include <cstdint>

#include "vantor/elements/canvas.h"

namespace vantor {

enum class CaptionGlyph : uint8_t { Menu, Minimize, Maximize, Restore, Close };

/// Paints the sign into the square of 16 pixels that begins at `origin`.
void paint_caption_glyph(CaptionGlyph glyph, const Hsla& color, Point origin, Window& window);

inline auto& caption_glyph(CaptionGlyph glyph, const Hsla& color) {
  return canvas([glyph, color](const Bounds& bounds, Window& window, App&) {
           paint_caption_glyph(glyph, color, bounds.origin, window);
         })
      .size(16);
}

}  // namespace vantor
