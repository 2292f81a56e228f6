// Finds room for small rectangles in a large one. They stand side by side in
// shelves of about their height; a shelf is cut into buckets, and a bucket can
// be filled again when everything in it was freed.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "vantor/values/geometry.h"

namespace vantor {

class RectAllocator {
 public:
  explicit RectAllocator(DeviceSize size) : size_(size) {}

  std::optional<DeviceBounds> allocate(DeviceSize size);
  /// Takes back what `allocate` gave, once.
  void free(const DeviceBounds& rect);

 private:
  struct Bucket {
    int32_t x = 0;
    int32_t width = 0;
    int32_t filled = 0;
    uint32_t live = 0;
  };
  struct Shelf {
    int32_t y = 0;
    int32_t height = 0;
    std::vector<Bucket> buckets;
  };

  static std::optional<DeviceBounds> place(Shelf& shelf, Bucket& bucket, DeviceSize size);
  std::optional<DeviceBounds> place_in(Shelf& shelf, DeviceSize size);

  DeviceSize size_;
  std::vector<Shelf> shelves_;  // from the top down, without gaps
};

}  // namespace vantor
