// The large textures that only paths and glass need. A window makes each when it
// first draws with it and lets it go when no frame has used it for ten seconds.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/result.h"
#include "platform/gpu/device.h"
#include "vantor/platform/dispatcher.h"

namespace vantor {

namespace gpu = platform::gpu;

enum class WindowTexture : uint8_t { PathSamples, PostReadBack, Afterglow, Bloom };

class WindowTextures {
 public:
  /// With `keep_all`, nothing is let go.
  explicit WindowTextures(bool keep_all) : keep_all_(keep_all) {}
  bool keeps_all() const { return keep_all_; }

  /// The texture, made for a window of that size where it is missing.
  base::Result<gpu::Texture*> use(WindowTexture which, gpu::Device& device, uint32_t width,
                                  uint32_t height);

  /// Makes those that exist anew for another size of the window. After a failure some are missing.
  base::Result<> resize(gpu::Device& device, uint32_t width, uint32_t height);
  /// Once a frame, after it was drawn.
  void release_idle(Instant now);

  bool exists(WindowTexture which) const { return static_cast<bool>(slot(which).texture); }

 private:
  struct Slot {
    gpu::Texture texture;
    std::optional<Instant> last_use;
    bool used_this_frame = false;
  };

  const Slot& slot(WindowTexture which) const { return slots_[static_cast<size_t>(which)]; }

  std::array<Slot, 4> slots_;
  bool keep_all_;
};

}  // namespace vantor
