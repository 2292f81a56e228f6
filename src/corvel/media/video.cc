/*
 * Plays a film by running ffmpeg as a child that writes raw frames into a pipe. play_video()
 * probes the file, describes it to the viewer and gives everything to VideoLoop. Each round of
 * run() starts one decoder at a frame, then reads, shows and paces frames until the user jumps or
 * they run out, and gets the frame for the next round. Frame numbers count from the start of the
 * film, whichever decoder made them.
 */
#include "corvel/media/video.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvel/files/file_class.h"
#include "corvel/media/find_program.h"
#include "corvel/media/open_media.h"
#include "corvel/media/playback.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

// The tighter side decides: 1920 × 1080 in a room of 1280 × 1000 gives 1280 × 720. No side gets
// below 1, even where the room is 0. read_frame() relies on that, as a film of empty frames would
// never end.
FrameSize fit_video(const VideoProbe& probe, const MediaSource& source) {
  auto ratio = [](double room, double size) { return std::max(room, 1.0) / size; };
  const double scale =
      std::min({ratio(source.max_width, probe.width), ratio(source.max_height, probe.height), 1.0});
  auto scaled = [&](uint32_t size) {
    return static_cast<uint32_t>(std::max(std::round(size * scale), 1.0));
  };
  return {scaled(probe.width), scaled(probe.height)};
}

std::string describe_video(const VideoProbe& probe, uint64_t file_size) {
  std::string text = fmt::format("Video{}  ·  {} × {}", probe.has_audio ? "" : " · no audio",
                                 probe.width, probe.height);
  if (probe.seconds) text += fmt::format("  ·  {:.1f} s", *probe.seconds);
  return text + "  ·  " + format_file_size(file_size);
}

/// The next frame; none at the end.
static Result<std::optional<MediaPixels>> read_frame(const platform::Pipe& pipe, FrameSize size) {
  MediaPixels picture{size.width, size.height, std::vector<uint8_t>(size.bytes())};
  const std::span bytes(reinterpret_cast<char*>(picture.bgra.data()), picture.bgra.size());
  size_t done = 0;
  while (done < bytes.size()) {
    const Result<size_t> count = pipe.read(bytes.subspan(done));
    if (!count && done == 0) return std::unexpected(count.error());
    if (!count)
      return base::fail(ErrorKind::Other, "Incomplete video frame: " + count.error().text);
    // A pipe gives what it has, so a frame may take many reads. Ending between two frames is the
    // end of the film; ending inside one is an error.
    if (*count == 0 && done == 0) return std::nullopt;
    if (*count == 0)
      return base::fail(ErrorKind::UnexpectedEnd, "Incomplete video frame: the decoder stopped");
    done += *count;
  }
  return picture;
}

namespace {

class VideoLoop {
 public:
  VideoLoop(std::string ffmpeg, DecoderInput input, std::shared_ptr<RegisteredChild> slot,
            const VideoProbe& probe, FrameSize size, Playback playback)
      : ffmpeg_(std::move(ffmpeg)),
        input_(std::move(input)),
        slot_(std::move(slot)),
        probe_(probe),
        size_(size),
        playback_(std::move(playback)) {}

  /// Only ends with an error, if only because the viewer is gone.
  Result<> run() {
    uint64_t start = 0;
    while (true) start = TRY(play_from(start));
  }

 private:
  /// Gives the frame to go on with, which needs another decoder.
  Result<uint64_t> play_from(uint64_t start) {
    const double seconds =
        static_cast<double>(start) * std::chrono::duration<double>(probe_.interval).count();
    // In the file, frames may last differently long. Here all last equally long.
    const std::string filter =
        fmt::format("fps={}:start_time=0,scale={}:{}", probe_.rate, size_.width, size_.height);
    // The raw stream has no headers: each frame must be exactly size_.bytes() long, so the
    // filter's size and the bgra format have to match what read_frame() expects.
    RunningDecoder decoder =
        TRY(start_ffmpeg_at(slot_, ffmpeg_, seconds,
                            {"-map", "0:v:0", "-an", "-sn", "-dn", "-vf", filter, "-vsync", "0",
                             "-pix_fmt", "bgra", "-threads", "1", "-f", "rawvideo", "pipe:1"},
                            input_));
    uint64_t index = start;
    while (std::optional<MediaPixels> picture = TRY(read_frame(decoder.output(), size_))) {
      MediaFrame frame;
      frame.sizes.push_back(*std::move(picture));
      TRY(playback_.show(std::move(frame)));
      shown_ = index;
      has_tried_end_ = false;
      const PlaybackStep step = TRY(playback_.pace_frame(index, probe_.interval));
      ++index;
      // One step forward needs no new decoder: after frame 7, a target of 8 is just what the pipe
      // gives next.
      if (step.kind == PlaybackStep::Kind::NextFrame || step == go_to(index)) continue;
      return target_of(step);
    }
    // A failed decoder must not pass for the end of the film, so this comes before the count is
    // used.
    TRY(decoder.wait());
    // With nothing at frame 0 there is nowhere to go back to, and run() would begin at 0 for ever.
    if (index == 0) return base::fail(ErrorKind::InvalidData, no_frames);
    if (index == start) return before_nothing(start);
    return target_of(TRY(playback_.finish_stream(index)));
  }

  /// The film is shorter than it says, and has nothing from `start` on. Often only its sound lasts
  /// a little longer, and the end is near; otherwise back to what was seen before.
  uint64_t before_nothing(uint64_t start) {
    playback_.set_total(start);
    const auto little = static_cast<uint64_t>(std::chrono::milliseconds(500) / probe_.interval) + 1;
    // With 40 ms frames, little is 13: if 500 has nothing and 100 was shown last, 487 is tried,
    // but only once. If that has nothing either, it goes back to 100. Where shown_ is start
    // itself, going there would repeat the same empty round, so it goes to 0.
    if (start > shown_ + little && !std::exchange(has_tried_end_, true)) return start - little;
    return shown_ == start ? 0 : shown_;
  }

  static PlaybackStep go_to(uint64_t frame) {
    return {.kind = PlaybackStep::Kind::GoToFrame, .target = frame};
  }
  static Result<uint64_t> target_of(const PlaybackStep& step) {
    if (step.kind == PlaybackStep::Kind::GoToFrame) return step.target;
    return base::fail(ErrorKind::Other, "Video position unavailable.");
  }

  static constexpr const char* no_frames = "ffmpeg did not produce any video frames.";

  const std::string ffmpeg_;
  const DecoderInput input_;
  const std::shared_ptr<RegisteredChild> slot_;
  const VideoProbe probe_;
  const FrameSize size_;
  Playback playback_;
  uint64_t shown_ = 0;
  bool has_tried_end_ = false;
};

}  // namespace

Result<> play_video(const MediaSource& source, ViewerChannels viewer) {
  const std::optional<std::string> ffprobe = find_program("ffprobe"),
                                   ffmpeg = find_program("ffmpeg");
  if (!ffprobe || !ffmpeg) {
    return base::fail(ErrorKind::NotFound,
                      "Video playback needs both ffprobe and ffmpeg on the client PATH. Install "
                      "FFmpeg and reopen this file. No external player was launched.");
  }
  const VideoProbe probe = TRY(probe_video(viewer.slot, *ffprobe, source.input));
  std::optional<AudioLink> audio;
  if (probe.has_audio) {
    audio.emplace(*ffmpeg, source.input, viewer.control);
    viewer.control->has_audio = true;
  }
  TRY(send_viewer_event(viewer, MediaInfo{describe_video(probe, source.size), true}));
  PlaybackState state;
  // Only an estimate, or none without a duration; finish_stream() puts the real count in its
  // place.
  state.total = probe.frame_count();
  state.interval = probe.interval;
  // A film doesn't repeat by itself. ToggleLoop drops this limit, and from then on looping is the
  // user's choice.
  state.loop_limit = 0;
  return VideoLoop(*ffmpeg, source.input, std::move(viewer.slot), probe, fit_video(probe, source),
                   Playback(std::move(viewer.events), std::move(viewer.commands), std::move(state),
                            std::move(audio)))
      .run();
}

}  // namespace corvel
