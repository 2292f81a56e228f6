// Characters that have to meet their neighbours without a gap: lines and boxes, blocks,
// dots, the wedges of status lines. No font knows how large the cells are, so these are
// drawn for them, pixel by pixel. The patterns of underlines are drawn the same way.
#pragma once
#include <cstdint>
#include <vector>

namespace corvel {

bool has_cell_shape(char32_t character);

// Shapes that no character stands for.
inline constexpr char32_t curly_underline = 0x110000;
inline constexpr char32_t dotted_underline = 0x110001;
inline constexpr char32_t dashed_underline = 0x110002;

/// In device pixels.
struct CellShapeSize {
  int width = 0;
  int height = 0;
  /// How thick a thin line is.
  int line = 1;
  /// The upper edge of underlines, from the top.
  int underline = 0;
  friend bool operator==(const CellShapeSize&, const CellShapeSize&) = default;
};

/// How far each pixel is covered, row by row. Empty for other characters.
std::vector<uint8_t> draw_cell_shape(char32_t character, const CellShapeSize& size);

}  // namespace corvel
