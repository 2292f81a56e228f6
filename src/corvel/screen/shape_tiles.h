// The pictures of cell shapes on the GPU (see cell_shapes.h). The window has them, and frees
// those of a size that it no longer shows; here they are found faster.
#pragma once
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "corvel/screen/cell_shapes.h"
#include "vantor/window/window.h"

namespace corvel {

class ShapeTiles {
 public:
  /// None for a character that has no shape, or when there is no room for it.
  std::optional<vantor::AtlasTile> find(char32_t character, const CellShapeSize& size,
                                        vantor::Window& window);

 private:
  // Rows differ by a pixel in height.
  struct Tiles {
    CellShapeSize size;
    std::unordered_map<char32_t, std::optional<vantor::AtlasTile>> by_character;
  };
  Tiles& tiles_of(const CellShapeSize& size);

  uint64_t epoch_ = 0;
  Tiles tiles_[2];
  std::size_t last_ = 0;
};

}  // namespace corvel
