// A window's sprites on the GPU: glyphs and icons in textures with one byte a
// pixel, emoji and images in textures with four. Main thread only.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "vantor/platform/sprite_atlas.h"
#include "vantor/render/gpu_devices.h"
#include "vantor/render/rect_allocator.h"

namespace vantor {

class GpuAtlas : public SpriteAtlas {
 public:
  explicit GpuAtlas(GpuDevices device) : device_(std::move(device)) {}

  base::Result<std::optional<AtlasTile>> get_or_insert_with(const AtlasKey& key,
                                                            const Build& build) override;
  void remove(const AtlasKey& key) override;
  uint64_t generation() const override { return generation_; }
  base::Result<bool> update(const AtlasKey& key, DeviceSize size,
                            std::span<const uint8_t> bytes) override;

  /// None where the tiles of that texture are void: they were removed, or the device
  /// was lost, after a scene was painted that still shows them.
  const gpu::Texture* texture(AtlasTextureId id) const;
  /// Goes on with another device: all tiles are void.
  void handle_device_lost(GpuDevices device);

 private:
  struct Sheet {
    gpu::Texture texture;
    RectAllocator room;
    uint32_t live_tiles = 0;
  };
  using Sheets = std::vector<std::optional<Sheet>>;  // freed ones leave a gap

  Sheets& sheets(AtlasTextureKind kind) { return sheets_[static_cast<size_t>(kind)]; }
  base::Result<AtlasTile> allocate(AtlasTextureKind kind, DeviceSize size);
  void upload(const AtlasTile& tile, std::span<const uint8_t> bytes);

  GpuDevices device_;
  std::array<Sheets, 2> sheets_;
  std::unordered_map<AtlasKey, AtlasTile> tiles_;
  uint32_t next_tile_id_ = 1;
  uint64_t generation_ = 0;
};

}  // namespace vantor
