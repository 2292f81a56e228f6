/*
 * Plays 16-bit stereo through ALSA's default device without blocking in write(). open() silences
 * ALSA's messages, opens the device and has set_up() agree on format, rate and buffer; write()
 * then hands over what fits, and wait() passes the time until there is room. The device belongs to
 * the SoundOutput, whose end closes it.
 */
#include "platform/sound/playback.h"

#include <alsa/asoundlib.h>

#include <cerrno>

#include "platform/sound/alsa_error.h"
#include "platform/sound/quiet_alsa.h"

namespace platform {

using base::Result;

namespace {

Result<> set_up(snd_pcm_t* device) {
  snd_pcm_hw_params_t* wanted = nullptr;
  snd_pcm_hw_params_alloca(&wanted);
  // 1,024 frames last about 21 ms, and 8 times as many about 170 ms. The device may settle on
  // sizes near these.
  snd_pcm_uframes_t period = SoundOutput::period, size = period * SoundOutput::periods;
  int error = snd_pcm_hw_params_any(device, wanted);
  auto ask = [&](int answer) {
    // Keeps the first failure: later calls are still made, but their answers no longer count.
    if (error >= 0) error = answer;
  };
  ask(snd_pcm_hw_params_set_access(device, wanted, SND_PCM_ACCESS_RW_INTERLEAVED));
  ask(snd_pcm_hw_params_set_format(device, wanted, SND_PCM_FORMAT_S16));
  ask(snd_pcm_hw_params_set_channels(device, wanted, SoundOutput::channels));
  ask(snd_pcm_hw_params_set_rate_resample(device, wanted, 1));
  ask(snd_pcm_hw_params_set_rate(device, wanted, SoundOutput::sample_rate, 0));
  ask(snd_pcm_hw_params_set_period_size_near(device, wanted, &period, nullptr));
  ask(snd_pcm_hw_params_set_buffer_size_near(device, wanted, &size));
  ask(snd_pcm_hw_params(device, wanted));
  if (error < 0) return alsa_error(error, "The sound device can't be set up");
  return {};
}

}  // namespace

void SoundOutput::Close::operator()(_snd_pcm* device) const {
  // Throws away what is still queued, so that nothing plays on.
  snd_pcm_drop(device);
  snd_pcm_close(device);
}

Result<SoundOutput> SoundOutput::open() {
  quiet_alsa();
  snd_pcm_t* device = nullptr;
  int error = snd_pcm_open(&device, "default", SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  if (error < 0) return alsa_error(error, "There is no sound device");
  // Owns the device before set_up() can fail, so that the early return closes it.
  SoundOutput output(device);
  TRY(set_up(device));
  return output;
}

Result<size_t> SoundOutput::write(std::span<const int16_t> values) {
  // ALSA counts frames, one value for left and one for right: 2,048 values are 1,024 frames.
  const snd_pcm_uframes_t count = values.size() / channels;
  // A device that had run dry or was asleep takes the samples at the second attempt.
  for (int attempt = 0; attempt < 2; ++attempt) {
    const snd_pcm_sframes_t taken = snd_pcm_writei(device_.get(), values.data(), count);
    if (taken >= 0) return static_cast<size_t>(taken) * channels;
    if (taken == -EAGAIN) return 0;
    // Makes the device ready again after it ran dry or was suspended; other errors come back
    // unchanged and end the attempt.
    if (int error = snd_pcm_recover(device_.get(), static_cast<int>(taken), 1); error < 0)
      return alsa_error(error, "The sound device stopped");
  }
  return 0;
}

void SoundOutput::wait(std::chrono::milliseconds patience) {
  snd_pcm_wait(device_.get(), static_cast<int>(patience.count()));
}

}  // namespace platform
