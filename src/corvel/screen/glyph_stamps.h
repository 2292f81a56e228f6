// Paints the glyphs of one frame. A screen full of text shows a few dozen of them thousands
// of times: each is looked up once, and from then on stamped where it is needed.
#pragma once
#include <array>
#include <cstddef>

#include "vantor/window/window.h"

namespace corvel {

class GlyphStamps {
 public:
  explicit GlyphStamps(vantor::Window& window) : window_(window) {}

  struct Look {
    vantor::FontId font;
    float font_size = 0;
    bool is_emoji = false;
    vantor::Hsla color;
  };
  /// Device pixels, on the base line.
  void paint(vantor::Point place, vantor::GlyphId glyph, const Look& look);

  /// A picture whose upper left corner is at a whole device pixel.
  void paint_sprite(vantor::Point corner, const vantor::AtlasTile& tile, const vantor::Hsla& color);

 private:
  struct Stamp {
    vantor::GlyphId glyph;
    float font_size = 0;  // 0 where there is none
    vantor::FontId font;
    vantor::Point offset;
    vantor::AtlasTile tile;
  };

  void remember(Stamp& stamp, vantor::GlyphId glyph, const Look& look);

  vantor::Window& window_;
  const float scale_ = window_.scale_factor();
  const float opacity_ = window_.opacity();
  std::array<Stamp, 1024> stamps_;
};

}  // namespace corvel
