// What a window and the thread that plays for it tell each other.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"

namespace corvel {

/// Rows from the top. Four bytes a pixel: blue, green, red and alpha.
struct MediaPixels {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<uint8_t> bgra;
};

/// A file that can be shown: what it is.
struct MediaInfo {
  /// "Video  ·  1280 × 720  ·  20.0 s  ·  4.2 MiB (4321000 bytes)"
  std::string text;
  /// There is more than one frame.
  bool plays = false;
};

struct MediaFrame {
  /// The picture, and where it doesn't move, it again and again in half the size: one that is
  /// shown small looks best when it is made from a small one.
  std::vector<MediaPixels> sizes;
  /// Closed once the frame was drawn or dropped, for a player that waits for that.
  base::Sender<std::monostate> until_drawn{};
};

enum class PlayState : uint8_t { Playing, Paused, Ended };

struct PlaybackStatus {
  /// How many frames there are, once that is known.
  std::optional<uint64_t> total;
  /// How long each frame of a film is shown. Those of an animation take as long as the file says.
  std::optional<std::chrono::nanoseconds> interval;
  /// The frame on screen.
  uint64_t current = 0;
  float speed = 1;
  bool looping = false;
  PlayState state = PlayState::Playing;
  /// How many commands it has followed.
  uint64_t commands = 0;

  bool is_film() const { return interval.has_value(); }
};

/// Why nothing can be shown any more, for the user.
struct MediaFailed {
  std::string text;
};

using MediaEvent = std::variant<MediaInfo, MediaFrame, PlaybackStatus, MediaFailed>;

struct PlaybackCommand {
  enum class Kind : uint8_t {
    Pause,
    /// Plays on; at the end, from the start.
    Play,
    Replay,
    /// One frame in `direction`.
    Step,
    /// Five seconds in `direction`.
    Jump,
    /// To `fraction` of the whole.
    Seek,
    ToggleLoop,
    /// Slower or faster by `direction`; 0 goes through all speeds.
    ChangeSpeed,
  };
  Kind kind;
  int direction = 0;
  float fraction = 0;
};

}  // namespace corvel
