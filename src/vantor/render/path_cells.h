// Which parts of the window do the paths of a batch touch? The answer is rough,
// in cells of 16 x 16 pixels: only these are cleared before, and copied after.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/gpu/resources.h"
#include "vantor/scene/primitives.h"

namespace vantor {

class PathCellIndex {
 public:
  /// With `all_touched`, every cell counts as touched from the start.
  void reset(uint32_t width, uint32_t height, bool all_touched);
  /// Notes the triangle between three corners, as far as it lies within `clip`.
  void touch(std::span<const PathVertex, 3> triangle, const Bounds& clip);
  /// After the last triangle: runs of touched cells become rectangles.
  void finish();

  std::span<const platform::gpu::Box> rects() const { return rects_; }
  /// Appends the touched parts of a rectangle.
  void clip_rects(const Bounds& query, std::vector<PathSprite>& output) const;

 private:
  int32_t width_ = 0;
  int32_t height_ = 0;
  size_t columns_ = 0;
  size_t rows_ = 0;
  std::vector<uint8_t> cells_;  // row by row
  std::vector<platform::gpu::Box> rects_;
  std::vector<size_t> row_starts_;  // into rects_, one more than there are rows
};

}  // namespace vantor
