// Draws the window's glass: regions of the picture again, blurred, glowing,
// tinted, as their effects say (primitives.h).
#pragma once
#include "base/result.h"
#include "vantor/render/frame_target.h"
#include "vantor/render/gpu_pipeline.h"
#include "vantor/render/post_records.h"

namespace vantor {

class PostPass {
 public:
  PostPass();

  base::Result<> draw(const FrameTarget& frame, const PostRegion& region);
  /// The window has another size: forgets what was made for the old one.
  void forget_size() {
    scanned_blocks_ = {};
    lit_blocks_ = {};
  }

 private:
  base::Result<> find_lit_blocks(const FrameTarget& frame, const PostGates& gates);
  base::Result<> make_bloom(const FrameTarget& frame, const PostSprite& sprite,
                            gpu::Texture& bloom);

  bool gate_enabled_;
  GpuPipeline post_;
  LazyProgram blur_;
  LazyProgram afterglow_;
  LazyProgram blur_afterglow_;
  GpuPipeline scan_;
  GpuPipeline spread_;
  GpuPipeline bloom_down_;
  gpu::Buffer gate_flag_;
  // One texel a block: is there something on it, and does something blur into it?
  gpu::Texture scanned_blocks_;
  gpu::Texture lit_blocks_;
};

}  // namespace vantor
