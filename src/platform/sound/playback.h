// Plays sound on the device that the user chose for all programs:
//
//   SoundOutput output = TRY(SoundOutput::open());
//   while (!samples.empty()) {
//     samples = samples.subspan(TRY(output.write(samples)));
//     if (!samples.empty()) output.wait(std::chrono::milliseconds(5));
//   }
//
// Dropping the output ends the sound at once. For one thread at a time.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <span>

#include "base/result.h"

struct _snd_pcm;

namespace platform {

class SoundOutput {
 public:
  /// Samples of each channel in a second.
  static constexpr uint32_t sample_rate = 48'000;
  /// The values of left and right come in turns.
  static constexpr size_t channels = 2;
  /// What the device asks for at once, in samples of each channel, and how many of these it holds.
  static constexpr size_t period = 1024, periods = 8;

  /// Fails where there is no device.
  static base::Result<SoundOutput> open();

  /// Never waits: gives how many of the values were taken. A device that ran dry goes on.
  base::Result<size_t> write(std::span<const int16_t> values);
  /// Waits until there is room for more, at most so long.
  void wait(std::chrono::milliseconds patience);

 private:
  struct Close {
    void operator()(_snd_pcm* device) const;
  };
  explicit SoundOutput(_snd_pcm* device) : device_(device) {}

  std::unique_ptr<_snd_pcm, Close> device_;
};

}  // namespace platform
