/*
 * Draws one mesh at a time. draw() uploads the vertices if they changed, then picks a way:
 * draw_smooth renders into four-sample targets, resolves them and blits the result into the
 * window, while draw_direct renders into the window with a depth texture of its size. Both pass
 * their parameters through the one constant buffer of set_params, so each draw has to follow its
 * own set_params call. Targets and vertices are kept from mesh to mesh.
 */
#include "vantor/render/mesh_pass.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "compiled_shaders.h"
#include "vantor/render/blends.h"
#include "vantor/render/env_switch.h"
#include "vantor/render/log_names.h"
#include "vantor/render/pixel_box.h"

namespace vantor {
namespace {

constexpr uint32_t params_slot = 1;
constexpr uint32_t resolved_slot = 2;

// A smoothed mesh takes nine times the memory of its pixels.
constexpr uint64_t largest_smooth_mesh = 1024 * 768;
constexpr uint64_t largest_shared_targets = 2 * largest_smooth_mesh;

bool can_smooth(gpu::Device& device) {
  if (env_switch("VANTOR_DISABLE_MESH_AA")) {
    base::log(base::LogLevel::Info, renderer_log,
              "VANTOR_DISABLE_MESH_AA is set; meshes draw straight into the window");
    return false;
  }
  // Colour and depth are bound together and need the same sample count, so one without the other
  // is no use.
  if (device.offers_samples(gpu::Format::Bgra8, 4) &&
      device.offers_samples(gpu::Format::Depth32, 4))
    return true;
  base::log(base::LogLevel::Info, renderer_log,
            "the device offers no four-sample targets; meshes draw straight into the window");
  return false;
}

uint64_t area(uint32_t width, uint32_t height) {
  return static_cast<uint64_t>(width) * height;
}

float4 corners_of(const Bounds& bounds) {
  return {bounds.left(), bounds.top(), bounds.right(), bounds.bottom()};
}

}  // namespace

// Vertex positions are fractions of the mesh's bounds: with an origin of 10 and a width of 100, x
// = 0.5 lies at 60. mesh.vertices must not be null; draw() rules that out before it calls.
std::optional<gpu::Box> mesh_box(const Mesh& mesh, uint32_t width, uint32_t height) {
  Point near{INFINITY, INFINITY};
  Point far{-INFINITY, -INFINITY};
  for (const MeshVertex& vertex : *mesh.vertices) {
    auto [x, y, z, w] = vertex.position;
    if (!std::isfinite(x) || !std::isfinite(y)) continue;
    near = {std::min(near.x, x), std::min(near.y, y)};
    far = {std::max(far.x, x), std::max(far.y, y)};
  }
  if (near.x > far.x) return std::nullopt;
  auto placed = [&](Point part) {
    return Point{mesh.bounds.origin.x + part.x * mesh.bounds.size.width,
                 mesh.bounds.origin.y + part.y * mesh.bounds.size.height};
  };
  Bounds seen = Bounds::from_corners(placed(near), placed(far)).intersect(mesh.content_mask);
  if (seen.is_empty()) return std::nullopt;
  gpu::Box box = touched_pixels(seen, 1, width, height);
  if (box.is_empty()) return std::nullopt;
  return box;
}

MeshPass::MeshPass(gpu::Device& device)
    : smooth_(can_smooth(device)),
      triangles_("triangle_mesh", sizeof(MeshVertex), 32768, blends::standard,
                 {shaders::triangle_mesh_vs, shaders::triangle_mesh_ps}),
      blit_("mesh_blit", 0, 0, blends::premultiplied,
            {shaders::mesh_blit_vs, shaders::mesh_blit_ps}) {}

base::Result<> MeshPass::draw(const FrameTarget& frame, const Mesh& mesh) {
  if (!mesh.vertices || mesh.vertices->empty()) return {};
  // Compares pointers, not contents. The reference held in uploaded_ keeps the old vector alive,
  // so a new one can't turn up at the same address and pass for it.
  if (mesh.vertices != uploaded_) {
    // Cleared first, so that after a failed upload the next draw uploads again.
    uploaded_ = nullptr;
    TRY(triangles_.upload(frame.device, std::span(*mesh.vertices), frame.now));
    uploaded_ = mesh.vertices;
  }
  if (!smooth_) return draw_direct(frame, mesh);
  std::optional<gpu::Box> box = mesh_box(mesh, frame.width(), frame.height());
  if (!box) return {};
  uint64_t pixels = area(static_cast<uint32_t>(box->width()), static_cast<uint32_t>(box->height()));
  return pixels > largest_smooth_mesh ? draw_direct(frame, mesh) : draw_smooth(frame, mesh, *box);
}

base::Result<> MeshPass::set_params(const FrameTarget& frame, const MeshParams& params) {
  if (!params_)
    params_ = TRY(frame.device.create_buffer(gpu::Buffer::Use::Constants, sizeof params));
  TRY(frame.context().write(params_, std::as_bytes(std::span(&params, 1))));
  frame.context().set_constants(params_slot, params_);
  return {};
}

// What can fail comes before the depth test is switched on, so no error leaves it on for later
// passes.
base::Result<> MeshPass::draw_triangles(const FrameTarget& frame, const Mesh& mesh,
                                        const MeshParams& params) {
  TRY(set_params(frame, params));
  TRY(triangles_.bind(frame.device));
  frame.context().set_depth_test(true);
  frame.context().draw_triangles(static_cast<uint32_t>(mesh.vertices->size()));
  frame.context().set_depth_test(false);
  return {};
}

base::Result<> MeshPass::draw_direct(const FrameTarget& frame, const Mesh& mesh) {
  if (!window_depth_) {
    window_depth_ =
        TRY(frame.device.create_texture({frame.width(), frame.height(), gpu::Format::Depth32}));
  }
  // Cleared for each mesh: depth sorts the triangles within a mesh, while meshes cover each other
  // in drawing order.
  frame.context().clear_depth(window_depth_);
  frame.context().set_targets(frame.back_buffer, &window_depth_);
  const auto& [origin, size] = mesh.bounds;
  gpu::Viewport window = frame.viewport();
  TRY(draw_triangles(frame, mesh,
                     {.mesh_bounds = {origin.x, origin.y, size.width, size.height},
                      .mesh_clip = corners_of(mesh.content_mask),
                      .mesh_style = {mesh.opacity, 0, window.width, window.height}}));
  frame.target_window();
  return {};
}

base::Result<> MeshPass::make_targets(gpu::Device& device, uint32_t width, uint32_t height) {
  // samples_ is created last, so if it is there, the other two are as well, in the same size.
  if (samples_ && samples_.width() >= width && samples_.height() >= height) return {};
  if (samples_) {
    uint32_t shared_width = std::max(width, samples_.width());
    uint32_t shared_height = std::max(height, samples_.height());
    // Growing to cover both sizes spares meshes of alternating shapes a new set each time. 1000 x
    // 200 and 300 x 900 share 1000 x 900, which is 900,000 pixels; 4000 x 100 and 100 x 4000 would
    // need 16,000,000, above the limit of 1,572,864, so the new size is used alone.
    if (area(shared_width, shared_height) <= largest_shared_targets) {
      width = shared_width;
      height = shared_height;
    }
  }
  samples_ = {};  // so that a failure below isn't taken for a complete set
  sample_depth_ = TRY(device.create_texture({width, height, gpu::Format::Depth32, 4}));
  resolved_ = TRY(device.create_texture({width, height, gpu::Format::Bgra8}));
  samples_ = TRY(device.create_texture({width, height, gpu::Format::Bgra8, 4}));
  return {};
}

base::Result<> MeshPass::draw_smooth(const FrameTarget& frame, const Mesh& mesh,
                                     const gpu::Box& box) {
  gpu::Context& context = frame.context();
  TRY(make_targets(frame.device, static_cast<uint32_t>(box.width()),
                   static_cast<uint32_t>(box.height())));
  auto left = static_cast<float>(box.left);
  auto top = static_cast<float>(box.top);
  auto width = static_cast<float>(box.width());
  auto height = static_cast<float>(box.height());
  const auto& [origin, size] = mesh.bounds;

  context.clear(samples_, {});
  context.clear_depth(sample_depth_);
  context.set_targets(samples_, &sample_depth_);
  // The targets may be larger than the box; drawing and resolving use their top left corner.
  context.set_viewport({0, 0, width, height});
  // Moves the mesh so that the box starts at 0, 0: an origin of 10 with a box from 9 becomes 1.
  // Opacity is 1 and the content mask is left out here, as both are handed to the blit.
  TRY(draw_triangles(frame, mesh,
                     {.mesh_bounds = {origin.x - left, origin.y - top, size.width, size.height},
                      .mesh_clip = {0, 0, width, height},
                      .mesh_style = {1, 0, width, height}}));
  context.resolve(resolved_, samples_, {0, 0, box.width(), box.height()});

  frame.target_window();
  gpu::Viewport window = frame.viewport();
  TRY(set_params(frame, {.mesh_bounds = {left, top, width, height},
                         .mesh_clip = corners_of(mesh.content_mask),
                         .mesh_style = {mesh.opacity, 0, window.width, window.height}}));
  context.set_texture(resolved_slot, &resolved_);
  TRY(blit_.bind(frame.device));
  context.draw_quads(0, 1);
  // resolved_ is written again for the next smooth mesh, so it mustn't stay bound as shader input.
  context.set_texture(resolved_slot, nullptr);
  return {};
}

}  // namespace vantor
