/*
 * Mixes the one-coloured layers of a glyph on the graphics card and reads the picture back into
 * memory. `create` makes the painter with its constant buffer. Each `paint` then gathers the
 * layers' coverage in one texture, draws a quad per layer into a target of the glyph's size,
 * copies the pixels out and turns them from premultiplied to plain colours. The textures serve one
 * call; pipeline and constant buffer are used again.
 */
#include "vantor/desktop/text/color_glyph_painter.h"

#include <algorithm>

#include "compiled_shaders.h"
#include "vantor/render/blends.h"
#include "vantor/scene/glyph_gamma.h"

namespace vantor {

ColorGlyphPainter::ColorGlyphPainter(GpuDevices device)
    : device_(std::move(device)),
      pipeline_("color_glyph_pipeline", sizeof(ColorGlyphLayer), 16, blends::premultiplied,
                {shaders::color_glyph_vs, shaders::color_glyph_ps}) {}

base::Result<ColorGlyphPainter> ColorGlyphPainter::create(GpuDevices device) {
  ColorGlyphPainter painter(std::move(device));
  // `device` has been moved from, so the painter's own is used. The step is here because a
  // constructor can't return the error.
  painter.globals_ =
      TRY(painter.device_->create_buffer(gpu::Buffer::Use::Constants, sizeof(GlobalParams)));
  return painter;
}

base::Result<> ColorGlyphPainter::paint(std::span<const Layer> layers,
                                        platform::text::GlyphImage& glyph) {
  // The coverage of all layers lies in one texture, one below the other.
  std::vector<ColorGlyphLayer> records;
  // Neither side of the texture can be 0, even without a layer: the width starts at 1 and the
  // height gets one row more.
  int32_t width = 1;
  int32_t rows = 0;
  for (const Layer& layer : layers) {
    const platform::text::GlyphImage& image = layer.coverage;
    // Layers of 10 x 12 and 8 x 9 pixels begin at rows 0 and 12 of a texture 10 wide and 22 high.
    // The upload loop below must add up the rows in the same order, or a quad shows another
    // layer's coverage.
    records.push_back(
        {.color = layer.color,
         .origin = {static_cast<float>(image.left - glyph.left),
                    static_cast<float>(image.top - glyph.top)},
         .size = {static_cast<float>(image.width), static_cast<float>(image.height)},
         .first_row = static_cast<float>(rows),
         .glyph_size = {static_cast<float>(glyph.width), static_cast<float>(glyph.height)}});
    width = std::max(width, image.width);
    rows += image.height;
  }
  gpu::Context& context = device_->context();
  gpu::Texture coverage = TRY(device_->create_texture({.width = static_cast<uint32_t>(width),
                                                       .height = static_cast<uint32_t>(rows + 1),
                                                       .format = gpu::Format::R8}));
  int32_t row = 0;
  for (const Layer& layer : layers) {
    const platform::text::GlyphImage& image = layer.coverage;
    context.update(coverage, {0, row, image.width, row + image.height}, image.pixels.data());
    row += image.height;
  }

  gpu::Texture target =
      TRY(device_->create_texture({.width = static_cast<uint32_t>(glyph.width),
                                   .height = static_cast<uint32_t>(glyph.height)}));
  GlyphGammaParams gamma = glyph_gamma_params();
  GlobalParams globals{.gamma_ratios = gamma.gamma_ratios,
                       .grayscale_enhanced_contrast = gamma.grayscale_enhanced_contrast};
  TRY(context.write(globals_, std::as_bytes(std::span(&globals, 1))));
  context.clear(target, {});
  context.set_targets(target);
  context.set_viewport(
      {.width = static_cast<float>(glyph.width), .height = static_cast<float>(glyph.height)});
  context.set_constants(0, globals_);
  context.set_texture(0, &coverage);
  TRY(pipeline_.upload(*device_, std::span<const ColorGlyphLayer>(records), Instant()));
  TRY(pipeline_.bind(*device_));
  context.draw_quads(0, static_cast<uint32_t>(records.size()));

  glyph.pixels.resize(size_t{target.width()} * target.height() * 4);
  context.read(target, {0, 0, glyph.width, glyph.height}, gpu::Format::Bgra8, glyph.pixels.data());
  context.clear_state();
  // Asked after the read, so that a device lost on the way is noticed before its pixels are used.
  TRY(device_->removed_reason());
  // The atlas wants plain colours.
  for (size_t i = 0; i < glyph.pixels.size(); i += 4) {
    // A premultiplied 64 under alpha 128 becomes 64 * 255 / 128 = 127. The limit of 255 catches a
    // colour that came out larger than its alpha. Alpha 0 has no colour to win back and would
    // divide by zero.
    unsigned alpha = glyph.pixels[i + 3];
    if (alpha == 0) continue;
    for (size_t n = i; n < i + 3; ++n)
      glyph.pixels[n] = static_cast<uint8_t>(std::min(glyph.pixels[n] * 255 / alpha, 255u));
  }
  return {};
}

}  // namespace vantor
