// How a film or an animation runs: which frame is due when, and what its viewer wants of it.
//
//   Playback playback(events, commands, {.total = 12});
//   for (uint64_t index = 0; ...; ++index) {
//     TRY(playback.show(frame));
//     PlaybackStep step = TRY(playback.pace_frame(index, delay));   // waits
//     ...
//   }
//   PlaybackStep step = TRY(playback.finish_stream(count));
//
// Only the thread that decodes the frames uses it. Each call fails once the viewer is gone.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/channel.h"
#include "base/result.h"
#include "corvel/media/audio_link.h"
#include "corvel/media/media_messages.h"

namespace corvel {

struct PlaybackState : PlaybackStatus {
  /// How often it starts again by itself, as the file wants it. The user's word counts more.
  std::optional<uint32_t> loop_limit;
  uint32_t loops_done = 0;
};

/// What comes next.
struct PlaybackStep {
  enum class Kind : uint8_t {
    NextFrame,
    /// To `target`.
    GoToFrame,
    /// To `fraction` of the whole, whose length isn't known yet.
    GoToFraction,
  };
  Kind kind = Kind::NextFrame;
  uint64_t target = 0;
  float fraction = 0;
  friend bool operator==(const PlaybackStep&, const PlaybackStep&) = default;
};

/// Does what a command says; none where the frame on screen stays. `at_end`: it was the last one.
std::optional<PlaybackStep> apply_command(PlaybackState& state, const PlaybackCommand& command,
                                          bool at_end);

class Playback {
 public:
  Playback(base::Sender<MediaEvent> events, base::Receiver<PlaybackCommand> commands,
           PlaybackState state, std::optional<AudioLink> audio = {})
      : events_(std::move(events)),
        commands_(std::move(commands)),
        state_(std::move(state)),
        audio_(std::move(audio)) {}

  base::Result<> show(MediaFrame frame);
  /// The frame was shown: waits until the next one is due, or the user wants another one.
  base::Result<PlaybackStep> pace_frame(uint64_t index, std::chrono::nanoseconds interval);
  /// There were `count` frames. Goes on from the start, or waits for what the user wants.
  base::Result<PlaybackStep> finish_stream(uint64_t count);
  /// The frames were counted without being shown.
  void set_total(uint64_t count) { state_.total = count; }

 private:
  base::Result<PlaybackStep> wait_for_command(bool at_end);
  base::Result<> report();
  void keep_audio();
  void keep_due(const PlaybackState& before);

  base::Sender<MediaEvent> events_;
  base::Receiver<PlaybackCommand> commands_;
  PlaybackState state_;
  std::optional<AudioLink> audio_;
  /// When the next frame is due. While it is paused: `rest_` after it goes on.
  base::Instant due_;
  std::chrono::nanoseconds rest_{};
};

}  // namespace corvel
