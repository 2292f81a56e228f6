/*
 * Puts glyphs into the window's scene, asking the window for a picture only if the table of stamps
 * doesn't have it. Monochrome sprites all pass through insert, which hands on those of the first
 * texture it meets and holds back the rest until finish; without that call they would not appear.
 * Emoji go straight to the window.
 */
#include "corvel/screen/glyph_stamps.h"

#include <cmath>

#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::Point;

inline void GlyphStamps::insert(const vantor::MonochromeSprite& sprite) {
  const uint32_t texture = sprite.tile.texture_id.index;
  if (!first_texture_) first_texture_ = texture;
  if (texture == *first_texture_) return window_.scene().insert_monochrome_sprite(sprite);
  waiting_[texture % waiting_.size()].push_back(vantor::element_arena(), sprite);
}

void GlyphStamps::finish() {
  for (auto& sprites : waiting_) {
    for (const vantor::MonochromeSprite& sprite : sprites)
      window_.scene().insert_monochrome_sprite(sprite);
    // Emptied, so that another call doesn't paint the same sprites twice.
    sprites = {};
  }
}

inline vantor::MonochromeSprite GlyphStamps::sprite(Point corner, const vantor::AtlasTile& tile,
                                                    const vantor::Hsla& color) const {
  // The mask and opacity are applied now, so a sprite that waits keeps those it was painted with.
  const auto [width, height] = tile.bounds.size;
  return {.bounds = {corner, {static_cast<float>(width), static_cast<float>(height)}},
          .content_mask = window_.content_mask() * scale_,
          .color = color.scale_alpha(opacity_),
          .tile = tile,
          .transformation = {}};
}

void GlyphStamps::paint_sprite(Point corner, const vantor::AtlasTile& tile,
                               const vantor::Hsla& color) {
  insert(sprite(corner, tile, color));
}

void GlyphStamps::paint(Point place, vantor::GlyphId glyph, const Look& look) {
  const Point whole{std::floor(place.x), std::floor(place.y)};
  // A glyph that begins elsewhere in its pixel has another picture.
  const bool is_plain = !look.is_emoji && whole.x == place.x;
  // Different glyphs can share a slot: glyph 40 of font 2 and glyph 71 of font 1 both give 102.
  // The later one replaces the other, so glyph, font and size are all compared.
  Stamp& stamp = stamps_[(glyph.value + 31 * look.font.value) % stamps_.size()];
  if (is_plain && stamp.glyph == glyph && stamp.font == look.font &&
      stamp.font_size == look.font_size)
    return insert(sprite(whole + stamp.offset, stamp.tile, look.color));

  // A little more than the whole pixel, which must survive being divided and multiplied.
  constexpr Point nudge{1.0f / 32, 1.0f / 32};
  const Point at = (place + nudge) * (1 / scale_);
  if (look.is_emoji)
    return vantor::log_error_with_module(window_.paint_emoji(at, look.font, glyph, look.font_size));
  auto found = window_.glyph_sprite(at, look.font, glyph, look.font_size, look.color);
  vantor::log_error_with_module(found);
  if (!found || !*found) return;
  insert(**found);
  // The offset is kept relative to the whole pixel, to be added to any other place; the colour
  // isn't kept, as each use brings its own.
  if (is_plain)
    stamp = {glyph, look.font_size, look.font, (*found)->bounds.origin - whole, (*found)->tile};
}

}  // namespace corvel
