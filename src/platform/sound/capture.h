// Recording. The samples are mono, 16 bits each, 16,000 a second, whatever the device works with.
//
//   Capture capture = TRY(Capture::open(default_microphone));
//   TRY(capture.start());
//   std::span<const int16_t> samples = TRY(capture.read());   // every few milliseconds
//
// Nothing here waits, and one thread at a time uses a recording.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"

struct _snd_pcm;  // as ALSA calls a device

namespace platform {

class Capture {
 public:
  static constexpr unsigned rate = 16'000;

  /// A device as `Microphone::device` names it. Errors: "not found", "would block" while another
  /// program has it, "invalid data" where it can't record like this.
  static base::Result<Capture> open(const std::string& device);
  Capture(Capture&&) noexcept = default;
  Capture& operator=(Capture&&) noexcept = default;
  /// What was recorded is overwritten.
  ~Capture();

  base::Result<> start();
  /// What has come since the last call, which may be nothing. Lasts until the next one. Fails once
  /// samples are lost: the device keeps no more than 400 milliseconds.
  base::Result<std::span<const int16_t>> read();
  /// Ends the recording, and gives what came up to this moment.
  base::Result<std::span<const int16_t>> stop();

 private:
  struct Close {
    void operator()(_snd_pcm* device) const;
  };
  using Device = std::unique_ptr<_snd_pcm, Close>;
  Capture(Device device, size_t ring) : device_(std::move(device)), samples_(ring) {}

  Device device_;
  /// Has room for as many samples as the device keeps.
  std::vector<int16_t> samples_;
};

}  // namespace platform
