#include "corvel/screen/glyph_stamps.h"

#include <cmath>

#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::Point;

void GlyphStamps::paint(Point place, vantor::GlyphId glyph, const Look& look) {
  const Point whole{std::floor(place.x), std::floor(place.y)};
  // A glyph that begins elsewhere in its pixel has another picture.
  const bool is_plain = !look.is_emoji && whole.x == place.x;
  Stamp& stamp = stamps_[(glyph.value + 31 * look.font.value) % stamps_.size()];
  if (is_plain && stamp.glyph == glyph && stamp.font == look.font &&
      stamp.font_size == look.font_size)
    return paint_sprite(whole + stamp.offset, stamp.tile, look.color);

  // A little more than the whole pixel, which must survive being divided and multiplied.
  constexpr Point nudge{1.0f / 32, 1.0f / 32};
  const Point at = (place + nudge) * (1 / scale_);
  auto painted = look.is_emoji
                     ? window_.paint_emoji(at, look.font, glyph, look.font_size)
                     : window_.paint_glyph(at, look.font, glyph, look.font_size, look.color);
  if (!painted) return vantor::log_error_with_module(painted);
  if (is_plain) remember(stamp, glyph, look);
}

void GlyphStamps::remember(Stamp& stamp, vantor::GlyphId glyph, const Look& look) {
  const vantor::RenderGlyphParams params{
      .font_id = look.font, .glyph_id = glyph, .font_size = look.font_size, .scale_factor = scale_};
  // The window has just used it, so that it is there for the rest of the frame.
  auto tile = window_.platform_window->sprite_atlas()->get_or_insert_with(
      params, [] { return std::optional<vantor::AtlasPicture>(); });
  auto bounds = window_.text_system.raster_bounds(params);
  if (!tile || !*tile || !bounds) return;
  const auto [x, y] = bounds->origin;
  stamp = {
      glyph, look.font_size, look.font, {static_cast<float>(x), static_cast<float>(y)}, **tile};
}

void GlyphStamps::paint_sprite(Point corner, const vantor::AtlasTile& tile,
                               const vantor::Hsla& color) {
  const auto [width, height] = tile.bounds.size;
  window_.scene().insert_monochrome_sprite(
      {.bounds = {corner, {static_cast<float>(width), static_cast<float>(height)}},
       .content_mask = window_.content_mask() * scale_,
       .color = color.scale_alpha(opacity_),
       .tile = tile,
       .transformation = {}});
}

}  // namespace corvel
