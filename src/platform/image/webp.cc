#include <webp/decode.h>
#include <webp/demux.h>

#include <memory>

#include "platform/image/codecs.h"

namespace platform {
namespace {

struct Close {
  void operator()(WebPDemuxer* file) const { WebPDemuxDelete(file); }
};

/// The library's part that finds the frames; it takes still pictures too.
struct FirstFrame : WebPIterator {
  explicit FirstFrame(const WebPDemuxer* file)
      : WebPIterator{}, found(WebPDemuxGetFrame(file, 1, this)) {}
  ~FirstFrame() { WebPDemuxReleaseIterator(this); }
  FirstFrame(const FirstFrame&) = delete;
  FirstFrame& operator=(const FirstFrame&) = delete;
  bool found;
};

}  // namespace

base::Result<Pixels> decode_webp(FileBytes file, const ImageLimits& limits) {
  auto failure = [] {
    return base::fail(base::ErrorKind::InvalidData, "WebP: the file is broken or incomplete");
  };
  WebPData data{file.data(), file.size()};
  std::unique_ptr<WebPDemuxer, Close> demuxer(WebPDemux(&data));
  if (!demuxer) return failure();
  Pixels pixels = TRY(blank_pixels(WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_WIDTH),
                                   WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_HEIGHT), limits));
  FirstFrame frame(demuxer.get());
  if (!frame.found) return failure();
  // The frame may cover a part of the picture only; it lies within it.
  size_t row = size_t{4} * pixels.width;
  size_t start =
      static_cast<size_t>(frame.y_offset) * row + static_cast<size_t>(frame.x_offset) * 4;
  if (!WebPDecodeRGBAInto(frame.fragment.bytes, frame.fragment.size, pixels.rgba.data() + start,
                          pixels.rgba.size() - start, static_cast<int>(row))) {
    return failure();
  }
  return pixels;
}

}  // namespace platform
