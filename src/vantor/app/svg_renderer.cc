/*
 * Loads a drawing from the asset source, rasterizes it at the size in the key and keeps its
 * coverage as a mask.
 */
#include "vantor/app/svg_renderer.h"

#include <fmt/format.h>

#include "platform/image/svg.h"

namespace vantor {

base::Result<AtlasPicture> SvgRenderer::render(const SvgKey& key) const {
  auto file = TRY(assets_->load(key.path.view()));
  if (!file) {
    return base::fail(base::ErrorKind::NotFound,
                      fmt::format("there is no drawing {}", key.path.view()));
  }
  auto [width, height] = key.size;
  platform::Pixels drawn =
      TRY(platform::draw_svg(*file, static_cast<uint32_t>(width), static_cast<uint32_t>(height)));
  // The shapes count, not their colours.
  AtlasPicture mask{key.size, {}};
  // Takes the alpha byte of each RGBA pixel: eight bytes, two pixels, give the bytes at 3 and 7.
  for (size_t at = 3; at < drawn.rgba.size(); at += 4) mask.bytes.push_back(drawn.rgba[at]);
  return mask;
}

}  // namespace vantor
