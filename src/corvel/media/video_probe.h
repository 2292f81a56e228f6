// What has to be known of a film before it can be shown.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/media/decoder.h"

namespace corvel {

struct VideoProbe {
  /// As it is shown: a film that was taken upright is higher than wide.
  uint32_t width = 0;
  uint32_t height = 0;
  /// How long one frame is shown.
  std::chrono::nanoseconds interval{};
  /// Frames and the seconds that they take, as in "30000/1001".
  std::string rate;
  std::optional<double> seconds;
  bool has_audio = false;

  std::optional<uint64_t> frame_count() const;
};

base::Result<VideoProbe> probe_video(std::shared_ptr<RegisteredChild> slot,
                                     const std::string& ffprobe, const DecoderInput& input);
/// What `ffprobe` writes.
base::Result<VideoProbe> read_probe(std::string_view json);

}  // namespace corvel
