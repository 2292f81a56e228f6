/*
 * Measures and shapes text by fixed rules instead of real fonts, so that layouts can be worked out
 * by hand. Glyph ids are the character codes themselves, which is why the width and raster methods
 * need no font and can tell wide characters from the id alone. `layout_line` uses the same widths,
 * except in `narrow_font`.
 */
#include "vantor/platform/fake/fake_text_system.h"

#include <algorithm>
#include <cmath>

#include "base/utf8.h"

namespace vantor {
namespace {

constexpr uint32_t units_per_em = 1000;

bool is_wide(char32_t character) {
  return character >= 0x2E80;
}
bool is_emoji(char32_t character) {
  return character >= 0x1F300 && character < 0x1FB00;
}
/// In ems.
float advance_of(char32_t character) {
  return is_wide(character) ? 1.0f : 0.5f;
}

}  // namespace

base::Result<> FakeTextSystem::add_fonts(std::vector<FontData>) {
  return {};
}

std::vector<std::string> FakeTextSystem::all_font_names() {
  return {"Fake Sans", "Fake Mono"};
}

base::Result<FontId> FakeTextSystem::font_id(const Font& font) {
  if (std::ranges::find(missing_families, font.family.view()) != missing_families.end())
    return base::fail(base::ErrorKind::NotFound, "no font " + font.family.into_string());
  auto known = std::ranges::find(fonts_, font);
  // Added at the end, so earlier ids stay valid. The id is the place plus 1: the first font is 1,
  // the second 2, and 0 is never given out.
  if (known == fonts_.end()) known = fonts_.insert(known, font);
  return FontId{static_cast<uint64_t>(known - fonts_.begin()) + 1};
}

FontMetrics FakeTextSystem::font_metrics(FontId) {
  // In font units: 800 up and 200 down make 1 em, the same split as the 0.8 and 0.2 in
  // `layout_line`.
  return {.units_per_em = units_per_em,
          .ascent = 800,
          .descent = -200,
          .underline_position = -100,
          .underline_thickness = 50,
          .cap_height = 700,
          .x_height = 500,
          .bounding_box = {{0, -200}, {1000, 1000}}};
}

base::Result<Bounds> FakeTextSystem::typographic_bounds(FontId, GlyphId glyph) {
  return Bounds{{0, 0}, {advance_of(glyph.value) * units_per_em, 700}};
}

base::Result<Size> FakeTextSystem::advance(FontId, GlyphId glyph) {
  return Size{advance_of(glyph.value) * units_per_em, 0};
}

std::optional<GlyphId> FakeTextSystem::glyph_for_char(FontId, char32_t character) {
  return GlyphId{character};
}

base::Result<DeviceBounds> FakeTextSystem::glyph_raster_bounds(const RenderGlyphParams& glyph) {
  // A space has nothing to draw. Its empty bounds must not go on to `rasterize_glyph`, which fails
  // on them.
  if (glyph.glyph_id.value == ' ') return DeviceBounds{};
  // At size 16 and scale 1.5 an em is 24 pixels: "a" gets a width of 12 and a height of 16.8
  // rounded up to 17, from y = -17 to the baseline at 0.
  float em = glyph.font_size * glyph.scale_factor;
  int width = static_cast<int>(std::ceil(em * advance_of(glyph.glyph_id.value)));
  int height = static_cast<int>(std::ceil(em * 0.7f));
  return DeviceBounds{{0, -height}, {width, height}};
}

base::Result<GlyphPicture> FakeTextSystem::rasterize_glyph(const RenderGlyphParams& glyph,
                                                           const DeviceBounds& raster_bounds) {
  if (raster_bounds.is_empty())
    return base::fail(base::ErrorKind::InvalidData, "glyph bounds are empty");
  size_t pixels = static_cast<size_t>(raster_bounds.size.width) * raster_bounds.size.height;
  return GlyphPicture{raster_bounds.size,
                      std::vector<uint8_t>(pixels * (glyph.is_emoji ? 4 : 1), 0xFF)};
}

LineLayout FakeTextSystem::layout_line(std::string_view text, float font_size,
                                       std::span<const FontRun> runs) {
  ++layouts;
  LineLayout line{.font_size = font_size};
  if (runs.empty()) return line;
  line.ascent = font_size * 0.8f;
  line.descent = font_size * 0.2f;
  line.len = text.size();
  size_t index = 0;
  size_t run_end = 0;
  for (const FontRun& run : runs) {
    run_end += run.len;
    ShapedRun& shaped = line.runs.emplace_back(ShapedRun{run.font_id, {}});
    // `index` counts bytes and goes on from run to run. Runs longer than the text stop at its end;
    // text past the last run gets no glyphs, though `len` counts it.
    while (index < run_end && index < text.size()) {
      base::DecodedChar character = base::decode_char(text.substr(index));
      shaped.glyphs.push_back({{character.code}, {line.width, 0}, index, is_emoji(character.code)});
      const bool is_narrow = run.font_id == narrow_font;
      // At size 10, "a" followed by U+3042 puts glyphs at x = 0 and 5 with indexes 0 and 1, and
      // the width ends at 15.
      line.width += (is_narrow ? 0.5f : advance_of(character.code)) * font_size;
      index += character.length;
    }
  }
  return line;
}

}  // namespace vantor
