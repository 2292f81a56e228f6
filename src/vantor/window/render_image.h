// A picture that can be painted: its pixels, one frame or several. Windows that have painted it
// free its place on the GPU when it is gone.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "vantor/platform/sprite_atlas.h"

namespace vantor {

class RenderImage : public std::enable_shared_from_this<RenderImage> {
 public:
  /// Each frame's pixels are blue, green, red and alpha, row by row.
  static std::shared_ptr<const RenderImage> create(std::vector<AtlasPicture> frames) {
    return std::shared_ptr<const RenderImage>(new RenderImage(std::move(frames)));
  }

  /// For films: takes over the place on the GPU of one that isn't painted any more.
  static std::shared_ptr<const RenderImage> create_after(const RenderImage& last,
                                                         std::vector<AtlasPicture> frames) {
    return std::shared_ptr<const RenderImage>(
        new RenderImage(std::move(frames), last.id_, last.version_ + 1));
  }

  /// No two images of the program have the same one, except for those of one film.
  uint64_t id() const { return id_; }
  /// Counts the images of one film, from 0.
  uint64_t version() const { return version_; }
  const std::vector<AtlasPicture>& frames() const { return frames_; }

 private:
  explicit RenderImage(std::vector<AtlasPicture> frames,
                       uint64_t id = next_id_.fetch_add(1, std::memory_order_relaxed),
                       uint64_t version = 0)
      : id_(id), version_(version), frames_(std::move(frames)) {}

  static inline std::atomic<uint64_t> next_id_ = 1;
  const uint64_t id_;
  const uint64_t version_;
  const std::vector<AtlasPicture> frames_;
};

}  // namespace vantor
