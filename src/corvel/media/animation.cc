// GIF and WebP files, whose frames say themselves how long they last.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvel/media/open_media.h"
#include "corvel/media/picture.h"
#include "corvel/media/playback.h"
#include "platform/image/frames.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::ImageCodec;

namespace {

/// Frames one after the other; to go back means to begin again.
class Animation {
 public:
  // Only borrows the file's bytes and the viewer, so both must outlive it. There is no reader
  // before `open()`, nor after `close()`, and `plays`, `next` and `pixels` need one.
  Animation(std::span<const uint8_t> file, ImageCodec codec, const RegisteredChild& viewer)
      : file_(file), codec_(codec), viewer_(viewer) {}

  std::string_view name() const { return codec_ == ImageCodec::Gif ? "GIF" : "WebP"; }
  std::optional<uint32_t> plays() const { return reader_->plays(); }

  Result<> open() {
    // Lets go of the old reader first, so that two of them never hold frames at the same time.
    close();
    auto reader = platform::open_frames(file_, codec_, picture_limits);
    if (!reader && reader.error().kind == ErrorKind::TooLarge && codec_ == ImageCodec::Webp) {
      return base::fail(ErrorKind::TooLarge,
                        "WebP image exceeds decode limits: " + reader.error().text);
    }
    if (!reader) return failure(reader.error());
    reader_ = *std::move(reader);
    next_index_ = 0;
    return {};
  }

  /// Frees the memory that the frames take, which may be much.
  void close() { reader_.reset(); }

  /// How long the frame is shown; none after the last one.
  Result<std::optional<std::chrono::milliseconds>> next() {
    // Asked before each frame, so that even a long `count()` or `go_to()` ends soon after the
    // viewer is closed.
    if (viewer_.is_closed()) return viewer_closed();
    auto delay = reader_->next();
    if (!delay) return failure(delay.error());
    // The end of the file does not count, so after it `next_index_` is the number of frames.
    if (*delay) ++next_index_;
    return delay;
  }
  platform::Pixels pixels() const { return reader_->pixels(); }

  /// Makes `index` the next one, or as near to it as there are frames.
  Result<> go_to(uint64_t index) {
    // With 5 as the next index, going to 2 opens the file again and decodes frames 0 and 1, while
    // going to 8 decodes 5, 6 and 7. Either way `next()` then gives the wanted frame.
    if (index < next_index_) TRY(open());
    while (next_index_ < index && TRY(next())) {
    }
    return {};
  }
  /// How many frames there are.
  Result<uint64_t> count() {
    // Decodes all that is left and stays at the end, so a following `go_to` to an earlier frame
    // begins again from the start.
    while (TRY(next())) {
    }
    return next_index_;
  }
  uint64_t next_index() const { return next_index_; }

 private:
  std::unexpected<base::Error> failure(const base::Error& error) const {
    return base::fail(error.kind,
                      fmt::format("A {} frame could not be decoded: {}", name(), error.text));
  }

  const std::span<const uint8_t> file_;
  const ImageCodec codec_;
  const RegisteredChild& viewer_;
  std::unique_ptr<platform::FrameReader> reader_;
  uint64_t next_index_ = 0;
};

}  // namespace

// Has no successful end of its own: it runs until a step fails, which includes the viewer being
// closed.
static Result<> play_frames(Animation& animation, Playback& playback) {
  while (true) {
    // Taken before `next()` moves on, so it is the index of the frame about to be shown, or the
    // number of frames when there is none left.
    const uint64_t index = animation.next_index();
    const std::optional<std::chrono::milliseconds> delay = TRY(animation.next());
    PlaybackStep step;
    if (delay) {
      constexpr std::chrono::milliseconds shortest(16);
      MediaFrame shown;
      shown.sizes.push_back(to_media_pixels(animation.pixels()));
      TRY(playback.show(std::move(shown)));
      // A frame that claims to last 0 ms gets 16 ms, or the loop would run through such frames
      // without a pause.
      step = TRY(playback.pace_frame(index, delay->count() == 0 ? shortest : *delay));
    } else {
      step = TRY(playback.finish_stream(index));
    }
    if (step.kind == PlaybackStep::Kind::GoToFraction) {
      // A fraction can be resolved only when the number of frames is known. With 11 frames `last`
      // is 10, so 0.5 leads to frame 5 and 1.0 to frame 10. The step then becomes a `GoToFrame`
      // and is carried out below.
      const uint64_t last = TRY(animation.count()) - 1;
      playback.set_total(last + 1);
      const double target =
          std::round(static_cast<double>(last) * std::clamp(step.fraction, 0.0f, 1.0f));
      step = {.kind = PlaybackStep::Kind::GoToFrame, .target = static_cast<uint64_t>(target)};
    }
    if (step.kind == PlaybackStep::Kind::GoToFrame) TRY(animation.go_to(step.target));
  }
}

Result<> play_animation(const MediaSource& source, ImageCodec codec, ViewerChannels viewer) {
  // Keeps the slot alive for as long as `animation` refers to it.
  const std::shared_ptr<RegisteredChild> slot = viewer.slot;
  const std::string_view bytes = source.input.bytes;
  Animation animation({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, codec, *slot);
  TRY(animation.open());
  if (!TRY(animation.next()))
    return base::fail(ErrorKind::InvalidData,
                      fmt::format("This {} has no frames.", animation.name()));
  // Whether there is a second frame decides between a still picture and an animation.
  const bool is_animated = TRY(animation.next()).has_value();
  const std::string kind = fmt::format("{}{}", is_animated ? "Animated " : "", animation.name());
  const std::optional<uint32_t> plays = animation.plays();
  platform::Pixels pixels = animation.pixels();
  animation.close();
  TRY(send_viewer_event(viewer,
                        MediaInfo{describe_picture(kind, pixels, source.size), is_animated}));
  if (!is_animated) return send_viewer_event(viewer, still_frame(std::move(pixels)));
  pixels = {};  // they are decoded anew

  PlaybackState state;
  state.looping = plays != 1;
  // `plays` includes the first run and the limit only the repeats: 3 plays give 2. A 0 is raised
  // to 1 first, as the unsigned subtraction would wrap around.
  if (plays) state.loop_limit = std::max(*plays, 1u) - 1;
  Playback playback(std::move(viewer.events), std::move(viewer.commands), std::move(state));
  TRY(animation.open());
  return play_frames(animation, playback);
}

}  // namespace corvel
