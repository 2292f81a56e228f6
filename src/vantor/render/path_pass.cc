/*
 * Draws a batch of paths by way of a sample texture. The cells their triangles touch are worked
 * out first; those parts of the texture are cleared, the triangles are drawn into it in one call,
 * and the touched parts are copied into the window as sprites. Outside the cleared cells the
 * texture may still hold old pixels, so clearing and copying must go by the same PathCellIndex.
 */
#include "vantor/render/path_pass.h"

#include "compiled_shaders.h"
#include "vantor/render/blends.h"
#include "vantor/render/env_switch.h"

namespace vantor {

PathPass::PathPass()
    : cells_enabled_(!env_switch("VANTOR_DISABLE_PATH_CELLS")),
      rasterization_("path_rasterization_pipeline", sizeof(PathRasterizationVertex), 32,
                     blends::premultiplied,
                     {shaders::path_rasterization_vs, shaders::path_rasterization_ps}),
      sprite_("path_sprite_pipeline", sizeof(PathSprite), 4, blends::standard,
              {shaders::path_sprite_vs, shaders::path_sprite_ps}) {}

base::Result<> PathPass::draw(const FrameTarget& frame, std::span<const Path* const> paths) {
  if (paths.empty()) return {};
  // With the cells switched off the whole window counts as touched, and the loop below has nothing
  // to add.
  cells_.reset(frame.width(), frame.height(), !cells_enabled_);
  for (const Path* path : paths) {
    if (!cells_enabled_) break;
    Bounds clip = clipped_bounds(*path);
    std::span<const PathVertex> vertices = path->vertices;
    for (; vertices.size() >= 3; vertices = vertices.subspan(3))
      cells_.touch(vertices.first<3>(), clip);
  }
  cells_.finish();
  if (cells_.rects().empty()) return {};

  gpu::Context& context = frame.context();
  gpu::Texture& samples = *TRY(frame.texture(WindowTexture::PathSamples));
  context.clear(samples, {}, cells_.rects());
  context.set_targets(samples);
  TRY(draw_triangles(frame, paths));
  frame.target_window();

  // Copied at one go: paths may overlap, and no pixel must come twice.
  Bounds all;
  for (const Path* path : paths) all = bounds_union(all, clipped_bounds(*path));
  sprites_.clear();
  cells_.clip_rects(all, sprites_);
  if (sprites_.empty()) return {};

  constexpr uint32_t samples_slot = 4;
  TRY(sprite_.upload(frame.device, std::span<const PathSprite>(sprites_), frame.now));
  context.set_texture(samples_slot, &samples);
  TRY(sprite_.bind(frame.device));
  context.draw_quads(0, static_cast<uint32_t>(sprites_.size()));
  // The next batch draws into this texture again, and it can't be target and shader input at once.
  context.set_texture(samples_slot, nullptr);
  return {};
}

base::Result<> PathPass::draw_triangles(const FrameTarget& frame,
                                        std::span<const Path* const> paths) {
  size_t count = 0;
  for (const Path* path : paths) count += path->vertices.size();
  std::span<std::byte> room = TRY(rasterization_.map(frame.device, count, frame.now));
  auto* vertex = reinterpret_cast<PathRasterizationVertex*>(room.data());
  for (const Path* path : paths) {
    // One draw call covers the whole batch, so colour and clip have to travel with each vertex.
    Bounds clip = clipped_bounds(*path);
    for (const PathVertex& corner : path->vertices)
      *vertex++ = {corner.xy_position, corner.st_position, path->color, clip};
  }
  // The buffer must be unmapped before the GPU draws from it; nothing between map and here returns
  // early.
  rasterization_.unmap(frame.device);
  TRY(rasterization_.bind(frame.device));
  frame.context().draw_triangles(static_cast<uint32_t>(count));
  return {};
}

}  // namespace vantor
