// Draws the scenes of one window with one graphics device, which is shaped like
// Direct3D 11. When the device is lost, the renderer goes with it
// (window_renderer.h). Main thread only.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "base/result.h"
#include "vantor/render/gpu_atlas.h"
#include "vantor/render/gpu_pipeline.h"
#include "vantor/render/gpu_timer.h"
#include "vantor/render/mesh_pass.h"
#include "vantor/render/path_pass.h"
#include "vantor/render/post_pass.h"
#include "vantor/render/quad_pieces.h"
#include "vantor/render/window_textures.h"
#include "vantor/scene/scene.h"

namespace vantor {

class DirectXRenderer {
 public:
  struct Options {
    /// 0 draws off-screen.
    gpu::NativeWindow window = 0;
    /// Without composition the window is opaque.
    bool disable_composition = false;
  };

  /// The picture is 1 x 1 pixels large until `resize`.
  static base::Result<std::unique_ptr<DirectXRenderer>> create(GpuDevices devices,
                                                               const Options& options,
                                                               std::shared_ptr<GpuAtlas> atlas);

  base::Result<> resize(uint32_t width, uint32_t height);
  /// Draws a finished scene into the back buffer. `timer` may be null.
  base::Result<> draw(const Scene& scene, bool opaque, Instant now, GpuTimer* timer,
                      PassCounters& counters);
  /// Called after each drawn frame.
  void release_idle_textures(Instant now) { textures_.release_idle(now); }

  gpu::SwapChain& swap_chain() { return *swap_chain_; }
  gpu::Device& device() { return *device_; }
  /// Can the desktop shine through the window?
  bool composition_is_healthy() const;

 private:
  DirectXRenderer(GpuDevices device, std::unique_ptr<gpu::SwapChain> swap_chain,
                  std::shared_ptr<GpuAtlas> atlas);
  base::Result<> create_globals();
  base::Result<> set_globals(const FrameTarget& frame);

  // One for each kind of batch.
  base::Result<> draw(const FrameTarget& frame, std::span<const Shadow> shadows);
  base::Result<> draw(const FrameTarget& frame, std::span<const Quad> quads);
  base::Result<> draw(const FrameTarget& frame, std::span<const Path* const> paths);
  base::Result<> draw(const FrameTarget& frame, std::span<const Underline> underlines);
  base::Result<> draw(const FrameTarget& frame, std::span<const MonochromeSprite> sprites);
  base::Result<> draw(const FrameTarget& frame, std::span<const PolychromeSprite> sprites);
  base::Result<> draw(const FrameTarget& frame, std::span<const Surface> surfaces);
  base::Result<> draw(const FrameTarget& frame, const PostRegion* region);
  base::Result<> draw(const FrameTarget& frame, const Mesh* mesh);
  template <class T>
  base::Result<> draw_records(const FrameTarget& frame, GpuPipeline& pipeline,
                              std::span<const T> records);
  /// Binds the texture that the tile lies in. False where its sprites are void.
  bool use_atlas(const AtlasTile& tile);

  GpuDevices device_;
  std::unique_ptr<gpu::SwapChain> swap_chain_;
  std::shared_ptr<GpuAtlas> atlas_;
  WindowTextures textures_;

  gpu::Buffer globals_;
  gpu::Sampler linear_sampler_;
  gpu::Sampler point_sampler_;

  GpuPipeline shadows_;
  GpuPipeline quads_;
  LazyProgram plain_quads_;
  LazyProgram rounded_quads_;
  QuadPieces quad_pieces_;
  GpuPipeline underlines_;
  GpuPipeline glyphs_;
  LazyProgram icons_;
  DrawRuns glyph_runs_;
  GpuPipeline pictures_;
  bool picture_is_empty_ = false;  // and transparent: nothing was drawn in this frame yet
  PathPass paths_;
  MeshPass meshes_;
  PostPass post_;
};

}  // namespace vantor
