/*
 * Turns glyphs into pixels with FreeType, in two ways. draw_glyph() loads an outline, imitates
 * bold or italic on it, moves it to its place within the pixel and renders how much of each pixel
 * it covers. draw_color_picture() takes a ready picture from the font in the best size there is,
 * and scales it with weights that mixes() works out for columns and rows separately. Both choose a
 * size on the face's FreeType object and read its one glyph slot, so a face can't serve two
 * drawings at once.
 */
#include "platform/text/draw_glyph.h"

#include <fmt/format.h>
#include <ft2build.h>

#include <algorithm>
#include <cmath>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

namespace platform::text {
namespace {

base::Result<> check(FT_Error error, const char* what) {
  if (!error) return {};
  return base::fail(base::ErrorKind::InvalidData, fmt::format("{}: FreeType error {}", what, error),
                    error);
}

FT_F26Dot6 to_fixed(float pixels) {
  // FreeType counts in 64ths of a pixel: 1.5 pixels become 96.
  return static_cast<FT_F26Dot6>(std::lround(pixels * 64));
}

base::Result<> check_size(float size) {
  // Written so that NaN, which fails both comparisons, is refused too.
  if (size >= 0 && size <= 8192) return {};
  return base::fail(base::ErrorKind::InvalidData, fmt::format("no glyph is {} pixels large", size));
}

}  // namespace

// ---- Outlines ----

base::Result<GlyphImage> draw_glyph(const FontFace& face, uint32_t glyph, const GlyphPlace& place) {
  TRY(check_size(place.size));
  FT_Face drawing = face.drawing();
  // A font of pictures has nothing to draw for what has none, such as joiners.
  if (!FT_IS_SCALABLE(drawing)) return GlyphImage{};
  // Not below 1/64 of a pixel, since FreeType takes a zero for "not given". The zeros for the
  // resolution below mean 72 dpi, where a point is a pixel.
  FT_F26Dot6 size = std::max<FT_F26Dot6>(to_fixed(place.size), 1);
  TRY(check(FT_Set_Char_Size(drawing, size, size, 0, 0), "choosing a font size"));
  // Fitting an ideograph takes three times as long as drawing it, and nobody sees it.
  bool fit = place.fit_to_rows && !face.is_ideograph(glyph);
  // Light hinting moves points only up and down, which leaves the widths alone. Bitmaps inside the
  // font are passed over because the steps below need an outline.
  int flags = FT_LOAD_NO_BITMAP | (fit ? FT_LOAD_TARGET_LIGHT : FT_LOAD_NO_HINTING);
  TRY(check(FT_Load_Glyph(drawing, glyph, flags), "loading a glyph"));

  FT_Outline& outline = drawing->glyph->outline;
  if (face.imitation().bold) {
    // Strokes get as much wider as those of a bold face usually are, around the same middle.
    FT_Pos strength = size / 28;
    FT_Outline_EmboldenXY(&outline, strength, 0);
    FT_Outline_Translate(&outline, -strength / 2, 0);
  }
  if (face.imitation().italic) {
    // 0x3333 is a fifth of 0x10000: a point 10 pixels above the base line moves 2 pixels to the
    // right, and the base line stays.
    constexpr FT_Matrix lean{0x10000, 0x3333, 0, 0x10000};  // by 11 degrees
    FT_Outline_Transform(&outline, &lean);
  }
  // Comes after the leaning, which would otherwise turn part of the shift downwards into one
  // sideways. FreeType's y goes up, hence the minus here and at `top`.
  FT_Outline_Translate(&outline, to_fixed(place.x), -to_fixed(place.y));
  TRY(check(FT_Render_Glyph(drawing->glyph, FT_RENDER_MODE_NORMAL), "drawing a glyph"));

  const FT_Bitmap& bitmap = drawing->glyph->bitmap;
  GlyphImage image{.left = drawing->glyph->bitmap_left,
                   .top = -drawing->glyph->bitmap_top,
                   .width = static_cast<int32_t>(bitmap.width),
                   .height = static_cast<int32_t>(bitmap.rows)};
  image.pixels.reserve(size_t{bitmap.width} * bitmap.rows);
  for (unsigned row = 0; row < bitmap.rows; ++row) {
    // The rows in FreeType's bitmap can be longer than the width, so each is copied by itself.
    const uint8_t* pixels = bitmap.buffer + static_cast<ptrdiff_t>(row) * bitmap.pitch;
    image.pixels.insert(image.pixels.end(), pixels, pixels + bitmap.width);
  }
  return image;
}

// ---- Pictures ----

namespace {

/// One dimension of a picture made smaller: which pixels are mixed into a new one, and how
/// much of each.
struct Mix {
  // Counted from the picture's own edge; parts[i] belongs to pixel first + i.
  int first = 0;
  std::vector<float> parts;
};

/// `start` and `length` are the picture's own, `scale` makes them pixels from `new_start` on.
std::vector<Mix> mixes(int start, int length, float scale, int new_start, int new_length) {
  std::vector<Mix> all;
  for (int i = 0; i < new_length; ++i) {
    // The new pixel's extent, in pixels of the picture. With 5 pixels scaled by 0.4 to 2, the
    // first new one spans 0 to 2.5 and gets the parts 0.4, 0.4 and 0.2; the second spans 2.5 to 5
    // and gets 0.2, 0.4 and 0.4.
    float from = static_cast<float>(new_start + i) / scale - static_cast<float>(start);
    float to = from + 1 / scale;
    // `from` can lie before the picture, because the new edges are rounded outwards. The parts
    // then add up to less than 1, which makes the edge partly transparent.
    Mix mix{.first = std::clamp(static_cast<int>(std::floor(from)), 0, length)};
    for (int pixel = mix.first; pixel < length && static_cast<float>(pixel) < to; ++pixel) {
      float covered =
          std::min(to, static_cast<float>(pixel + 1)) - std::max(from, static_cast<float>(pixel));
      mix.parts.push_back(std::max(covered, 0.0f) * scale);
    }
    all.push_back(std::move(mix));
  }
  return all;
}

/// The picture's strike that is nearest above the size, or else the largest.
int best_strike(FT_Face drawing, float size) {
  // Needs at least one strike, which the caller has checked.
  int best = 0;
  for (int i = 1; i < drawing->num_fixed_sizes; ++i) {
    auto height = [&](int n) {
      return static_cast<float>(drawing->available_sizes[n].y_ppem) / 64;
    };
    bool is_enough = height(i) >= size;
    // With strikes of 32, 64 and 128, a size of 40 moves from 32 to 64 and stays there, as 128 is
    // enough but not smaller. A size of 200 climbs to 128.
    if (height(best) >= size ? is_enough && height(i) < height(best) : height(i) > height(best))
      best = i;
  }
  return best;
}

}  // namespace

base::Result<GlyphImage> draw_color_picture(const FontFace& face, uint32_t glyph, float size) {
  TRY(check_size(size));
  FT_Face drawing = face.drawing();
  if (drawing->num_fixed_sizes == 0)
    return base::fail(base::ErrorKind::NotFound, "the font has no pictures");
  int strike = best_strike(drawing, size);
  TRY(check(FT_Select_Size(drawing, strike), "choosing a picture size"));
  TRY(check(FT_Load_Glyph(drawing, glyph, FT_LOAD_COLOR), "loading a picture"));
  const FT_GlyphSlot slot = drawing->glyph;
  const FT_Bitmap& bitmap = slot->bitmap;
  // The mixing below reads four bytes a pixel, so no other format may pass.
  if (slot->format != FT_GLYPH_FORMAT_BITMAP || bitmap.pixel_mode != FT_PIXEL_MODE_BGRA)
    return base::fail(base::ErrorKind::NotFound, "the glyph is no picture");

  // y_ppem is in 64ths too: size 32 from a strike of 128 pixels gives 2048 / 8192 = 0.25.
  float scale = size * 64 / static_cast<float>(drawing->available_sizes[strike].y_ppem);
  auto scaled = [&](int from, unsigned length) {
    // Rounds outwards so that nothing is cut off: from -3 with length 10 at 0.25, the edges -0.75
    // and 1.75 become -1 and 2, a width of 3.
    float start = std::floor(static_cast<float>(from) * scale);
    float end = std::ceil((static_cast<float>(from) + static_cast<float>(length)) * scale);
    return std::pair(static_cast<int>(start), static_cast<int>(end - start));
  };
  GlyphImage image;
  std::tie(image.left, image.width) = scaled(slot->bitmap_left, bitmap.width);
  std::tie(image.top, image.height) = scaled(-slot->bitmap_top, bitmap.rows);

  int width = static_cast<int>(bitmap.width);
  auto columns = mixes(slot->bitmap_left, width, scale, image.left, image.width);
  auto rows =
      mixes(-slot->bitmap_top, static_cast<int>(bitmap.rows), scale, image.top, image.height);
  // The colours are multiplied by their alpha, as mixing needs it, until the end.
  std::vector<float> line(static_cast<size_t>(width) * 4);
  // First mixes the picture's rows into one line of the old width, then that line's columns into
  // new pixels.
  for (const Mix& row : rows) {
    std::ranges::fill(line, 0.0f);
    for (size_t i = 0; i < row.parts.size(); ++i) {
      const uint8_t* pixels =
          bitmap.buffer + (row.first + static_cast<ptrdiff_t>(i)) * bitmap.pitch;
      for (size_t n = 0; n < line.size(); ++n) line[n] += pixels[n] * row.parts[i];
    }
    for (const Mix& column : columns) {
      float pixel[4] = {};
      for (size_t i = 0; i < column.parts.size(); ++i) {
        const float* from = &line[(static_cast<size_t>(column.first) + i) * 4];
        for (int n = 0; n < 4; ++n) pixel[n] += from[n] * column.parts[i];
      }
      float alpha = pixel[3];
      for (int n = 0; n < 3; ++n) {
        // Takes the alpha out again: a colour of 50 at alpha 100 gives 127.5, stored as 128.
        // Without any alpha the colour is 0, which avoids a division by zero.
        float color = alpha > 0 ? pixel[n] * 255 / alpha : 0;
        image.pixels.push_back(static_cast<uint8_t>(std::min(color + 0.5f, 255.0f)));
      }
      image.pixels.push_back(static_cast<uint8_t>(std::min(alpha + 0.5f, 255.0f)));
    }
  }
  return image;
}

}  // namespace platform::text
