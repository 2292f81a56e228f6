// The pictures of cell shapes on the GPU (see cell_shapes.h).
#pragma once
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "corvel/screen/cell_shapes.h"
#include "vantor/platform/sprite_atlas.h"

namespace corvel {

class ShapeTiles {
 public:
  /// None for a character that has no shape, or when there is no room for it.
  std::optional<vantor::AtlasTile> find(char32_t character, const CellShapeSize& size,
                                        vantor::SpriteAtlas& atlas);

 private:
  // Rows differ by a pixel in height.
  struct Tiles {
    CellShapeSize size;
    std::unordered_map<char32_t, std::optional<vantor::AtlasTile>> by_character;
  };
  Tiles& tiles_of(const CellShapeSize& size);

  uint64_t generation_ = 0;
  Tiles tiles_[2];
  std::size_t last_ = 0;
};

}  // namespace corvel
