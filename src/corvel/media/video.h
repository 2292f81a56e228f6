// The parts of playing a film that are plain decisions.
#pragma once
#include <cstdint>
#include <string>

#include "corvel/media/media_player.h"
#include "corvel/media/video_probe.h"

namespace corvel {

struct FrameSize {
  uint32_t width = 0;
  uint32_t height = 0;
  size_t bytes() const { return size_t{4} * width * height; }
};

/// How large the film is shown in the place that there is. It is never enlarged.
FrameSize fit_video(const VideoProbe& probe, const MediaSource& source);
/// "Video  ·  1280 × 720  ·  20.0 s  ·  4.2 MiB (4321000 bytes)"
std::string describe_video(const VideoProbe& probe, uint64_t file_size);

}  // namespace corvel
