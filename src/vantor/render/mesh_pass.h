// Draws meshes: smoothed in a texture of their own and then copied, or straight
// into the window where they are very large or the device can't smooth.
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "base/result.h"
#include "vantor/render/frame_target.h"
#include "vantor/render/gpu_pipeline.h"
#include "vantor/scene/primitives.h"

namespace vantor {

/// The pixels of the window that a mesh touches; none where it can't be seen.
std::optional<gpu::Box> mesh_box(const Mesh& mesh, uint32_t width, uint32_t height);

class MeshPass {
 public:
  explicit MeshPass(gpu::Device& device);

  base::Result<> draw(const FrameTarget& frame, const Mesh& mesh);
  /// The window has another size: forgets what was made for the old one.
  void forget_size() { window_depth_ = {}; }

 private:
  base::Result<> draw_direct(const FrameTarget& frame, const Mesh& mesh);
  base::Result<> draw_smooth(const FrameTarget& frame, const Mesh& mesh, const gpu::Box& box);
  base::Result<> make_targets(gpu::Device& device, uint32_t width, uint32_t height);
  base::Result<> draw_triangles(const FrameTarget& frame, const Mesh& mesh,
                                const MeshParams& params);
  base::Result<> set_params(const FrameTarget& frame, const MeshParams& params);

  bool smooth_;
  GpuPipeline triangles_;
  GpuPipeline blit_;
  gpu::Buffer params_;
  /// What the vertex buffer holds.
  std::shared_ptr<const std::vector<MeshVertex>> uploaded_;
  gpu::Texture window_depth_;
  gpu::Texture samples_;
  gpu::Texture sample_depth_;
  gpu::Texture resolved_;
};

}  // namespace vantor
