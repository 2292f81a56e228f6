// The commands of a device, carried out in order. Only the drawing thread uses
// it. State that is set stays set; what a draw doesn't set, it inherits.
//
// Coordinates are Direct3D's: pixels from the top left corner, y downwards,
// depth from 0 to 1, in shaders too.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <thread>
#include <unordered_map>

#include "base/result.h"
#include "platform/gpu/resources.h"

namespace platform::gpu {

struct Color {
  float red = 0;
  float green = 0;
  float blue = 0;
  float alpha = 0;
};

struct Viewport {
  float x = 0;
  float y = 0;
  float width = 0;
  float height = 0;
};

enum class BlendFactor : uint8_t { One, InverseSourceAlpha };

/// How a drawn colour joins the one that is there: source * a + target * b, and the
/// same for their alphas.
struct Blend {
  BlendFactor source;
  BlendFactor target;
  BlendFactor source_alpha;
  BlendFactor target_alpha;
};

class Context {
 public:
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  // ---- Content ----

  /// Room for a buffer's whole new content; draws that were already recorded
  /// keep the old one. Write it all and `unmap` before the next draw.
  base::Result<std::span<std::byte>> map(Buffer& buffer);
  void unmap(Buffer& buffer);
  /// `map`, copy and `unmap` in one. The rest of the buffer becomes undefined.
  base::Result<> write(Buffer& buffer, std::span<const std::byte> content);

  /// Overwrites a part of a texture. `pixels` holds the box's rows without gaps.
  void update(Texture& texture, const Box& box, const void* pixels);
  /// The pixels of a box, row by row without gaps, in `format`'s byte order.
  /// Waits until everything drawn so far is done.
  void read(const Texture& texture, const Box& box, Format format, void* pixels);
  void copy_region(Texture& target, int32_t x, int32_t y, const Texture& source, const Box& box);
  /// Mixes the samples of `source` into `target`, which has the same format and
  /// at least `box`.
  void resolve(Texture& target, const Texture& source, const Box& box);

  void clear(Texture& target, const Color& color);
  void clear(Texture& target, const Color& color, std::span<const Box> boxes);
  /// Sets every depth to 1, the farthest.
  void clear_depth(Texture& target);

  // ---- State ----

  void set_targets(const Texture& color, const Texture* depth = nullptr);
  void set_viewport(const Viewport& viewport);
  void set_program(const Program& program);
  /// Without one, what is drawn replaces what is there.
  void set_blend(const std::optional<Blend>& blend);
  /// Draw only what is nearer or as near, and remember its depth.
  void set_depth_test(bool on);

  // Registers of the shaders: t0 to t7, s0 and s1, and b0 to b3. Records share
  // the numbers of the textures, not their places.
  void set_texture(uint32_t slot, const Texture* texture);
  void set_samplers(const Sampler& first, const Sampler& second);
  void set_records(uint32_t slot, const Buffer& buffer);
  void set_constants(uint32_t slot, const Buffer& buffer);

  /// Forgets every binding, so that nothing is held for the next draw.
  void clear_state();

  // ---- Drawing ----

  /// One rectangle a record: the vertex shader runs for its corners with the
  /// vertex numbers 4 * record to 4 * record + 3, two on top, two below.
  void draw_quads(uint32_t first, uint32_t count);
  void draw_triangles(uint32_t vertices);

  /// Notes when the driver gets here.
  void mark_time(Timestamp& stamp);
  /// In nanoseconds; none until the driver got there. Never waits.
  std::optional<uint64_t> time_of(const Timestamp& stamp);

  /// Hands over what was recorded, without waiting.
  void flush();

 private:
  friend class Device;
  friend class DriverSurface;
  friend class SwapChain;
  explicit Context(Device& device) : device_(device) {}

  /// Makes the OpenGL context current on this thread, which becomes its owner.
  void bind();
  /// False when the surface's window is gone, or the device: that counts as lost from then on,
  /// and commands do nothing.
  bool make_current(void* surface);
  void release();
  bool belongs_here() const;
  uint32_t framebuffer(const Texture* color, const Texture* depth);
  void delete_dropped();

  Device& device_;
  std::thread::id owner_;
  uint32_t vertex_array_ = 0;
  uint32_t quad_indices_ = 0;
  uint32_t indexed_quads_ = 0;
  int clip_distances_ = 0;
  // By the names of the colour and the depth texture.
  std::unordered_map<uint64_t, uint32_t> framebuffers_;
};

}  // namespace platform::gpu
