/*
 * Records 16-bit mono sound from an ALSA device without blocking. open() takes the device and
 * settles its format, start() sets it going, read() fetches what has gathered since the last call,
 * and stop() fetches the rest before it halts the device. The samples are handed out as a view of
 * the object's own buffer, so the next read() or stop() may overwrite them.
 */
#include "platform/sound/capture.h"

#include <alsa/asoundlib.h>

#include <cerrno>
#include <cstring>

#include "platform/sound/alsa_error.h"
#include "platform/sound/quiet_alsa.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

// A tenth of a second. Four of them make a ring of about 0.4 seconds, which is how long a reader
// may stay away before samples are lost.
constexpr snd_pcm_uframes_t period = Capture::rate / 10;
constexpr snd_pcm_uframes_t periods = 4;

/// Tells how many samples the device keeps.
Result<size_t> set_format(snd_pcm_t* device) {
  snd_pcm_hw_params_t* wanted = nullptr;
  snd_pcm_hw_params_alloca(&wanted);
  snd_pcm_uframes_t part = period;
  snd_pcm_uframes_t ring = period * periods;
  // The first call allows all that the device can do and the others narrow it down. Access,
  // format, channels and rate must match exactly; the two sizes may come out different.
  bool set = snd_pcm_hw_params_any(device, wanted) >= 0 &&
             snd_pcm_hw_params_set_access(device, wanted, SND_PCM_ACCESS_RW_INTERLEAVED) >= 0 &&
             snd_pcm_hw_params_set_format(device, wanted, SND_PCM_FORMAT_S16) >= 0 &&
             snd_pcm_hw_params_set_channels(device, wanted, 1) >= 0 &&
             snd_pcm_hw_params_set_rate(device, wanted, Capture::rate, 0) >= 0 &&
             snd_pcm_hw_params_set_buffer_size_near(device, wanted, &ring) >= 0 &&
             snd_pcm_hw_params_set_period_size_near(device, wanted, &part, nullptr) >= 0;
  if (!set) return base::fail(ErrorKind::InvalidData, "the device can't record speech");
  if (int failed = snd_pcm_hw_params(device, wanted); failed < 0)
    return alsa_error(failed, "preparing to record");
  // The device may have chosen another size than the one asked for. With one channel a frame is a
  // sample, so the number needs no conversion.
  snd_pcm_hw_params_get_buffer_size(wanted, &ring);
  return ring;
}

}  // namespace

void Capture::Close::operator()(snd_pcm_t* device) const {
  snd_pcm_close(device);
}

Result<Capture> Capture::open(const std::string& name) {
  quiet_alsa();
  snd_pcm_t* opened = nullptr;
  // Else it would wait for as long as another program records.
  int failed = snd_pcm_open(&opened, name.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK);
  if (failed == -EBUSY) return base::fail(ErrorKind::WouldBlock, "another program records", EBUSY);
  if (failed == -ENODEV || failed == -ENXIO)
    return base::fail(ErrorKind::NotFound, "there is no such device", -failed);
  if (failed < 0) return alsa_error(failed, "opening a microphone");
  // Owned from here on, so that the device is closed if set_format() fails.
  Device device(opened);
  size_t ring = TRY(set_format(opened));
  return Capture(std::move(device), ring);
}

Capture::~Capture() {
  // A plain memset() just before the memory is freed could be optimized away and leave the
  // recorded sound behind.
  if (!samples_.empty()) explicit_bzero(samples_.data(), samples_.size() * sizeof samples_.front());
}

Result<> Capture::start() {
  // read() returns early while nothing is available, so it can't be what sets the device going.
  if (int failed = snd_pcm_start(device_.get()); failed < 0)
    return alsa_error(failed, "starting to record");
  return {};
}

Result<std::span<const int16_t>> Capture::read() {
  snd_pcm_sframes_t count = snd_pcm_avail(device_.get());
  if (count < 0) return alsa_error(count, "recording");
  // Some devices go on writing over what nobody has read.
  if (static_cast<size_t>(count) > samples_.size()) return alsa_error(-EPIPE, "recording");
  if (count == 0) return std::span<const int16_t>();
  count = snd_pcm_readi(device_.get(), samples_.data(), static_cast<snd_pcm_uframes_t>(count));
  // The device was opened as non-blocking: this means that nothing is ready yet, and the caller
  // gets an empty span.
  if (count == -EAGAIN) count = 0;
  if (count < 0) return alsa_error(count, "recording");
  return std::span<const int16_t>(samples_).first(static_cast<size_t>(count));
}

Result<std::span<const int16_t>> Capture::stop() {
  // What is still in the device goes with the recording's end.
  auto last = read();
  // The device is halted even when the last read failed, but then that earlier error is the one
  // returned.
  if (int failed = snd_pcm_drop(device_.get()); last && failed < 0)
    return alsa_error(failed, "ending a recording");
  return last;
}

}  // namespace platform
