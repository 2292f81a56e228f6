// Text that measures the same everywhere: every character is half as wide as the
// font is high, wide ones (from U+2E80 on) as wide as it is high.
#pragma once
#include <map>
#include <mutex>

#include "vantor/platform/text_system.h"

namespace vantor {

class FakeTextSystem final : public PlatformTextSystem {
 public:
  /// Families that `font_id` doesn't find.
  std::vector<std::string> missing_families;
  /// The one font in which no character is wide. None for no such font.
  std::optional<FontId> narrow_font;
  /// How often a line was shaped.
  int layouts = 0;

  base::Result<> add_fonts(std::vector<FontData> fonts) override;
  std::vector<std::string> all_font_names() override;
  base::Result<FontId> font_id(const Font& font) override;
  FontMetrics font_metrics(FontId font) override;
  base::Result<Bounds> typographic_bounds(FontId font, GlyphId glyph) override;
  base::Result<Size> advance(FontId font, GlyphId glyph) override;
  std::optional<GlyphId> glyph_for_char(FontId font, char32_t character) override;
  std::optional<FontId> narrower_font(FontId, char32_t, float) override { return narrow_font; }
  base::Result<DeviceBounds> glyph_raster_bounds(const RenderGlyphParams& glyph) override;
  base::Result<GlyphPicture> rasterize_glyph(const RenderGlyphParams& glyph,
                                             const DeviceBounds& raster_bounds) override;
  LineLayout layout_line(std::string_view text, float font_size,
                         std::span<const FontRun> runs) override;

 private:
  std::vector<Font> fonts_;  // by id, from 1
};

}  // namespace vantor
