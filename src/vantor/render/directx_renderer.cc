/*
 * Turns a finished scene into draw calls on the back buffer of one window. Each frame sets the
 * shared constants and samplers, clears the picture and then walks the batches in scene order,
 * where the type of a batch picks the overload that draws it. Records are uploaded to a pipeline
 * and drawn as one quad each, while paths, meshes and post regions go to passes of their own.
 * Quads and glyphs are first divided into runs, so that a costly shader is used only where it
 * pays. Whether the picture is still empty is carried from batch to batch.
 */
#include "vantor/render/directx_renderer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "compiled_shaders.h"
#include "vantor/render/blends.h"
#include "vantor/render/env_switch.h"
#include "vantor/render/log_names.h"
#include "vantor/scene/glyph_gamma.h"

namespace vantor {
namespace {

// Constants and textures are numbered separately, so both can use slot 0.
constexpr uint32_t globals_slot = 0;
constexpr uint32_t sprites_slot = 0;

// Puts the context before the text of an error, as in "Creating DirectX resources: ...", and
// passes a success on untouched.
template <class T>
base::Result<T> in_context(base::Result<T> result, std::string_view context) {
  if (!result) result.error().text = fmt::format("{}: {}", context, result.error().text);
  return result;
}

/// One texel a pixel, like text: no need to mix them.
bool is_pixel_aligned(const MonochromeSprite& sprite) {
  // Comparing floats exactly is right here, since only whole numbers can match. A tile of 12 x 12
  // texels at 10, 20 passes, but the same tile at 10.5, 20 or drawn 12.5 wide does not.
  const auto& [origin, size] = sprite.bounds;
  const DeviceSize& texels = sprite.tile.bounds.size;
  return size == Size{static_cast<float>(texels.width), static_cast<float>(texels.height)} &&
         origin == Point{std::floor(origin.x), std::floor(origin.y)} &&
         sprite.transformation == TransformationMatrix();
}

PassKind pass_kind_of(const SceneBatch& batch) {
  using enum PassKind;
  // Indexed by the position of the type in SceneBatch. The assertion notices a type that was added
  // or removed, but not two that changed places, so this table has to be reordered together with
  // the variant.
  constexpr PassKind kinds[] = {Rest, Quads, Paths, Rest, Sprites, Sprites, Rest, Post, Mesh};
  static_assert(std::size(kinds) == std::variant_size_v<SceneBatch>);
  return kinds[batch.index()];
}

std::string too_large(const Scene& scene) {
  // The names bind by position, so they follow the order of counts(), not that of the message.
  auto [shadows, quads, paths, underlines, mono, poly, surfaces, meshes, regions] = scene.counts();
  return fmt::format(
      "scene too large: {} paths, {} shadows, {} quads, {} underlines, {} mono, {} poly, {} "
      "surfaces",
      paths, shadows, quads, underlines, mono, poly, surfaces);
}

}  // namespace

base::Result<std::unique_ptr<DirectXRenderer>> DirectXRenderer::create(
    GpuDevices devices, const Options& options, std::shared_ptr<GpuAtlas> atlas) {
  if (options.disable_composition)
    base::log(base::LogLevel::Info, renderer_log, "Direct Composition is disabled.");
  // Without composition nothing lies behind the picture to shine through, so its alpha is ignored.
  gpu::AlphaMode alpha_mode =
      options.disable_composition ? gpu::AlphaMode::Ignore : gpu::AlphaMode::Premultiplied;
  auto chain = TRY(in_context(gpu::driver().create_swap_chain(
                                  devices, {.window = options.window, .alpha_mode = alpha_mode}),
                              "Creating DirectX resources"));
  // The constructor is private, which is why make_unique cannot be used.
  std::unique_ptr<DirectXRenderer> renderer(
      new DirectXRenderer(std::move(devices), std::move(chain), std::move(atlas)));
  // This step can fail, which a constructor could not report as a Result. On failure the half-made
  // renderer is destroyed on the way out.
  TRY(in_context(renderer->create_globals(), "Creating DirectX global elements"));
  return renderer;
}

// Members are initialised in the order of their declaration. device_ comes first, so meshes_ can
// use it at the end. The parameter `device` has been moved from by then and must not be used
// there.
DirectXRenderer::DirectXRenderer(GpuDevices device, std::unique_ptr<gpu::SwapChain> swap_chain,
                                 std::shared_ptr<GpuAtlas> atlas)
    : device_(std::move(device)),
      swap_chain_(std::move(swap_chain)),
      atlas_(std::move(atlas)),
      textures_(env_switch("VANTOR_EAGER_WINDOW_TEXTURES")),
      shadows_("shadow_pipeline", sizeof(Shadow), 4, blends::standard,
               {shaders::shadow_vs, shaders::shadow_ps}),
      quads_("quad_pipeline", sizeof(Quad), 64, blends::standard,
             {shaders::rich_quad_vs, shaders::rich_quad_ps}),
      plain_quads_(shaders::plain_quad_vs, shaders::plain_quad_ps),
      rounded_quads_(shaders::rounded_quad_vs, shaders::rounded_quad_ps),
      underlines_("underline_pipeline", sizeof(Underline), 4, blends::standard,
                  {shaders::underline_vs, shaders::underline_ps}),
      glyphs_("monochrome_sprite_pipeline", sizeof(MonochromeSprite), 512, blends::standard,
              {shaders::glyph_vs, shaders::glyph_ps}),
      icons_(shaders::icon_vs, shaders::icon_ps),
      pictures_("polychrome_sprite_pipeline", sizeof(PolychromeSprite), 16, blends::standard,
                {shaders::picture_vs, shaders::picture_ps}),
      meshes_(*device_) {}

base::Result<> DirectXRenderer::create_globals() {
  globals_ = TRY(device_->create_buffer(gpu::Buffer::Use::Constants, sizeof(GlobalParams)));
  linear_sampler_ = TRY(device_->create_sampler(true));
  point_sampler_ = TRY(device_->create_sampler(false));
  // Window textures are made up front only where they are all kept. They start at 1 x 1, like the
  // picture itself.
  if (!textures_.keeps_all()) return {};
  for (WindowTexture which :
       {WindowTexture::PathSamples, WindowTexture::PostReadBack, WindowTexture::Afterglow}) {
    TRY(textures_.use(which, *device_, 1, 1));
  }
  return {};
}

base::Result<> DirectXRenderer::resize(uint32_t width, uint32_t height) {
  // A width or height of 0, as of a minimised window, becomes 1, so there is always a picture to
  // draw into.
  width = std::max(width, 1u);
  height = std::max(height, 1u);
  gpu::Texture& back_buffer = swap_chain_->back_buffer();
  // A missing back buffer counts as a change, so asking for the same size again still tries to
  // make one.
  if (back_buffer && back_buffer.width() == width && back_buffer.height() == height) return {};
  // The passes are told first, so they know of the change even if the swap chain then fails and
  // the function returns early.
  meshes_.forget_size();
  post_.forget_size();
  TRY(in_context(swap_chain_->resize(width, height), "Failed to resize swap chain"));
  return textures_.resize(*device_, width, height);
}

bool DirectXRenderer::composition_is_healthy() const {
  // A window made with composition disabled answers false here, because `create` gave its chain
  // another alpha mode.
  return swap_chain_->back_buffer() &&
         swap_chain_->desc().alpha_mode == gpu::AlphaMode::Premultiplied &&
         device_->removed_reason().has_value();
}

// ---- Drawing ----

base::Result<> DirectXRenderer::set_globals(const FrameTarget& frame) {
  // Read anew for each frame, so a change of the text settings shows in the next one.
  GlyphGammaParams gamma = glyph_gamma_params();
  gpu::Viewport viewport = frame.viewport();
  // `pad` fills the struct up: Direct3D 11 wants the size of a constant buffer to be a multiple of
  // 16 bytes.
  GlobalParams globals{.gamma_ratios = gamma.gamma_ratios,
                       .global_viewport_size = {viewport.width, viewport.height},
                       .grayscale_enhanced_contrast = gamma.grayscale_enhanced_contrast,
                       .pad = 0};
  gpu::Context& context = frame.context();
  TRY(context.write(globals_, std::as_bytes(std::span(&globals, 1))));
  context.set_constants(globals_slot, globals_);
  context.set_samplers(linear_sampler_, point_sampler_);
  return {};
}

base::Result<> DirectXRenderer::draw(const Scene& scene, bool opaque, Instant now, GpuTimer* timer,
                                     PassCounters& counters) {
  FrameTarget frame{*device_, swap_chain_->back_buffer(), textures_, now};
  TRY(set_globals(frame));
  // Black with alpha 0 lets the desktop through where nothing is drawn. An opaque window starts
  // with alpha 1.
  frame.context().clear(frame.back_buffer, {0, 0, 0, opaque ? 1.0f : 0.0f});
  frame.target_window();
  // A picture cleared to opaque black does not count as empty, since glass on it has to mix with
  // the black.
  picture_is_empty_ = !opaque;
  if (timer) timer->mark(frame.context(), PassKind::FrameStart);

  SceneBatches batches = scene.batches();
  while (std::optional<SceneBatch> batch = batches.next()) {
    // Overload resolution does the dispatch, so a new type in SceneBatch needs a `draw` of its own
    // to compile.
    base::Result<> drawn = std::visit([&](auto members) { return draw(frame, members); }, *batch);
    // The first batch that fails ends the frame. Earlier ones are already in the back buffer.
    if (!drawn) return in_context(std::move(drawn), too_large(scene));
    // Set only after the batch, so that the first one still sees an empty picture. It is also set
    // after a batch that drew nothing, which costs some speed but no correctness: the next quads
    // are merely blended.
    picture_is_empty_ = false;
    if (timer) {
      PassKind kind = pass_kind_of(*batch);
      // A mark closes the batch before it. FrameStart gave the first batch its beginning.
      timer->mark(frame.context(), kind);
      ++counters[static_cast<size_t>(kind)];
    }
  }
  return {};
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame, std::span<const Shadow> shadows) {
  return draw_records(frame, shadows_, shadows);
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame, std::span<const Path* const> paths) {
  return paths_.draw(frame, paths);
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame,
                                     std::span<const Underline> underlines) {
  return draw_records(frame, underlines_, underlines);
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame,
                                     std::span<const PolychromeSprite> sprites) {
  // The first tile speaks for the whole batch, so a batch has at least one sprite and its sprites
  // share one texture. If that texture is gone, the batch is skipped and the frame goes on.
  if (!use_atlas(sprites.front().tile)) return {};
  return draw_records(frame, pictures_, sprites);
}

base::Result<> DirectXRenderer::draw(const FrameTarget&, std::span<const Surface>) {
  return {};  // nothing makes pictures for them
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame, const PostRegion* region) {
  return post_.draw(frame, *region);
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame, const Mesh* mesh) {
  return meshes_.draw(frame, *mesh);
}

// Draws the records in one call with the pipeline's own shaders, from record 0 on. Batches that
// change shaders in between do these steps themselves.
template <class T>
base::Result<> DirectXRenderer::draw_records(const FrameTarget& frame, GpuPipeline& pipeline,
                                             std::span<const T> records) {
  TRY(pipeline.upload(frame.device, records, frame.now));
  TRY(pipeline.bind(frame.device));
  frame.context().draw_quads(0, static_cast<uint32_t>(records.size()));
  return {};
}

bool DirectXRenderer::use_atlas(const AtlasTile& tile) {
  const gpu::Texture* texture = atlas_->texture(tile.texture_id);
  // Without a texture the slot keeps what was bound before, so the caller must not draw after a
  // false.
  if (texture) device_->context().set_texture(sprites_slot, texture);
  return texture;
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame, std::span<const Quad> quads) {
  // Large quads may be cut into several pieces. From here on only the pieces count: the runs index
  // into them, not into `quads`.
  quad_pieces_.prepare(quads, picture_is_empty_);
  TRY(quads_.upload(frame.device, quad_pieces_.quads(), frame.now));
  for (const DrawRun& run : quad_pieces_.runs()) {
    auto effort = static_cast<QuadEffort>(run.effort);
    switch (effort) {
      // Opaque and plain pieces share a shader and differ only in blending.
      case QuadEffort::Opaque:
      case QuadEffort::Plain: TRY(quads_.bind(frame.device, plain_quads_)); break;
      case QuadEffort::Rounded: TRY(quads_.bind(frame.device, rounded_quads_)); break;
      case QuadEffort::Rich: TRY(quads_.bind(frame.device)); break;
    }
    // Comes after the bind, so that the pipeline's own blend does not win. Writing without
    // blending gives the same colours where a piece hides everything, and also where it lies on
    // nothing: a premultiplied 0.5 over 0 is 0.5 + 0 x (1 - 0.5) = 0.5.
    if (effort == QuadEffort::Opaque) frame.context().set_blend(std::nullopt);
    frame.context().draw_quads(run.first, run.count);
  }
  return {};
}

base::Result<> DirectXRenderer::draw(const FrameTarget& frame,
                                     std::span<const MonochromeSprite> sprites) {
  if (!use_atlas(sprites.front().tile)) return {};
  // The order matters: DrawRuns lets the higher effort draw the lower one too, so text may be
  // drawn by the icon shader but not the other way round.
  enum Effort : uint8_t { Text, Icon };
  glyph_runs_.clear();
  for (const MonochromeSprite& sprite : sprites) {
    const Size& size = sprite.bounds.size;
    // A glyph of 12 x 12 counts 144 pixels, so 209 of them in a row are needed to reach the 30,000
    // that make a change of shader pay off.
    glyph_runs_.add(is_pixel_aligned(sprite) ? Text : Icon, size.width * size.height);
  }
  // Uploaded once for the batch. The runs then pick their stretch by first and count.
  TRY(glyphs_.upload(frame.device, sprites, frame.now));
  for (const DrawRun& run : glyph_runs_.runs()) {
    TRY(run.effort == Text ? glyphs_.bind(frame.device) : glyphs_.bind(frame.device, icons_));
    frame.context().draw_quads(run.first, run.count);
  }
  return {};
}

}  // namespace vantor
