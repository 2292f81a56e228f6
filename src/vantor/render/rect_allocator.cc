/*
 * Packs rectangles into shelves stacked from the top, each cut from the left into buckets that
 * fill from left to right. allocate() tries the shelves that suit the height, then opens a new one
 * below the last. free() just counts down in the bucket; its space can be used again when the
 * count reaches 0, and empty buckets and shelves at the end are removed.
 */
#include "vantor/render/rect_allocator.h"

#include <algorithm>

namespace vantor {
namespace {

constexpr int32_t bucket_width = 128;

/// Shelves come in steps, so that rectangles of almost one height share them.
int32_t shelf_height(int32_t height) {
  // 30 becomes 32, 33 becomes 48 and 130 becomes 192.
  int32_t step = height <= 32 ? 4 : height <= 128 ? 16 : 64;
  return (height + step - 1) / step * step;
}

}  // namespace

std::optional<DeviceBounds> RectAllocator::allocate(DeviceSize size) {
  if (size.width <= 0 || size.height <= 0 || size.width > size_.width) return std::nullopt;
  int32_t wanted = shelf_height(size.height);
  for (Shelf& shelf : shelves_) {
    // An empty shelf takes what fills at least half of it.
    bool fits = shelf.height == wanted ||
                (shelf.buckets.empty() && shelf.height > wanted && shelf.height <= 2 * wanted);
    if (!fits) continue;
    if (auto rect = place_in(shelf, size)) return rect;
  }
  int32_t top = shelves_.empty() ? 0 : shelves_.back().y + shelves_.back().height;
  int32_t room = size_.height - top;
  // Compares the real height, not the rounded one, so the last shelf may be lower than its step:
  // with 40 left, a height of 33 gets a shelf of 40.
  if (size.height > room) return std::nullopt;
  shelves_.push_back({top, std::min(wanted, room), {}});
  // Finds room for certain: the shelf is empty, and the width was checked at the top.
  return place_in(shelves_.back(), size);
}

std::optional<DeviceBounds> RectAllocator::place(Shelf& shelf, Bucket& bucket, DeviceSize size) {
  if (bucket.width - bucket.filled < size.width) return std::nullopt;
  DeviceBounds rect{{bucket.x + bucket.filled, shelf.y}, size};
  bucket.filled += size.width;
  ++bucket.live;
  return rect;
}

std::optional<DeviceBounds> RectAllocator::place_in(Shelf& shelf, DeviceSize size) {
  for (Bucket& bucket : shelf.buckets) {
    if (auto rect = place(shelf, bucket, size)) return rect;
  }
  int32_t x = shelf.buckets.empty() ? 0 : shelf.buckets.back().x + shelf.buckets.back().width;
  int32_t room = size_.width - x;
  if (size.width > room) return std::nullopt;
  // Wide rectangles get a bucket of their own width, and the last bucket takes what is left. In a
  // width of 300, narrow ones lead to buckets of 128, 128 and 44.
  shelf.buckets.push_back({x, std::min(std::max(size.width, bucket_width), room)});
  return place(shelf, shelf.buckets.back(), size);
}

void RectAllocator::free(const DeviceBounds& rect) {
  // The rectangle must be one that is still allocated. Its y is that of its shelf, as place() put
  // it there, and its x lies in just one bucket.
  auto shelf = std::ranges::find(shelves_, rect.origin.y, &Shelf::y);
  auto bucket = std::ranges::find_if(shelf->buckets, [&](const Bucket& bucket) {
    return rect.origin.x >= bucket.x && rect.origin.x < bucket.x + bucket.width;
  });
  // Until the last one goes, the gap stays unused, since `filled` only says where the next
  // rectangle starts.
  if (--bucket->live > 0) return;
  bucket->filled = 0;
  // What is empty at the end can be cut anew.
  while (!shelf->buckets.empty() && shelf->buckets.back().live == 0) shelf->buckets.pop_back();
  while (!shelves_.empty() && shelves_.back().buckets.empty()) shelves_.pop_back();
}

}  // namespace vantor
