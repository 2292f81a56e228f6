/*
 * Draws a light page of dark text with a noisy photo in its upper left corner and encodes it as
 * PNG. It first makes a font of random glyphs, then picks a letter for each cell of a grid, and
 * last colours the pixels row by row from both. One generator with a fixed seed serves all three
 * stages in turn, so a size always gives the same pixels, and an extra draw anywhere changes what
 * follows.
 */
#include "bench/pictures/screenshot.h"

#include <array>
#include <random>

#include "platform/image/image.h"

namespace bench {
namespace {

constexpr uint32_t cell_width = 10, cell_height = 20;
using Glyph = std::array<std::array<uint8_t, cell_width>, cell_height>;

/// Strokes with soft edges.
Glyph draw_glyph(std::mt19937& random) {
  Glyph glyph{};
  for (int stroke = 0; stroke < 3; ++stroke) {
    // `x` is 1 to 7 and `y` is 4 to 12. The limits below keep strokes inside the cell: a level one
    // from 7 covers columns 7 and 8, and its soft edge reaches 9, the last.
    const uint32_t x = 1 + random() % 7, y = 4 + random() % 9;
    const bool is_upright = random() % 2;
    for (uint32_t i = 0; i < 6; ++i) {
      const uint32_t column = is_upright ? x : std::min(x + i, cell_width - 2);
      const uint32_t row = is_upright ? std::min(y + i, cell_height - 3) : y;
      glyph[row][column] = 255;
      glyph[row][column + 1] = static_cast<uint8_t>(60 + random() % 90);
    }
  }
  return glyph;
}

}  // namespace

std::string make_screenshot(uint32_t width, uint32_t height) {
  std::mt19937 random(1);
  std::array<Glyph, 60> font;
  for (Glyph& glyph : font) glyph = draw_glyph(random);
  // One more column and row than fit whole, for cells cut off at the edges: 3840 pixels give 385
  // columns.
  std::vector<uint8_t> text(size_t{width / cell_width + 1} * (height / cell_height + 1));
  for (uint8_t& letter : text) letter = static_cast<uint8_t>(random() % 90);  // a third is blank

  platform::Pixels pixels{width, height, std::vector<uint8_t>(size_t{4} * width * height)};
  uint8_t* out = pixels.rgba.data();
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x, out += 4) {
      const bool is_photo = x < 500 && y < 400;
      const uint8_t letter = text[y / cell_height * (width / cell_width + 1) + x / cell_width];
      const bool is_text = letter < font.size() && !is_photo && x < 3840 && y < 2160;
      const uint8_t ink = is_text ? font[letter][y % cell_height][x % cell_width] : 0;
      // At most 112 + 5 = 117 in the photo's far corner, so the colours stay at 133 or above and
      // don't wrap round.
      const auto noise = static_cast<uint8_t>(is_photo ? (x + y) / 8 + random() % 6 : 0);
      out[0] = static_cast<uint8_t>(250 - ink * 230 / 255 - noise);
      out[1] = static_cast<uint8_t>(250 - ink * 200 / 255 - noise);
      out[2] = static_cast<uint8_t>(248 - ink * 190 / 255);
      out[3] = 255;
    }
  }
  std::vector<uint8_t> png = platform::encode_png(pixels).value();
  return {png.begin(), png.end()};
}

}  // namespace bench
