/*
 * Plays a film's sound in step with its picture. `AudioLink::follow` publishes the picture's place
 * and, if no sound is running, starts a thread with its own FFmpeg decoder. That thread reads
 * blocks of samples, waits until each is due, drops those that are late and writes the rest to the
 * device. Both sides meet in `AudioShared`, whose child also carries the stop signal, so that
 * stopping ends the decoder and wakes the thread together.
 */
#include "corvel/media/audio_link.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <span>

#include "platform/os/clock.h"
#include "platform/sound/playback.h"

namespace corvel {

using platform::SoundOutput;
using std::chrono::duration;

static constexpr auto sample_rate = SoundOutput::sample_rate;

// ---- Where the picture is ----

void AudioShared::publish(uint64_t position, uint64_t next) {
  {
    std::lock_guard lock(lock_);
    position_ = position;
    next_ = next;
    published_ = platform::system_clock().now();
  }
  changed_.notify_all();
}

void AudioShared::stop() {
  child->kill();
  // Whoever is about to wait holds the lock until he does.
  {
    std::lock_guard lock(lock_);
  }
  changed_.notify_all();
}

bool AudioShared::wait_for(uint64_t written) {
  // The device must not run dry while the next frame is a little late.
  constexpr uint64_t lead = SoundOutput::period;
  std::unique_lock lock(lock_);
  // Has no time limit: while nothing new is published, the sound stands still until the next
  // `publish` or `stop`.
  changed_.wait(lock, [&] { return is_stopped() || written < next_ + lead; });
  return !is_stopped();
}

void AudioShared::wait_stopped(std::chrono::milliseconds patience) {
  std::unique_lock lock(lock_);
  changed_.wait_for(lock, patience, [&] { return is_stopped(); });
}

// Estimates the place from the time since the last `publish`, but never beyond the next frame.
// With 1000 published, 2000 next and time for 1500 samples gone by, it gives 2000, so a late frame
// holds the sound back.
uint64_t AudioShared::position() const {
  std::lock_guard lock(lock_);
  const duration<double> since = platform::system_clock().now() - published_;
  return std::min(next_, position_ + static_cast<uint64_t>(since.count() * sample_rate));
}

// ---- The thread ----

void set_volume(std::span<int16_t> values, uint8_t percent) {
  // Values are only ever made smaller, so the result fits into 16 bits. At 50 percent 1000 becomes
  // 500.
  if (percent >= 100) return;
  for (int16_t& value : values) {
    value = static_cast<int16_t>(std::lround(static_cast<float>(value) * percent / 100));
  }
}

/// Reads until `buffer` is full. Less comes only at the end.
static size_t read_block(const platform::Pipe& pipe, std::span<char> buffer) {
  size_t size = 0;
  while (size < buffer.size()) {
    const base::Result<size_t> count = pipe.read(buffer.subspan(size));
    // An error counts as the end; what was read before it is still played.
    if (!count || *count == 0) break;
    size += *count;
  }
  return size;
}

static base::Result<> play(const RunningDecoder& decoder, AudioShared& shared,
                           const MediaControl& control) {
  SoundOutput output = TRY(SoundOutput::open());
  constexpr size_t channels = SoundOutput::channels;
  std::array<int16_t, SoundOutput::period * channels> block;
  uint64_t written = 0;
  bool has_begun = false;
  while (true) {
    const size_t size =
        read_block(decoder.output(), {reinterpret_cast<char*>(block.data()), sizeof(block)});
    // Rounds down to whole samples over all channels; an incomplete one at the end is dropped.
    const size_t samples = size / (channels * sizeof(int16_t));
    if (samples == 0) break;
    if (!shared.wait_for(written)) return {};
    // Counted before the check for lateness, so dropped blocks move the place on as well and the
    // sound can catch up.
    written += samples;
    // A little late is better than a gap; the first sound has nothing before it.
    const uint64_t tolerance = has_begun ? sample_rate / 20 : 0;
    if (written + tolerance < shared.position()) continue;
    has_begun = true;

    std::span values = std::span(block).first(samples * channels);
    set_volume(values, control.muted ? 0 : control.volume.load());
    while (!values.empty()) {
      // The device may take only a part, or nothing for now. Asking each time lets a stop end this
      // in the middle of a block.
      if (shared.is_stopped()) return {};
      const size_t taken = TRY(output.write(values));
      values = values.subspan(taken);
      if (taken == 0) output.wait(std::chrono::milliseconds(5));
    }
  }
  // What the device holds is still to be heard.
  constexpr size_t held = SoundOutput::period * SoundOutput::periods;
  // The division rounds down, hence the 1 ms more. A stop cuts this wait short.
  shared.wait_stopped(std::chrono::milliseconds(1000 * held / sample_rate + 1));
  return {};
}

/// Without a device, or where the decoder fails, the film has no sound.
static void run_audio_output(const std::string& ffmpeg, const DecoderInput& input,
                             AudioShared& shared, const MediaControl& control, double start,
                             float speed) {
  // `first_pts=0` makes the output begin at the start time even where the sound sets in later, so
  // that sample 0 is `start_`. The format further down must match the block that `play` fills.
  std::string filter = "aresample=async=1:first_pts=0";
  if (speed != 1) filter += fmt::format(",atempo={:.2f}", speed);
  auto decoder = start_ffmpeg_at(shared.child, ffmpeg, start,
                                 {"-map", "0:a:0", "-vn", "-sn", "-dn", "-af", filter, "-ac", "2",
                                  "-ar", std::to_string(sample_rate), "-f", "s16le", "pipe:1"},
                                 input);
  if (decoder) (void)play(*decoder, shared, control);
}

// ---- The film's end of it ----

void AudioLink::follow(double now, double next, float speed) {
  // Samples are counted for one speed, so another one needs a new decoder and a new start.
  // Otherwise `start_` stays as it is until `stop()`.
  if (running_ && speed_ != speed) stop();
  const bool is_new = !running_;
  if (is_new) {
    running_ = std::make_shared<AudioShared>();
    start_ = now;
    speed_ = speed;
  }
  auto samples = [&](double seconds) {
    // Samples are counted as they are heard: at double speed, 10 seconds of film after the start
    // are 5 seconds of sound.
    return static_cast<uint64_t>(std::max(0.0, (seconds - start_) * sample_rate / speed_));
  };
  // Published before the thread starts, so that it never sees the initial zeros in place of the
  // film's state.
  running_->publish(samples(now), samples(next));
  // `running_` stays set when the thread ends by itself, so a sound that failed is not started
  // again with each frame.
  if (!is_new) return;
  auto thread = base::Thread::start(
      "corvel-viewer-audio",
      [ffmpeg = ffmpeg_, input = input_, shared = running_, control = control_, start = start_,
       speed] { run_audio_output(ffmpeg, input, *shared, *control, start, speed); });
  if (thread) thread_ = *std::move(thread);
}

void AudioLink::stop() {
  if (!running_) return;
  // Must come before the join: the thread may be waiting for the picture or reading from the
  // decoder, and this ends both.
  running_->stop();
  thread_.join();
  running_.reset();
}

}  // namespace corvel
