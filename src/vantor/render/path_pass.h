// Draws a batch of paths: their triangles with four samples a pixel into a texture
// of their own, and from there what they touched into the window.
#pragma once
#include <span>
#include <vector>

#include "base/result.h"
#include "vantor/render/frame_target.h"
#include "vantor/render/gpu_pipeline.h"
#include "vantor/render/path_cells.h"

namespace vantor {

class PathPass {
 public:
  PathPass();
  base::Result<> draw(const FrameTarget& frame, std::span<const Path* const> paths);

 private:
  base::Result<> draw_triangles(const FrameTarget& frame, std::span<const Path* const> paths);

  bool cells_enabled_;
  GpuPipeline rasterization_;
  GpuPipeline sprite_;
  // Kept for their memory.
  PathCellIndex cells_;
  std::vector<PathSprite> sprites_;
};

}  // namespace vantor
