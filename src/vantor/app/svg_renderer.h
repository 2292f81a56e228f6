// The program's drawings, files of its asset source, as masks for the atlases of its windows.
#pragma once
#include <memory>

#include "base/result.h"
#include "vantor/app/services.h"
#include "vantor/platform/sprite_atlas.h"

namespace vantor {

class SvgRenderer {
 public:
  explicit SvgRenderer(std::shared_ptr<AssetSource> assets) : assets_(std::move(assets)) {}

  /// The drawing as large as fits. An error for a path that the asset source doesn't have.
  base::Result<AtlasPicture> render(const SvgKey& key) const;

 private:
  std::shared_ptr<AssetSource> assets_;
};

}  // namespace vantor
