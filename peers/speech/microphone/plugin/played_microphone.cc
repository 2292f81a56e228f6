// The plugin: a device that records a file in real time, and silence after it. Its entry in ALSA's
// configuration:
//
//   pcm.NAME { type played_microphone  file "speech.raw"  busy 0  silent_after 0 }
//
// The file holds mono samples of 16 bits, 16,000 a second. A busy device can't be opened. After
// `silent_after` milliseconds, unless that is 0, no more samples come, not even silent ones.
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fstream>
#include <iterator>
#include <memory>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

// Also turns time into frames below, so a file with another rate plays at the wrong speed.
constexpr unsigned rate = 16'000;

// One open device. `private_data` points back to this object and ALSA holds the address of
// `device`, so it must not move.
struct Played {
  snd_pcm_ioplug_t device{};
  std::vector<char> samples;
  /// None where it is 0.
  snd_pcm_uframes_t end = 0;
  // `started` drives the position that ALSA sees, `read` the place in the file. Both count on
  // their own.
  Clock::time_point started;
  snd_pcm_uframes_t read = 0;
};

Played& played(snd_pcm_ioplug_t* device) {
  return *static_cast<Played*>(device->private_data);
}

int start(snd_pcm_ioplug_t* device) {
  played(device).started = Clock::now();
  return 0;
}

// No thread or timer runs here, so there is nothing to halt.
int stop(snd_pcm_ioplug_t*) {
  return 0;
}

// ALSA asks here how far the recording is. The clock alone answers, which makes the file come in
// real time.
snd_pcm_sframes_t pointer(snd_pcm_ioplug_t* device) {
  const Played& self = played(device);
  auto passed = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - self.started);
  // Multiplied before it is divided, or parts of a second would be lost: 250,000 µs give 4,000
  // frames.
  auto recorded = static_cast<snd_pcm_uframes_t>(passed.count()) * rate / 1'000'000;
  // From `end` on the position stands still, so ALSA sees no new frames.
  if (self.end != 0) recorded = std::min(recorded, self.end);
  return static_cast<snd_pcm_sframes_t>(recorded);
}

snd_pcm_sframes_t transfer(snd_pcm_ioplug_t* device, const snd_pcm_channel_area_t* areas,
                           snd_pcm_uframes_t offset, snd_pcm_uframes_t count) {
  Played& self = played(device);
  // ALSA gives `first` and `step` in bits. With a step of 16, offset 100 is 200 bytes further.
  char* to = static_cast<char*>(areas->addr) + (areas->first + areas->step * offset) / 8;
  // A frame has 2 bytes. The limit keeps the subtraction below from wrapping once the file is
  // over. With 1,000 bytes, 400 frames read and 160 wanted, 200 bytes are copied from byte 800 and
  // 120 zeros follow.
  size_t begin = std::min(self.read * 2, self.samples.size());
  size_t there = std::min(count * 2, self.samples.size() - begin);
  std::memcpy(to, self.samples.data() + begin, there);
  std::memset(to + there, 0, count * 2 - there);
  // Silence counts too, so this runs on past the file's end.
  self.read += count;
  return static_cast<snd_pcm_sframes_t>(count);
}

// `device` is a part of what is deleted, so nothing may touch it afterwards.
int close(snd_pcm_ioplug_t* device) {
  delete &played(device);
  return 0;
}

// Lives as long as the library, since a device keeps only its address. Callbacks not set here stay
// null.
constexpr snd_pcm_ioplug_callback_t callbacks = [] {
  snd_pcm_ioplug_callback_t made{};
  made.start = start;
  made.stop = stop;
  made.pointer = pointer;
  made.transfer = transfer;
  made.close = close;
  return made;
}();

// Leaves one choice for each parameter, because `transfer` counts on 2 bytes a frame and `pointer`
// on the rate. The first failure, a negative number, ends it.
int limit_formats(snd_pcm_ioplug_t* device) {
  constexpr unsigned access = SND_PCM_ACCESS_RW_INTERLEAVED;
  constexpr unsigned format = SND_PCM_FORMAT_S16_LE;
  auto only = [&](int what, unsigned value) {
    return snd_pcm_ioplug_set_param_list(device, what, 1, &value);
  };
  int failed = only(SND_PCM_IOPLUG_HW_ACCESS, access);
  if (failed >= 0) failed = only(SND_PCM_IOPLUG_HW_FORMAT, format);
  if (failed >= 0) failed = only(SND_PCM_IOPLUG_HW_CHANNELS, 1);
  if (failed >= 0) failed = only(SND_PCM_IOPLUG_HW_RATE, rate);
  return failed;
}

/// 0 where there is none.
long number(snd_config_t* entry, const char* key) {
  snd_config_t* found = nullptr;
  // Stays 0 also where the entry isn't an integer.
  long value = 0;
  if (snd_config_search(entry, key, &found) >= 0) snd_config_get_integer(found, &value);
  return value;
}

}  // namespace

extern "C" {

SND_PCM_PLUGIN_DEFINE_FUNC(played_microphone) {
  (void)root;
  snd_config_t* file = nullptr;
  const char* path = nullptr;
  if (stream != SND_PCM_STREAM_CAPTURE || snd_config_search(conf, "file", &file) < 0 ||
      snd_config_get_string(file, &path) < 0) {
    return -EINVAL;
  }
  // Comes before the file is opened, so a busy device says so even if its file is missing.
  if (number(conf, "busy")) return -EBUSY;
  std::ifstream content(path, std::ios::binary);
  if (!content) return -ENOENT;
  auto self = std::make_unique<Played>();
  self->samples.assign(std::istreambuf_iterator<char>(content), {});
  // Milliseconds become frames: 1,500 give 24,000. 0 stays 0, which means no end.
  self->end = static_cast<snd_pcm_uframes_t>(number(conf, "silent_after")) * rate / 1'000;
  snd_pcm_ioplug_t& device = self->device;
  device.version = SND_PCM_IOPLUG_VERSION;
  device.name = "a file in place of a microphone";
  device.flags = SND_PCM_IOPLUG_FLAG_BOUNDARY_WA;
  device.callback = &callbacks;
  // Only lent: if creating the device fails, `self` still frees the object.
  device.private_data = self.get();
  if (int failed = snd_pcm_ioplug_create(&device, name, stream, mode); failed < 0) return failed;
  // From here on close() frees it.
  Played& opened = *self.release();
  if (int failed = limit_formats(&opened.device); failed < 0) {
    // This calls close(), which deletes `opened`, so a delete of our own would be a second one.
    snd_pcm_ioplug_delete(&opened.device);
    return failed;
  }
  *pcmp = opened.device.pcm;
  return 0;
}
SND_PCM_PLUGIN_SYMBOL(played_microphone)

}  // extern "C"
