// A graphics device, shaped like Direct3D 11: a Device makes things, its one
// Context draws with them, a SwapChain shows what was drawn.
//
//   auto device = TRY(gpu::driver().create_device(gpu::Adapter::Default));
//   gpu::Texture target = TRY(device->create_texture({.width = 64, .height = 64}));
//   device->context().clear(target, {0, 0, 1, 1});
//
// Any thread may create things. The context belongs to the thread that used it
// first, the one that draws. A device can be lost at any moment (a driver was
// updated, a card unplugged): `removed_reason` then gives an error for good and
// everything made by it is worthless, though still safe to use and to drop.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "platform/gpu/context.h"
#include "platform/gpu/identity.h"
#include "platform/gpu/resources.h"

namespace platform::gpu {

class Display;

class Device : public std::enable_shared_from_this<Device> {
 public:
  ~Device();
  const Identity& identity() const { return identity_; }

  base::Result<Buffer> create_buffer(Buffer::Use use, uint32_t bytes);
  /// The content is undefined until something is written or drawn.
  base::Result<Texture> create_texture(const TextureDesc& desc);
  /// Takes the nearest texel, or mixes the four around the point; repeats beyond the edges.
  base::Result<Sampler> create_sampler(bool linear);
  /// From sources that compile_shaders.py made.
  base::Result<Program> create_program(std::string_view vertex_shader,
                                       std::string_view pixel_shader);
  /// Can textures of this format have that many samples?
  bool offers_samples(Format format, uint32_t samples);

  /// An error once the device is lost. Costs one atomic read.
  base::Result<> removed_reason() const;
  /// For tests: the device behaves as if its card had been unplugged.
  void lose() { lost_ = true; }

  Context& context() { return context_; }
  /// For the files of this folder.
  Display& display() const { return *display_; }

 private:
  friend class Context;
  friend class Driver;
  friend class Object;
  friend class SwapChain;
  class CreationScope;

  static base::Result<std::shared_ptr<Device>> create(std::shared_ptr<Display> display);
  /// Marks the device as lost, because the driver doesn't let us use it any more.
  void lose_for(int egl_error);
  Device(std::shared_ptr<Display> display, void* main_context);

  std::shared_ptr<Display> display_;
  Identity identity_;
  std::atomic<bool> lost_ = false;

  // OpenGL draws only on the thread that has a context current. Threads other
  // than the drawing one create things through a second context of the same
  // group, one thread at a time.
  void* main_context_;
  void* loader_context_ = nullptr;  // made when it is first needed
  std::mutex loader_lock_;

  // Names that were dropped on any thread; the drawing thread deletes them.
  std::mutex dropped_lock_;
  std::vector<std::pair<Object::Kind, uint32_t>> dropped_;

  Context context_;
};

}  // namespace platform::gpu
