/*
 * Draws a region of glass by copying the back buffer's pixels in and around it into a texture,
 * then drawing one quad over the window with that copy bound. If the effects ask for bloom or a
 * forced blur, passes into smaller helpers come first: scan and spread, which may be left out, and
 * then the bloom. They depend on the picture bound at the start and leave their own results bound
 * for the quad. At the end the slots are cleared and the afterglow texture takes what is now
 * shown.
 */
#include "vantor/render/post_pass.h"

#include "compiled_shaders.h"
#include "vantor/render/env_switch.h"
#include "vantor/render/pixel_box.h"

namespace vantor {
namespace {

// Registers of the shaders in post.hlsl.
constexpr uint32_t picture_slot = 0;
constexpr uint32_t afterglow_slot = 3;
constexpr uint32_t scanned_slot = 5;
constexpr uint32_t lit_slot = 6;
constexpr uint32_t bloom_slot = 7;
constexpr uint32_t gate_flag_slot = 2;

/// Draws the pipeline's one record into a texture of its own.
base::Result<> draw_into(const FrameTarget& frame, gpu::Texture& target, GpuPipeline& pipeline) {
  // The caller must have uploaded the pipeline's record. The target stays set afterwards, so
  // whoever draws to the window next has to call target_window() first.
  gpu::Context& context = frame.context();
  context.set_targets(target);
  context.set_viewport(
      {0, 0, static_cast<float>(target.width()), static_cast<float>(target.height())});
  TRY(pipeline.bind(frame.device));
  context.draw_quads(0, 1);
  return {};
}

}  // namespace

PostPass::PostPass()
    : gate_enabled_(!env_switch("VANTOR_DISABLE_BLUR_GATE")),
      post_("post_pipeline", sizeof(PostSprite), 1, std::nullopt,
            {shaders::post_vs, shaders::post_ps}),
      blur_(shaders::post_vs, shaders::post_blur_ps),
      afterglow_(shaders::post_vs, shaders::post_afterglow_ps),
      blur_afterglow_(shaders::post_vs, shaders::post_blur_afterglow_ps),
      scan_("post_scan", sizeof(PostGate), 1, std::nullopt,
            {shaders::post_gate_vs, shaders::post_scan_ps}),
      spread_("post_spread", sizeof(PostGate), 1, std::nullopt,
              {shaders::post_gate_vs, shaders::post_spread_ps}),
      bloom_down_("post_bloom_down", sizeof(PostSprite), 1, std::nullopt,
                  {shaders::post_bloom_down_vs, shaders::post_bloom_down_ps}) {}

base::Result<> PostPass::draw(const FrameTarget& frame, const PostRegion& region) {
  gpu::Context& context = frame.context();
  gpu::Box read = read_back_box(region, frame.width(), frame.height());
  // Nothing of the region or its margin lies in the window, so there is nothing to copy or draw.
  if (read.is_empty()) return {};

  const PostEffects& effects = region.effects;
  gpu::Texture& picture = *TRY(frame.texture(WindowTexture::PostReadBack));
  gpu::Texture* afterglow =
      effects.afterglow > 0 ? TRY(frame.texture(WindowTexture::Afterglow)) : nullptr;
  // A texture can't be read while it is drawn into, hence the copy. It lands at the same
  // coordinates as in the window, so positions hold for both.
  context.copy_region(picture, read.left, read.top, frame.back_buffer, read);
  context.set_texture(picture_slot, &picture);

  PostSprite sprite = post_sprite_of(region);
  PostGateFlag flag{};
  if (effects.bloom > 0 || effects.force_blur) {
    std::optional<PostGates> gates;
    // Without gates, post_gated stays 0 and nothing is bound at lit_slot; the bloom is made all
    // the same.
    if (gate_enabled_) gates = post_gates_of(region, frame.width(), frame.height());
    if (gates) {
      TRY(find_lit_blocks(frame, *gates));
      flag.post_gated = 1;
    }
    gpu::Texture& bloom = *TRY(frame.texture(WindowTexture::Bloom));
    TRY(make_bloom(frame, sprite, bloom));
    context.set_texture(bloom_slot, &bloom);
    flag.post_kawase = 1;
  }
  // Made at the first draw and kept, but written at every draw that gets here, since the flags can
  // differ from one region to the next.
  if (!gate_flag_)
    gate_flag_ = TRY(frame.device.create_buffer(gpu::Buffer::Use::Constants, sizeof flag));
  TRY(context.write(gate_flag_, std::as_bytes(std::span(&flag, 1))));
  context.set_constants(gate_flag_slot, gate_flag_);
  context.set_texture(afterglow_slot, afterglow);

  // The helper passes may have left one of their textures as the target.
  frame.target_window();
  TRY(post_.upload_one(frame.device, sprite, frame.now));
  if (flag.post_kawase) {
    TRY(post_.bind(frame.device, afterglow ? blur_afterglow_ : blur_));
  } else if (afterglow) {
    TRY(post_.bind(frame.device, afterglow_));
  } else {
    TRY(post_.bind(frame.device));
  }
  context.draw_quads(0, 1);
  // A texture that is still bound can't be drawn into.
  for (uint32_t slot : {picture_slot, afterglow_slot, lit_slot, bloom_slot})
    context.set_texture(slot, nullptr);

  if (afterglow) {
    // Without the margin, unlike the box read above: the pixels around the region aren't part of
    // its afterglow. The copy comes after the quad, which had the texture's earlier content bound.
    gpu::Box shown = touched_pixels(region.bounds, 0, frame.width(), frame.height());
    context.copy_region(*afterglow, shown.left, shown.top, frame.back_buffer, shown);
  }
  return {};
}

base::Result<> PostPass::find_lit_blocks(const FrameTarget& frame, const PostGates& gates) {
  auto width = static_cast<uint32_t>(gates.scan.grid[0]);
  auto height = static_cast<uint32_t>(gates.scan.grid[1]);
  // Made once, with the grid of the window at that time. After a change of size forget_size() has
  // to empty them, or they would keep the old grid.
  for (gpu::Texture* blocks : {&scanned_blocks_, &lit_blocks_}) {
    if (!*blocks) *blocks = TRY(frame.device.create_texture({width, height, gpu::Format::Rg8}));
  }
  gpu::Context& context = frame.context();
  TRY(scan_.upload_one(frame.device, gates.scan, frame.now));
  TRY(draw_into(frame, scanned_blocks_, scan_));
  context.set_texture(scanned_slot, &scanned_blocks_);
  TRY(spread_.upload_one(frame.device, gates.spread, frame.now));
  TRY(draw_into(frame, lit_blocks_, spread_));
  // The scan of the next region draws into this texture again, so it can't stay bound. The lit
  // blocks do stay bound, until draw() clears their slot.
  context.set_texture(scanned_slot, nullptr);
  context.set_texture(lit_slot, &lit_blocks_);
  return {};
}

base::Result<> PostPass::make_bloom(const FrameTarget& frame, const PostSprite& sprite,
                                    gpu::Texture& bloom) {
  // draw() uploads the same sprite once more for post_, as each pipeline draws from its own
  // record.
  TRY(bloom_down_.upload_one(frame.device, sprite, frame.now));
  return draw_into(frame, bloom, bloom_down_);
}

}  // namespace vantor
