// Turning what elements paint into primitives of the scene, which work in device
// pixels.
#include <algorithm>
#include <array>
#include <cmath>

#include "base/fatal.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

// Each corner is limited on its own, so one that is too large leaves the others as they are.
constexpr Corners in_pixels(const PerCorner<AbsoluteLength>& radii, float rem_size, float most) {
  auto pixels = [&](AbsoluteLength radius) { return total_min(radius.in_pixels(rem_size), most); };
  return {pixels(radii.top_left), pixels(radii.top_right), pixels(radii.bottom_right),
          pixels(radii.bottom_left)};
}

/// Rounded corners meet at most in the middle of the shorter side.
Corners corner_radii_in(const Bounds& bounds, const Style& style, float rem_size) {
  // A box of 100 by 20 allows a radius of 10 at most, so one of 50 becomes 10.
  return in_pixels(style.corner_radii, rem_size,
                   total_min(bounds.size.width, bounds.size.height) / 2);
}

/// The value as a byte: 0 where it is below, 255 where it is above.
uint8_t saturated_byte(float value) {
  // The cast drops the fraction: 2.4 becomes 2.
  return static_cast<uint8_t>(std::clamp(value, 0.0f, 255.0f));
}

// Flooring the origin puts the picture on whole pixels, where each of its texels covers one pixel.
// A place of 10.75 with a raster origin of -2 begins at 8.
Bounds device_bounds(Point device_origin, DevicePoint raster_origin, DeviceSize size) {
  return {{std::floor(device_origin.x) + static_cast<float>(raster_origin.x),
           std::floor(device_origin.y) + static_cast<float>(raster_origin.y)},
          {static_cast<float>(size.width), static_cast<float>(size.height)}};
}

/// What of a box lies around its middle.
std::array<Bounds, 4> around(const Bounds& middle, const Bounds& box) {
  // The top and bottom strips take the full width, the right and left ones only the height of the
  // middle, so no two overlap. For a box from 0 to 100 and a middle from 10 to 90, the top is 100
  // by 10 and the right 10 by 80. `middle` has to lie within `box`.
  return {Bounds::from_corners(box.origin, {box.right(), middle.top()}),
          Bounds::from_corners({middle.right(), middle.top()}, {box.right(), middle.bottom()}),
          Bounds::from_corners({box.left(), middle.bottom()}, box.far_corner()),
          Bounds::from_corners({box.left(), middle.top()}, {middle.left(), middle.bottom()})};
}

/// What the box's own background hides, if that is worth a thought.
std::optional<Bounds> hidden_by(const Style& style, const Bounds& box, const Corners& radii,
                                const Window& window) {
  constexpr float worth = 5'000;  // device pixels
  constexpr float arc = 0.3f;     // so much of its radius a round corner lacks, each way
  const std::optional<Background>& fill = style.background;
  // Whatever lets the shadow shine through rules this out: no fill, a gradient, a translucent
  // colour or a window painting at less than full opacity.
  const bool is_opaque = fill && fill->kind == BackgroundKind::Solid && fill->solid.alpha >= 1 &&
                         window.opacity() == 1;
  if (!is_opaque) return std::nullopt;
  const float scale = window.scale_factor();
  // At 45 degrees a round corner lies about 0.293 of its radius in from both sides, so an inset of
  // 0.3 keeps the rectangle inside the curve. A radius of 20 at scale 2 gives 6 + 0.5 = 6.5.
  const float rim = arc * corner_radii_max(radii) + 1 / scale;  // the edge may end within a pixel
  const Bounds hidden =
      Bounds::from_corners(box.origin + Point{rim, rim}, box.far_corner() - Point{rim, rim})
          .intersect(window.content_mask());
  // The sizes are in logical pixels, so the scale counts twice. An area of 60 by 30 is 1,800
  // device pixels at scale 1, which is too little, and 7,200 at scale 2, which is enough.
  if (hidden.is_empty() || hidden.size.width * hidden.size.height * scale * scale < worth)
    return std::nullopt;
  return hidden;
}

/// Only where they are seen: no pixels cost more than blurred ones.
void paint_shadows(const Style& style, const Bounds& box, const Corners& radii, Window& window) {
  if (style.box_shadow.empty()) return;
  std::optional<Bounds> hidden = hidden_by(style, box, radii, window);
  // Nothing worth leaving out: the shadows are painted once, under the mask as it is.
  if (!hidden) return window.paint_shadows(box, radii, style.box_shadow);
  // `hidden_by` has cut the hidden part to the content mask, so it lies within the mask as
  // `around` requires. Each strip inserts all the shadows again, clipped to itself, and the clip
  // ends with each turn of the loop.
  for (const Bounds& strip : around(*hidden, window.content_mask())) {
    Scoped clip = window.clip_to(strip);
    window.paint_shadows(box, radii, style.box_shadow);
  }
}

}  // namespace

// ---- Boxes ----

void Style::paint_behind(const Bounds& bounds, Window& window) const {
  // The radii are limited once and shared by the shadows and the fill, so both follow the same
  // outline. The shadows come first because the fill has to lie over them, and they are painted
  // even where there is no fill.
  Corners radii = corner_radii_in(bounds, *this, window.rem_size());
  paint_shadows(*this, bounds, radii, window);
  if (!background || background->is_transparent()) return;
  // The quad gets no border widths, but its border colour still takes the hue of the fill, or of a
  // gradient's first stop. With an alpha of 0, blending towards it would change the opacity and
  // not the hue.
  Hsla edge = background->kind == BackgroundKind::LinearGradient ? background->colors[0].color
                                                                 : background->solid;
  edge.alpha = 0;
  window.insert_quad({.bounds = bounds,
                      .corner_radii = radii,
                      .background = *background,
                      .border_color = edge,
                      .border_style = border_style});
}

void Style::paint_border(const Bounds& bounds, Window& window) const {
  // Has to come first: the border colour is dereferenced below.
  if (!has_visible_border()) return;
  float rem_size = window.rem_size();
  Corners radii = corner_radii_in(bounds, *this, rem_size);
  Edges widths = vantor::in_pixels(border_widths, rem_size);
  // The inside is the border's own colour made transparent, so there is no other hue for the inner
  // edge to blend with.
  Hsla inside = *border_color;
  inside.alpha = 0;
  PaintQuad quad{.bounds = bounds,
                 .corner_radii = radii,
                 .background = inside,
                 .border_widths = widths,
                 .border_color = *border_color,
                 .border_style = border_style};
  // Only where the border is: the middle of a large box costs the most to draw.
  float width =
      total_max(total_max(widths.top, widths.right), total_max(widths.bottom, widths.left));
  // The top and bottom strips have to hold the whole round corners, while the sides need only the
  // border's width. With a width of 1 and a radius of 8 they are 8 high and 1 wide, before
  // rounding.
  float corner = total_max(width, corner_radii_max(radii));
  // Whole pixels: where a border ends within one, it does so on all sides.
  float scale = window.scale_factor();
  // Both round towards the middle, which makes the strips larger and never cuts into the border.
  // At scale 2, 10.3 goes up to 10.5 and down to 10.
  auto up = [&](float place) { return std::ceil(place * scale) / scale; };
  auto down = [&](float place) { return std::floor(place * scale) / scale; };
  auto [left, top] = bounds.origin;
  auto [right, bottom] = bounds.far_corner();
  float inner_left = up(left + width);
  float inner_top = up(top + corner);
  // In a small box the inner edges would cross: 10 wide with a border of 8 gives 8 on the left and
  // 2 on the right. The right one is held at 8, so the middle is empty and the strips still cover
  // the box.
  float inner_right = total_max(inner_left, down(right - width));
  float inner_bottom = total_max(inner_top, down(bottom - corner));
  const Bounds middle = Bounds::from_corners({inner_left, inner_top}, {inner_right, inner_bottom});
  // The same quad goes in four times, each clipped to its strip. Since the strips don't overlap, a
  // translucent border isn't laid over itself.
  for (const Bounds& strip : around(middle, bounds)) {
    Scoped clip = window.clip_to(strip);
    window.insert_quad(quad);
  }
}

// Takes logical pixels and scales all lengths here, so callers must not do it themselves. The mask
// comes from `device_mask()` and isn't scaled again.
void Window::insert_quad(const PaintQuad& quad) {
  Quad device{.border_style = quad.border_style,
              .bounds = quad.bounds * scale_factor_,
              .content_mask = device_mask(),
              .background = quad.background,
              .border_color = quad.border_color,
              .corner_radii = quad.corner_radii * scale_factor_,
              .border_widths = quad.border_widths * scale_factor_};
  // The window's opacity is multiplied into both colours, on top of their own alpha.
  if (opacity_ != 1) {
    device.background = quad.background.scale_alpha(opacity_);
    device.border_color = quad.border_color.scale_alpha(opacity_);
  }
  next_frame_->scene.insert_quad(device);
}

void Window::paint_shadows(const Bounds& bounds, const Corners& corner_radii,
                           const BoxShadows& shadows) {
  for (const BoxShadow& shadow : shadows) {
    // The spread grows the box on every side. A box of 100 by 50 at (10, 10) with an offset of (0,
    // 4) and a spread of 2 becomes 104 by 54 at (8, 12).
    float spread = shadow.spread_radius;
    Bounds spread_bounds{bounds.origin + shadow.offset - Point{spread, spread},
                         {bounds.size.width + 2 * spread, bounds.size.height + 2 * spread}};
    // A negative spread can use up the whole box: -30 on a height of 50 leaves -10.
    if (spread_bounds.is_empty()) continue;
    next_frame_->scene.insert_shadow({.blur_radius = shadow.blur_radius * scale_factor_,
                                      .bounds = spread_bounds * scale_factor_,
                                      .corner_radii = corner_radii * scale_factor_,
                                      .content_mask = device_mask(),
                                      .color = shadow.color.scale_alpha(opacity_)});
  }
}

// The path is a copy, so mask and colour can be written into it. Both are set while it is still in
// logical pixels; `scale_to_device` comes last.
void Window::paint_path(Path path, const Background& color) {
  path.content_mask = content_mask_;
  path.color = color.scale_alpha(opacity_);
  next_frame_->scene.insert_path(path.scale_to_device(scale_factor_));
}

// ---- Text ----

void Window::paint_underline(Point origin, float width, const UnderlineStyle& style) {
  // A wave needs room to swing: a thickness of 2 takes a height of 6.
  float height = style.wavy ? 3 * style.thickness : style.thickness;
  // Without a colour the line goes in transparent. `LinePainter` has filled in the text's colour
  // by then.
  next_frame_->scene.insert_underline(
      {.bounds = Bounds{origin, {width, height}} * scale_factor_,
       .content_mask = device_mask(),
       .color = style.color.value_or(transparent).scale_alpha(opacity_),
       .thickness = style.thickness * scale_factor_,
       .wavy = style.wavy});
}

void Window::paint_strikethrough(Point origin, float width, const StrikethroughStyle& style) {
  paint_underline(origin, width, {.color = style.color, .thickness = style.thickness});
}

// Looks in `glyphs_` first, then in the atlas, and rasterizes only if neither has the glyph. A
// failure returns before anything is stored, so the next call tries again.
base::Result<Window::Glyph> Window::find_glyph(const RenderGlyphParams& params) {
  if (auto known = glyphs_.find(params); known != glyphs_.end()) return known->second;
  DeviceBounds bounds = TRY(text_system.raster_bounds(params));
  Glyph glyph{.origin = bounds.origin};
  // A glyph without a picture, as a space may be, is remembered without a tile, so its bounds
  // aren't asked for again.
  if (!bounds.is_empty()) {
    glyph.tile =
        TRY(atlas_->get_or_insert_with(params, [&]() -> base::Result<std::optional<AtlasPicture>> {
          GlyphPicture picture = TRY(text_system.rasterize_glyph(params, bounds));
          return AtlasPicture{picture.size, std::move(picture.bytes)};
        }));
    // Empty bounds were sorted out above and the callback returns a picture or an error, so a
    // missing tile breaks the atlas's contract.
    if (!glyph.tile) base::fatal("Callback above only errors or returns Some");
  }
  return glyphs_.emplace(params, glyph).first->second;
}

inline base::Result<Window::Glyph> Window::find_glyph_at(Point device, FontId font, GlyphId id,
                                                         float font_size) {
  // A glyph has a picture for each quarter of a pixel that it begins at.
  auto part = [](float value) { return value - std::trunc(value); };
  return find_glyph({.font_id = font,
                     .glyph_id = id,
                     .font_size = font_size,
                     .scale_factor = scale_factor_,
                     .subpixel_variant_x = saturated_byte(part(device.x) * 4)});
}

// The glyph must have a tile; both callers check that first.
inline MonochromeSprite Window::sprite_of(const Glyph& glyph, Point device,
                                          const Hsla& color) const {
  return {.bounds = device_bounds(device, glyph.origin, glyph.tile->bounds.size),
          .content_mask = device_mask(),
          .color = color.scale_alpha(opacity_),
          .tile = *glyph.tile,
          .transformation = {}};
}

base::Result<> Window::paint_glyph(Point origin, FontId font, GlyphId id, float font_size,
                                   const Hsla& color) {
  Point device = origin * scale_factor_;
  Glyph glyph = TRY(find_glyph_at(device, font, id, font_size));
  // No tile means nothing to draw, which is still a success.
  if (glyph.tile) next_frame_->scene.insert_monochrome_sprite(sprite_of(glyph, device, color));
  return {};
}

// Finds the glyph as `paint_glyph` does, but hands the sprite back instead of inserting it. The
// sprite holds the mask and opacity of this moment, so later changes to them don't reach it.
base::Result<std::optional<MonochromeSprite>> Window::glyph_sprite(Point origin, FontId font,
                                                                   GlyphId id, float font_size,
                                                                   const Hsla& color) {
  Point device = origin * scale_factor_;
  Glyph glyph = TRY(find_glyph_at(device, font, id, font_size));
  if (!glyph.tile) return std::nullopt;
  return sprite_of(glyph, device, color);
}

base::Result<> Window::paint_emoji(Point origin, FontId font, GlyphId id, float font_size) {
  // No variant for the fraction is chosen here, and there is no text colour: the picture brings
  // its own, so the opacity goes into the sprite by itself.
  Glyph glyph = TRY(find_glyph({.font_id = font,
                                .glyph_id = id,
                                .font_size = font_size,
                                .scale_factor = scale_factor_,
                                .is_emoji = true}));
  if (!glyph.tile) return {};
  next_frame_->scene.insert_polychrome_sprite(
      {.opacity = opacity_,
       .bounds = device_bounds(origin * scale_factor_, glyph.origin, glyph.tile->bounds.size),
       .content_mask = device_mask(),
       .tile = *glyph.tile});
  return {};
}

// ---- Images ----

base::Result<> Window::paint_image(const Bounds& bounds, const RenderImage& image,
                                   const ImageOptions& options) {
  const ImageKey key{image.id(), options.frame_index};
  // Has to come before the lookup, which would find the old pixels under the same key. If they
  // couldn't be overwritten, the key is free by then and the lookup inserts the picture anew.
  if (image.version() > 0) TRY(replace_last_image(key, image));
  bool is_new = false;
  std::optional<AtlasTile> tile =
      TRY(atlas_->get_or_insert_with(key, [&]() -> base::Result<std::optional<AtlasPicture>> {
        if (options.frame_index >= image.frames().size())
          base::fatal("an image has {} frames and no frame {}", image.frames().size(),
                      options.frame_index);
        is_new = true;
        return image.frames()[options.frame_index];
      }));
  if (!tile) base::fatal("Callback above only returns Some");
  // Recorded only when the picture was put into the atlas just now, so an entry isn't added with
  // each frame. The weak pointer lets the image die, and `forget_dead_images` then frees the tile.
  if (is_new) images_.push_back({key, *tile, image.weak_from_this(), image.version()});
  // The origin is floored and the size rounded up: an image at 10.4 that is 20.2 wide covers 21
  // pixels from 10.
  Bounds device = bounds * scale_factor_;
  next_frame_->scene.insert_polychrome_sprite(
      {.pad = options.keep_texels,
       .grayscale = options.grayscale,
       .opacity = opacity_,
       .bounds = {{std::floor(device.origin.x), std::floor(device.origin.y)},
                  {std::ceil(device.size.width), std::ceil(device.size.height)}},
       .content_mask = device_mask(),
       .corner_radii = options.corner_radii * scale_factor_,
       .tile = *tile});
  return {};
}

/// Writes over the pixels of the film's last picture, or frees its place where they don't fit.
base::Result<> Window::replace_last_image(const ImageKey& key, const RenderImage& image) {
  auto last = std::ranges::find(images_, key, &ImageTile::key);
  // Either the frame has no tile yet, which `paint_image` takes care of, or its pixels are those
  // of this version.
  if (last == images_.end() || last->version == image.version()) return {};
  const AtlasPicture& picture = image.frames().at(key.frame_index);
  if (TRY(atlas_->update(key, picture.size, picture.bytes))) {
    last->image = image.weak_from_this();
    last->version = image.version();
  } else {
    // The atlas and `images_` give up the key together, so the list names no tile that has been
    // freed.
    atlas_->remove(key);
    images_.erase(last);
  }
  return {};
}

void Window::drop_image(const RenderImage& image) {
  std::erase_if(images_, [&](const ImageTile& entry) {
    // Only the image counts and not the frame, so all of its frames go.
    if (entry.key.image_id != image.id()) return false;
    atlas_->remove(entry.key);
    return true;
  });
}

void Window::forget_dead_images() {
  // A view that was taken over from the last frame may still show one.
  auto is_shown = [&](const AtlasTile& tile) {
    // Walks the whole scene of the rendered frame for sprites that use the tile. Freeing such a
    // tile would let another picture take its place while it is still drawn.
    SceneBatches batches = rendered_frame_->scene.batches();
    while (std::optional<SceneBatch> batch = batches.next()) {
      auto* sprites = std::get_if<std::span<const PolychromeSprite>>(&*batch);
      if (sprites && std::ranges::count(*sprites, tile, &PolychromeSprite::tile) > 0) return true;
    }
    return false;
  };
  std::erase_if(images_, [&](const ImageTile& entry) {
    // The cheap test comes first, so the scene is searched only for images that are already gone.
    if (!entry.image.expired() || is_shown(entry.tile)) return false;
    atlas_->remove(entry.key);
    return true;
  });
}

// ---- Masks ----

base::Result<std::optional<AtlasTile>> Window::find_mask(const AtlasKey& key,
                                                         const SpriteAtlas::Build& build) {
  if (auto known = masks_.find(key); known != masks_.end()) return known->second;
  std::optional<AtlasTile> tile = TRY(atlas_->get_or_insert_with(key, build));
  // Only a tile that exists is remembered; where the build gave none, the next call turns to the
  // atlas again.
  if (tile) masks_.emplace(key, *tile);
  return tile;
}

base::Result<> Window::paint_mask(Point origin, const AtlasKey& key, const Hsla& color,
                                  const SpriteAtlas::Build& build) {
  std::optional<AtlasTile> tile = TRY(find_mask(key, build));
  if (!tile) return {};
  // A whole pixel must survive being divided and multiplied.
  constexpr Point nudge{1.0f / 32, 1.0f / 32};
  next_frame_->scene.insert_monochrome_sprite(
      {.bounds = device_bounds(origin * scale_factor_ + nudge, {0, 0}, tile->bounds.size),
       .content_mask = device_mask(),
       .color = color.scale_alpha(opacity_),
       .tile = *tile,
       .transformation = {}});
  return {};
}

base::Result<> Window::paint_svg(const Bounds& bounds, const SharedText& path, const Hsla& color,
                                 App& app) {
  const Size device = bounds.size * scale_factor_;
  // The size in device pixels is part of the key, so each size gets a mask of its own: 16 by 16 at
  // scale 1.25 is rendered as 20 by 20.
  const SvgKey key{path,
                   {static_cast<int32_t>(std::ceil(device.width)),
                    static_cast<int32_t>(std::ceil(device.height))}};
  // There is nothing to render, and the renderer isn't asked for an empty picture.
  if (std::min(key.size.width, key.size.height) <= 0) return {};
  return paint_mask(bounds.origin, key, color, [&] { return app.svg_renderer.render(key); });
}

}  // namespace vantor
