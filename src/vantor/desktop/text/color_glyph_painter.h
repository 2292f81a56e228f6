// Paints the glyphs of colour fonts: shapes of one colour, one over the other. The
// graphics card mixes them, so that they look like the rest of the text.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/result.h"
#include "platform/text/draw_glyph.h"
#include "vantor/render/gpu_devices.h"
#include "vantor/render/gpu_pipeline.h"

namespace vantor {

/// For the thread that draws.
class ColorGlyphPainter {
 public:
  struct Layer {
    platform::text::GlyphImage coverage;
    std::array<float, 4> color;  // red, green, blue, alpha
  };

  static base::Result<ColorGlyphPainter> create(GpuDevices device);

  /// Fills the pixels of `glyph`, whose place and size are given, in blue, green, red and alpha.
  base::Result<> paint(std::span<const Layer> layers, platform::text::GlyphImage& glyph);

 private:
  explicit ColorGlyphPainter(GpuDevices device);

  GpuDevices device_;
  GpuPipeline pipeline_;
  gpu::Buffer globals_;
};

}  // namespace vantor
