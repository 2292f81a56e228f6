// A window's pictures on the GPU: glyphs, icons and images are drawn once and
// then found by their key.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "base/result.h"
#include "vantor/values/atlas.h"

namespace vantor {

struct AtlasPicture {
  DeviceSize size;
  std::vector<uint8_t> bytes;
};

class SpriteAtlas {
 public:
  /// Makes the pixels of a key that is new. It may answer without a picture; it
  /// must not use the atlas.
  using Build = std::function<base::Result<std::optional<AtlasPicture>>()>;

  virtual ~SpriteAtlas() = default;

  /// The tile of the key. None when `build` gave no picture; its error comes back unchanged.
  virtual base::Result<std::optional<AtlasTile>> get_or_insert_with(const AtlasKey& key,
                                                                    const Build& build) = 0;
  /// Frees the key's tile. An unknown key is ignored.
  virtual void remove(const AtlasKey& key) = 0;
  /// Another number than before: all tiles given out are void.
  virtual uint64_t generation() const = 0;
  /// Overwrites a tile's pixels; false where the key has no tile of that size.
  virtual base::Result<bool> update(const AtlasKey& key, DeviceSize size,
                                    std::span<const uint8_t> bytes) = 0;
};

}  // namespace vantor
