// Paints the glyphs of one frame. A screen full of text shows a few dozen of them thousands
// of times: each is looked up once, and from then on stamped where it is needed. Thousands of
// Chinese ones don't fit into one texture of the atlas, and the renderer begins anew with each
// change of texture: so they are handed to it texture by texture.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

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

  /// Paints those that still wait, before their layer is closed.
  void finish();

 private:
  struct Stamp {
    vantor::GlyphId glyph;
    float font_size = 0;  // 0 where there is none
    vantor::FontId font;
    vantor::Point offset;
    vantor::AtlasTile tile;
  };

  void insert(const vantor::MonochromeSprite& sprite);
  vantor::MonochromeSprite sprite(vantor::Point corner, const vantor::AtlasTile& tile,
                                  const vantor::Hsla& color) const;

  vantor::Window& window_;
  const float scale_ = window_.scale_factor();
  const float opacity_ = window_.opacity();
  std::array<Stamp, 1024> stamps_;

  /// Glyphs in this texture needn't wait.
  std::optional<uint32_t> first_texture_;
  /// The others, by texture: more of them than here would take turns again.
  std::array<vantor::ArenaList<vantor::MonochromeSprite>, 8> waiting_;
};

}  // namespace corvel
