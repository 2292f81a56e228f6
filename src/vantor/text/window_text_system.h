// Text for one window: turns a text and its runs into lines to paint, and remembers
// them from frame to frame. For the thread that draws the window.
//
//   ShapedLine line = window.text_system.shape_line("ls -la", 13, runs);
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "vantor/text/line_layout_cache.h"
#include "vantor/text/text_run.h"
#include "vantor/text/text_system.h"
#include "vantor/text/wrapped_line.h"

namespace vantor {

class WindowTextSystem {
 public:
  explicit WindowTextSystem(std::shared_ptr<TextSystem> text_system)
      : text_system(std::move(text_system)), cache_(this->text_system->platform) {}

  /// Shared by all windows.
  const std::shared_ptr<TextSystem> text_system;

  /// Only measures a line. With `force_width` every character stands at its multiple.
  std::shared_ptr<const LineLayout> layout_line(std::string_view text, float font_size,
                                                std::span<const TextRun> runs,
                                                std::optional<float> force_width = {});
  ShapedLine shape_line(std::string_view text, float font_size, std::span<const TextRun> runs,
                        std::optional<float> force_width = {});
  /// Fills `lines` with the paragraphs of the text, wrapped where there is a `wrap_width`.
  /// `line_clamp` is the most lines that all of them together are wrapped into; 0 is no limit.
  void shape_text(std::string_view text, float font_size, std::span<const TextRun> runs,
                  std::optional<float> wrap_width, std::optional<size_t> line_clamp,
                  std::vector<WrappedLine>& lines);

  // What all windows share.
  FontId resolve_font(const Font& font) { return text_system->resolve_font(font); }
  Bounds bounding_box(FontId font, float size) { return text_system->bounding_box(font, size); }
  LineWrapperHandle line_wrapper(const Font& font, float font_size) {
    return text_system->line_wrapper(font, font_size);
  }
  base::Result<DeviceBounds> raster_bounds(const RenderGlyphParams& glyph) {
    return text_system->raster_bounds(glyph);
  }
  base::Result<GlyphPicture> rasterize_glyph(const RenderGlyphParams& glyph,
                                             const DeviceBounds& raster_bounds) {
    return text_system->platform->rasterize_glyph(glyph, raster_bounds);
  }

  // The frames of the window (line_layout_cache.h).
  LineLayoutIndex layout_index() const { return cache_.layout_index(); }
  void reuse_layouts(LineLayoutIndex first, LineLayoutIndex last) {
    cache_.reuse_layouts(first, last);
  }
  void truncate_layouts(LineLayoutIndex index) { cache_.truncate_layouts(index); }
  void finish_frame() { cache_.finish_frame(); }

 private:
  void start_runs();
  void add_run(const TextRun& run, size_t len);
  /// Puts the decorations at hand into `last`, unless it holds the same already.
  const DecorationRuns& share_decorations(DecorationRuns& last) const;

  LineLayoutCache cache_;
  // The runs of the line at hand, taken apart: fonts for the shaper, the rest for the painter.
  std::vector<FontRun> font_runs_;
  std::vector<DecorationRun> decoration_runs_;
  const TextRun* last_run_ = nullptr;
};

}  // namespace vantor
