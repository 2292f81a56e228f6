// Everything that needs real fonts: finding, measuring, shaping and drawing them.
// Any thread may use it.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/result.h"
#include "vantor/values/font.h"
#include "vantor/values/line_layout.h"

namespace vantor {

/// A font file: bytes of the program itself, or bytes that the text system takes over.
using FontData = std::variant<std::span<const uint8_t>, std::vector<uint8_t>>;

struct GlyphPicture {
  DeviceSize size;
  /// Row by row: one byte of coverage a pixel, for emoji four (blue, green, red, alpha).
  std::vector<uint8_t> bytes;
};

class PlatformTextSystem {
 public:
  virtual ~PlatformTextSystem() = default;

  virtual base::Result<> add_fonts(std::vector<FontData> fonts) = 0;
  virtual std::vector<std::string> all_font_names() = 0;
  virtual base::Result<FontId> font_id(const Font& font) = 0;
  virtual FontMetrics font_metrics(FontId font) = 0;
  /// Both in the font's own units.
  virtual base::Result<Bounds> typographic_bounds(FontId font, GlyphId glyph) = 0;
  virtual base::Result<Size> advance(FontId font, GlyphId glyph) = 0;
  virtual std::optional<GlyphId> glyph_for_char(FontId font, char32_t character) = 0;
  /// Another font, for a character that is too wide in this one: there it has so many ems at most.
  virtual std::optional<FontId> narrower_font(FontId font, char32_t character, float most_ems) = 0;
  /// Device pixels, from the glyph's place on the base line.
  virtual base::Result<DeviceBounds> glyph_raster_bounds(const RenderGlyphParams& glyph) = 0;
  virtual base::Result<GlyphPicture> rasterize_glyph(const RenderGlyphParams& glyph,
                                                     const DeviceBounds& raster_bounds) = 0;
  /// Shapes one line. The runs cover the text. An empty layout with the given
  /// font size where it fails.
  virtual LineLayout layout_line(std::string_view text, float font_size,
                                 std::span<const FontRun> runs) = 0;
};

}  // namespace vantor
