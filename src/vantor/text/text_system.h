// Fonts for all windows: finds them by name, and remembers what the platform has said
// about them. Any thread may use it.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/result.h"
#include "vantor/platform/text_system.h"
#include "vantor/text/line_wrapper.h"
#include "vantor/values/font.h"

namespace vantor {

class TextSystem : public std::enable_shared_from_this<TextSystem> {
 public:
  /// `fallbacks` are tried in order for fonts that the platform doesn't have.
  TextSystem(std::shared_ptr<PlatformTextSystem> platform, std::vector<Font> fallbacks);

  /// Font files that programs bring along. Fonts that were asked for already stay what they are.
  base::Result<> add_fonts(std::vector<FontData> fonts) {
    return platform->add_fonts(std::move(fonts));
  }

  /// A font that wasn't found once is not looked for again.
  base::Result<FontId> font_id(const Font& font);
  /// The font, or the first fallback that there is.
  FontId resolve_font(const Font& font);

  /// In logical pixels; holds every glyph of the font.
  Bounds bounding_box(FontId font, float font_size);
  base::Result<DeviceBounds> raster_bounds(const RenderGlyphParams& glyph);

  /// Lends a wrapper. It comes back when its handle goes, with the widths that it has learned.
  LineWrapperHandle line_wrapper(const Font& font, float font_size);

  const std::shared_ptr<PlatformTextSystem> platform;

 private:
  friend struct ReturnLineWrapper;

  const std::vector<Font> fallbacks_;

  std::shared_mutex font_ids_lock_;
  std::unordered_map<Font, base::Result<FontId>> font_ids_;
  std::shared_mutex metrics_lock_;
  std::unordered_map<FontId, FontMetrics> metrics_;
  std::shared_mutex raster_bounds_lock_;
  std::unordered_map<RenderGlyphParams, DeviceBounds> raster_bounds_;
  std::mutex line_wrappers_lock_;
  std::map<std::pair<FontId, float>, std::vector<std::unique_ptr<LineWrapper>>> line_wrappers_;
};

}  // namespace vantor
