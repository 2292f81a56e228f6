// The sound of a film, on a thread and with a decoder of its own. It follows the picture: it never
// runs ahead of it, and leaves out what it is late for.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "base/instant.h"
#include "corvel/media/decoder.h"

namespace corvel {

/// What the window sets for the sound, at any time.
struct MediaControl {
  /// The film has sound.
  std::atomic<bool> has_audio = false;
  std::atomic<bool> muted = false;
  /// 0 to 100.
  std::atomic<uint8_t> volume = 100;
};

/// How far the picture is, for the thread that plays the sound. In samples of each channel since
/// that began.
class AudioShared {
 public:
  const std::shared_ptr<RegisteredChild> child = std::make_shared<RegisteredChild>();

  /// The picture is at `position` now, and its next frame is due at `next`.
  void publish(uint64_t position, uint64_t next);
  void stop();

  bool is_stopped() const { return child->is_closed(); }
  /// Waits until the samples from `written` on are due soon. False where the sound was stopped.
  bool wait_for(uint64_t written);
  void wait_stopped(std::chrono::milliseconds patience);
  /// Where the picture is by now.
  uint64_t position() const;

 private:
  mutable std::mutex lock_;
  std::condition_variable changed_;
  uint64_t position_ = 0;
  uint64_t next_ = 0;
  base::Instant published_;
};

class AudioLink {
 public:
  AudioLink(std::string ffmpeg, DecoderInput input, std::shared_ptr<MediaControl> control)
      : ffmpeg_(std::move(ffmpeg)), input_(std::move(input)), control_(std::move(control)) {}
  AudioLink(AudioLink&&) = default;
  AudioLink& operator=(AudioLink&&) = delete;
  ~AudioLink() { stop(); }

  /// The film runs: it is at `now`, and its next frame is due at `next`, both in seconds of the
  /// film. Starts the sound, unless that ended by itself since it was stopped.
  void follow(double now, double next, float speed);
  void stop();

 private:
  std::string ffmpeg_;
  DecoderInput input_;
  std::shared_ptr<MediaControl> control_;

  std::shared_ptr<AudioShared> running_;
  base::Thread thread_;
  double start_ = 0;
  float speed_ = 1;
};

/// The loudness of samples, 0 to 100.
void set_volume(std::span<int16_t> values, uint8_t percent);

}  // namespace corvel
