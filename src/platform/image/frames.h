// The frames of a moving picture, one after the other, each as it is seen:
//
//   std::unique_ptr<FrameReader> frames = TRY(open_frames(file, ImageCodec::Gif));
//   while (auto delay = TRY(frames->next())) show(frames->pixels(), *delay);
//
// A still picture has one.
#pragma once
#include <chrono>
#include <memory>
#include <optional>

#include "platform/image/image.h"

namespace platform {

class FrameReader {
 public:
  virtual ~FrameReader() = default;

  /// Goes on to the next frame, and tells how long it is shown: 0 where the file doesn't say. None
  /// after the last one, with which it stays.
  virtual base::Result<std::optional<std::chrono::milliseconds>> next() = 0;
  /// A copy of the frame, which may be half a gigabyte.
  virtual Pixels pixels() const = 0;
  /// How often the frames are to be shown; none for without end. Known with the first frame.
  virtual std::optional<uint32_t> plays() const = 0;
};

/// GIF and WebP files have frames. The file has to stay as long as its reader.
base::Result<std::unique_ptr<FrameReader>> open_frames(std::span<const uint8_t> file,
                                                       ImageCodec codec,
                                                       const ImageLimits& limits = {});

}  // namespace platform
