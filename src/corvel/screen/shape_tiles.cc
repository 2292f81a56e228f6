/*
 * Remembers the window's atlas tiles for the two cell sizes used last, including the answer none,
 * and draws a shape when the window asks for its picture.
 */
#include "corvel/screen/shape_tiles.h"

#include <utility>

#include "vantor/platform/log_error.h"

namespace corvel {
namespace {

vantor::MaskKey key_of(char32_t character, const CellShapeSize& size) {
  auto bits = [](int value, int shift) { return static_cast<uint64_t>(value) << shift; };
  // Characters need 21 bits; width and height get 14 each, so a width of 16384 would run into the
  // height.
  return {.id = character | bits(size.width, 21) | bits(size.height, 35) | bits(size.line, 49),
          .kind = static_cast<uint32_t>(size.underline)};
}

}  // namespace

ShapeTiles::Tiles& ShapeTiles::tiles_of(const CellShapeSize& size) {
  // Rows of 17 and 18 pixels in turn both stay known; a third size replaces the one not used last.
  if (tiles_[last_].size == size) return tiles_[last_];
  last_ = 1 - last_;
  if (tiles_[last_].size != size) tiles_[last_] = {size, {}};
  return tiles_[last_];
}

std::optional<vantor::AtlasTile> ShapeTiles::find(char32_t character, const CellShapeSize& size,
                                                  vantor::Window& window) {
  // Tiles kept under an older epoch must go before the lookup, which would return them unchecked.
  if (std::exchange(epoch_, window.mask_epoch()) != window.mask_epoch()) {
    for (Tiles& tiles : tiles_) tiles.by_character.clear();
  }
  auto [known, is_new] = tiles_of(size).by_character.try_emplace(character);
  if (!is_new) return known->second;
  auto tile = window.find_mask(
      key_of(character, size), [&]() -> base::Result<std::optional<vantor::AtlasPicture>> {
        std::vector<uint8_t> pixels = draw_cell_shape(character, size);
        if (pixels.empty()) return std::nullopt;
        return vantor::AtlasPicture{{size.width, size.height}, std::move(pixels)};
      });
  vantor::log_error_with_module(tile);
  if (tile) known->second = *tile;
  return known->second;
}

}  // namespace corvel
