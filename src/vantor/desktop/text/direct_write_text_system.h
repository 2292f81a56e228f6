// Text on this platform: gives the framework its fonts by id, and shapes and draws what it
// asks for. One for the whole program.
#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/text/draw_glyph.h"
#include "platform/text/font_catalog.h"
#include "platform/text/shape.h"
#include "platform/text/system_fonts.h"
#include "vantor/desktop/text/color_glyph_painter.h"
#include "vantor/platform/text_system.h"
#include "vantor/render/gpu_devices.h"

namespace vantor {

/// Any thread may use it; only glyphs of colour fonts have to be drawn on the thread that
/// draws the windows.
class DirectWriteTextSystem final : public PlatformTextSystem {
 public:
  /// `ui_family` is the font of the desktop's own texts, where the desktop names one.
  /// Without a device the glyphs of colour fonts are black.
  explicit DirectWriteTextSystem(const GpuDevices& device = nullptr, std::string ui_family = {});

  /// Goes on with another graphics device after the last one was lost. Any thread.
  void recover(const GpuDevices& device);

  base::Result<> add_fonts(std::vector<FontData> fonts) override;
  std::vector<std::string> all_font_names() override;
  base::Result<FontId> font_id(const Font& font) override;
  FontMetrics font_metrics(FontId font) override;
  base::Result<Bounds> typographic_bounds(FontId font, GlyphId glyph) override;
  base::Result<Size> advance(FontId font, GlyphId glyph) override;
  std::optional<GlyphId> glyph_for_char(FontId font, char32_t character) override;
  std::optional<FontId> narrower_font(FontId font, char32_t character, float most_ems) override;
  base::Result<DeviceBounds> glyph_raster_bounds(const RenderGlyphParams& glyph) override;
  base::Result<GlyphPicture> rasterize_glyph(const RenderGlyphParams& glyph,
                                             const DeviceBounds& raster_bounds) override;
  LineLayout layout_line(std::string_view text, float font_size,
                         std::span<const FontRun> runs) override;

 private:
  using FontFace = platform::text::FontFace;
  using GlyphImage = platform::text::GlyphImage;
  using TextFont = platform::text::TextFont;

  const TextFont& font(FontId id) const;
  FontId add_font(TextFont font);
  FontId id_of_fallback(FontFace& face);

  FontFace* find_face(std::string_view family, platform::text::FaceStyle style);
  FontFace* find_terminal_face(platform::text::FaceStyle style);
  std::string ui_family();
  FontFace* resolve_face(std::string_view family, platform::text::FaceStyle style);
  base::Result<FontId> resolve_font(const Font& font);

  base::Result<GlyphImage> draw(const RenderGlyphParams& glyph);
  base::Result<GlyphImage> draw_color(const RenderGlyphParams& glyph);
  /// Draws the glyph into `last_image_`, unless it is there already.
  base::Result<> draw_last(const RenderGlyphParams& glyph);

  std::mutex lock_;
  const std::string ui_family_;
  platform::text::SystemFonts system_;
  platform::text::FontCatalog added_;
  platform::text::Shaper shaper_{system_};
  std::vector<std::unique_ptr<TextFont>> fonts_;  // by id
  std::unordered_map<Font, FontId> font_ids_;
  std::unordered_map<FontFace*, FontId> fallback_ids_;

  // A glyph's size is asked for first and its pixels right after.
  RenderGlyphParams last_glyph_;
  GlyphImage last_image_;
  std::optional<ColorGlyphPainter> color_painter_;
};

}  // namespace vantor
