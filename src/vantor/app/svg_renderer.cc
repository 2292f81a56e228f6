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
  return AtlasPicture{key.size, TRY(platform::draw_svg(*file, static_cast<uint32_t>(width),
                                                       static_cast<uint32_t>(height)))};
}

}  // namespace vantor
