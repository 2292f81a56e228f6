/*
 * Marks the 16 x 16 cells that triangles touch, then turns them into rectangles. The order is
 * reset, touch for each triangle, finish, and then rects or clip_rects, which read what finish
 * built. Cells hold 0 or 1; finish joins neighbours within a row but not across rows, so rects_ is
 * sorted by row and free of overlap, and row_starts_ leads straight to the rectangles of a row.
 */
#include "vantor/render/path_cells.h"

#include <algorithm>
#include <cmath>

#include "vantor/render/pixel_box.h"

namespace vantor {
namespace {

constexpr size_t cell = 16;

size_t cells_up_to(int32_t pixel) {
  return (static_cast<size_t>(pixel) + cell - 1) / cell;
}

}  // namespace

void PathCellIndex::reset(uint32_t width, uint32_t height, bool all_touched) {
  width_ = static_cast<int32_t>(width);
  height_ = static_cast<int32_t>(height);
  columns_ = cells_up_to(width_);
  rows_ = cells_up_to(height_);
  cells_.assign(columns_ * rows_, all_touched ? 1 : 0);
}

void PathCellIndex::touch(std::span<const PathVertex, 3> triangle, const Bounds& clip) {
  // fmin and fmax pass over what is no number.
  Point near{INFINITY, INFINITY};
  Point far{-INFINITY, -INFINITY};
  for (const PathVertex& vertex : triangle) {
    auto [x, y] = vertex.xy_position;
    if (!std::isfinite(x) || !std::isfinite(y)) continue;
    near = {std::fmin(near.x, x), std::fmin(near.y, y)};
    far = {std::fmax(far.x, x), std::fmax(far.y, y)};
  }
  Bounds touched = Bounds::from_corners(near, far);
  // Without a finite corner far.x is still minus infinity. Testing x is enough, as both
  // coordinates are set together.
  if (!(far.x >= near.x)) return;
  touched = touched.intersect(clip);
  if (touched.is_empty()) return;
  // Takes the bounding box, not the exact shape, with a pixel of margin: x from 20 to 30 becomes
  // 19 to 31, so below first = 1 and count = 2 - 1.
  platform::gpu::Box box =
      touched_pixels(touched, 1, static_cast<uint32_t>(width_), static_cast<uint32_t>(height_));
  if (box.is_empty()) return;
  size_t first = static_cast<size_t>(box.left) / cell;
  size_t count = cells_up_to(box.right) - first;
  for (size_t row = static_cast<size_t>(box.top) / cell; row < cells_up_to(box.bottom); ++row)
    std::fill_n(cells_.begin() + static_cast<ptrdiff_t>(row * columns_ + first), count, 1);
}

void PathCellIndex::finish() {
  rects_.clear();
  row_starts_.clear();
  for (size_t row = 0; row < rows_; ++row) {
    row_starts_.push_back(rects_.size());
    auto start = cells_.begin() + static_cast<ptrdiff_t>(row * columns_);
    auto end = start + static_cast<ptrdiff_t>(columns_);
    auto top = static_cast<int32_t>(row * cell);
    int32_t bottom = std::min(height_, top + static_cast<int32_t>(cell));
    for (auto run = std::find(start, end, 1); run != end; run = std::find(run, end, 1)) {
      auto run_end = std::find(run, end, 0);
      auto pixel = [&](auto at) { return static_cast<int32_t>(at - start) * 16; };
      // The last column may be a partial one: in a window 100 wide, a run through the seventh cell
      // ends at 100, not 112.
      rects_.push_back({pixel(run), top, std::min(width_, pixel(run_end)), bottom});
      run = run_end;
    }
  }
  // Closes the last row, so that row_starts_[end_row] can be read when end_row equals rows_.
  row_starts_.push_back(rects_.size());
}

void PathCellIndex::clip_rects(const Bounds& query, std::vector<PathSprite>& output) const {
  if (query.is_empty() || rows_ == 0) return;
  auto height = static_cast<uint32_t>(height_);
  size_t first_row = static_cast<size_t>(whole_within(query.top(), height)) / cell;
  // The end is exclusive: a query from 30 to 31 gives first_row = 1 and end_row = 2, so one row is
  // searched.
  size_t end_row = cells_up_to(whole_within(std::ceil(query.bottom()), height));
  if (first_row >= end_row) return;
  for (size_t i = row_starts_[first_row]; i < row_starts_[end_row]; ++i) {
    const platform::gpu::Box& rect = rects_[i];
    float left = std::max(query.left(), static_cast<float>(rect.left));
    float top = std::max(query.top(), static_cast<float>(rect.top));
    float right = std::min(query.right(), static_cast<float>(rect.right));
    float bottom = std::min(query.bottom(), static_cast<float>(rect.bottom));
    if (left < right && top < bottom) output.push_back({{left, top, right, bottom}});
  }
}

}  // namespace vantor
