/*
 * Draws the source of a formula as a picture with one byte of coverage per pixel. The source is
 * checked, parsed and laid out; then each piece becomes a shape of its own, and only when the
 * extent of all of them is known is the picture made and filled. The layout measures in sizes of
 * the font with y upwards, the shapes in pixels with y downwards. A failure at any step gives no
 * picture at all, never a part of one.
 */
#include "math/typesetter.h"

#include <algorithm>
#include <cmath>

#include "math/layout.h"
#include "math/parser.h"
#include "platform/text/draw_glyph.h"

namespace math {
namespace {

/// Pixels, placed from the left end of the base line, y downwards.
struct Shape {
  // The top left corner; y is negative above the base line.
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
  /// Empty for a bar, which is full.
  std::vector<uint8_t> pixels;
};

/// Delimiters and roots have to meet what they belong to, and their own other parts: they stand
/// exactly where they should. All other signs stand on whole rows, where they are sharp.
bool is_exact(const Glyph& glyph) {
  // Relies on `Size1` to `Size4` standing next to each other in the enumeration.
  return (glyph.font >= Font::Size1 && glyph.font <= Font::Size4) || glyph.character == U'√';
}

std::optional<Shape> draw_piece(Fonts& fonts, const Piece& piece, float font_px) {
  const float x = piece.x * font_px;
  const float y = -piece.y * font_px;
  const float left = std::floor(x);
  if (auto* bar = std::get_if<Bar>(&piece.shape)) {
    // Covers every column that the bar touches: from 2.3 to 6.3 it takes columns 2 to 6, a width
    // of 5.
    const float right = std::ceil(x + bar->width * font_px);
    const float height = std::round(bar->height * font_px);
    return Shape{.x = static_cast<int>(left),
                 .y = static_cast<int>(std::round(y) - height),
                 .width = static_cast<int>(right - left),
                 .height = static_cast<int>(height)};
  }
  const Glyph& glyph = std::get<Glyph>(piece.shape);
  const platform::text::FontFace& face = fonts.face(glyph.font);
  // At y = -3.4 an exact glyph gets row -4 and is drawn 0.6 lower within it; any other moves to
  // row -3.
  const float row = is_exact(glyph) ? std::floor(y) : std::round(y);
  const uint32_t id = face.glyph_for_char(glyph.character);
  // Glyph 0 is the one that fonts keep for missing characters.
  if (id == 0) return std::nullopt;
  auto image = draw_glyph(face, id,
                          {.size = glyph.size * font_px,
                           .x = x - left,
                           .y = is_exact(glyph) ? y - row : 0,
                           .fit_to_rows = !is_exact(glyph)});
  // A shape without pixels would pass for a bar and be filled.
  if (!image || image->pixels.empty()) return std::nullopt;
  return Shape{.x = static_cast<int>(left) + image->left,
               .y = static_cast<int>(row) + image->top,
               .width = image->width,
               .height = image->height,
               .pixels = std::move(image->pixels)};
}

bool is_too_large(float width, float height) {
  // Written as a negation so that NaN, for which every comparison is false, counts as too large.
  return !(height <= 4096 && width <= 16384 && width * height <= 2'097'152);
}

/// What lies over something else, like the parts of a tall bracket, isn't darker for it.
void add(const Shape& shape, int left, int top, FormulaPicture& picture) {
  for (int row = 0; row < shape.height; ++row) {
    const size_t start = static_cast<size_t>(shape.y - top + row) * picture.width +
                         static_cast<size_t>(shape.x - left);
    for (int column = 0; column < shape.width; ++column) {
      uint8_t& pixel = picture.pixels[start + static_cast<size_t>(column)];
      const size_t own = static_cast<size_t>(row * shape.width + column);
      pixel = std::max(pixel, shape.pixels.empty() ? uint8_t{255} : shape.pixels[own]);
    }
  }
}

}  // namespace

std::optional<FormulaPicture> Typesetter::draw(std::string_view source, const FormulaLook& look) {
  if (!is_formula_source(source)) return std::nullopt;
  const std::optional<Row> formula = parse_formula(source);
  if (!formula) return std::nullopt;
  const Box box =
      lay_out(*formula, look.is_display ? Level::Display : Level::Text, fonts_, look.font_px);
  // Checked before any glyph is drawn, to spare that work.
  constexpr size_t most_pieces = 2048;
  if (box.pieces.empty() || box.pieces.size() > most_pieces ||
      is_too_large(box.width * look.font_px, (box.height + box.depth) * look.font_px))
    return std::nullopt;

  std::vector<Shape> shapes;
  int left = 0, top = 0, right = 0, bottom = 0;
  for (const Piece& piece : box.pieces) {
    std::optional<Shape> shape = draw_piece(fonts_, piece, look.font_px);
    if (!shape) return std::nullopt;
    // Starts from the first shape, since zeros would count the origin as part of the extent.
    if (shapes.empty()) {
      left = right = shape->x;
      top = bottom = shape->y;
    }
    left = std::min(left, shape->x);
    top = std::min(top, shape->y);
    right = std::max(right, shape->x + shape->width);
    bottom = std::max(bottom, shape->y + shape->height);
    shapes.push_back(*std::move(shape));
  }
  constexpr int margin = FormulaPicture::margin;
  left -= margin;
  top -= margin;
  const int width = right + margin - left;
  const int height = bottom + margin - top;
  // Checked again because rounding and the margin add to the size of the layout.
  if (is_too_large(static_cast<float>(width), static_cast<float>(height))) return std::nullopt;
  // The base line is at y = 0, so with the top at -12 it lies 12 rows down.
  FormulaPicture picture{.width = static_cast<uint32_t>(width),
                         .height = static_cast<uint32_t>(height),
                         .baseline = static_cast<uint32_t>(std::max(-top, 0))};
  // Fills with zeros, which add() needs as it keeps the larger value.
  picture.pixels.resize(size_t{picture.width} * picture.height);
  for (const Shape& shape : shapes) add(shape, left, top, picture);
  return picture;
}

}  // namespace math
