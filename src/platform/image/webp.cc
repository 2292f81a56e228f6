/*
 * Reads WebP files frame by frame through libwebp's animation decoder, which gives whole canvases
 * in RGBA. A still picture goes the same way as an animation of one frame, so decoding one just
 * opens the file and takes the first frame. A reader must be opened before frames are asked for,
 * and a frame must have been read before its pixels are.
 */
#include <webp/decode.h>
#include <webp/demux.h>

#include <memory>
#include <utility>

#include "platform/image/codecs.h"

namespace platform {
namespace {

std::unexpected<base::Error> webp_failure() {
  return base::fail(base::ErrorKind::InvalidData, "WebP: the file is broken or incomplete");
}

struct CloseWebp {
  void operator()(WebPDemuxer* file) const { WebPDemuxDelete(file); }
  void operator()(WebPAnimDecoder* file) const { WebPAnimDecoderDelete(file); }
};

class WebpFrames final : public FrameReader {
 public:
  /// Checks the size before the library takes memory for the picture.
  base::Result<> open(FileBytes file, const ImageLimits& limits) {
    // This only points to the bytes. The decoder goes on reading them for each frame, so the
    // file's memory must outlive the reader.
    WebPData data{file.data(), file.size()};
    std::unique_ptr<WebPDemuxer, CloseWebp> demuxer(WebPDemux(&data));
    if (!demuxer) return webp_failure();
    TRY(check_size(WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_WIDTH),
                   WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_HEIGHT), limits));
    decoder_.reset(WebPAnimDecoderNew(&data, nullptr));
    if (!decoder_ || !WebPAnimDecoderGetInfo(decoder_.get(), &info_)) return webp_failure();
    return {};
  }

  base::Result<std::optional<std::chrono::milliseconds>> next() override {
    if (!WebPAnimDecoderHasMoreFrames(decoder_.get())) return std::nullopt;
    int end = 0;
    if (!WebPAnimDecoderGetNext(decoder_.get(), &rgba_, &end)) return webp_failure();
    // The library tells when a frame ends, counted from the start of the animation. Ends of 100
    // and 250 thus become durations of 100 and 150.
    return std::chrono::milliseconds(end - std::exchange(last_end_, end));
  }

  // Copies the canvas, because the decoder draws the next frame into the same memory. Needs a
  // successful next() before it, since there is no canvas until then.
  Pixels pixels() const override {
    const size_t size = size_t{4} * info_.canvas_width * info_.canvas_height;
    return {info_.canvas_width, info_.canvas_height, {rgba_, rgba_ + size}};
  }

  std::optional<uint32_t> plays() const override {
    // A loop count of 0 means endless in WebP, which is told here as no number.
    return info_.loop_count == 0 ? std::nullopt : std::optional(info_.loop_count);
  }

 private:
  std::unique_ptr<WebPAnimDecoder, CloseWebp> decoder_;
  WebPAnimInfo info_{};
  uint8_t* rgba_ = nullptr;  // the decoder's own
  int last_end_ = 0;
};

}  // namespace

base::Result<std::unique_ptr<FrameReader>> open_webp_frames(FileBytes file,
                                                            const ImageLimits& limits) {
  auto frames = std::make_unique<WebpFrames>();
  TRY(frames->open(file, limits));
  return frames;
}

base::Result<Pixels> decode_webp(FileBytes file, const ImageLimits& limits) {
  auto frames = TRY(open_webp_frames(file, limits));
  // No error but also no frame: a file without any picture is a failure here.
  if (!TRY(frames->next())) return webp_failure();
  return frames->pixels();
}

}  // namespace platform
