/*
 * Writes an ALSA configuration with one device for each given microphone, and points this process
 * to it. The list that callers get is built in the same loop, so its names and devices match the
 * file.
 */
#include "peers/speech/microphone/played_microphones.h"

#include <fmt/format.h>

#include <cstdlib>

#include "base/fatal.h"
#include "platform/os/atomic_write.h"

namespace speech {

PlayedMicrophones::PlayedMicrophones(const std::string& folder,
                                     const std::vector<PlayedMicrophone>& microphones) {
  std::string text =
      fmt::format("pcm_type.played_microphone {{ lib \"{}\" }}\n", PLAYED_MICROPHONE);
  for (const PlayedMicrophone& microphone : microphones) {
    // The list's size before the push names the device: the first is the default, then come
    // "played1" and "played2".
    std::string device =
        list_.empty() ? platform::default_microphone : fmt::format("played{}", list_.size());
    text += fmt::format(
        "pcm.{} {{ type played_microphone  file \"{}\"  busy {}  silent_after {} }}\n", device,
        microphone.file, microphone.is_busy ? 1 : 0, microphone.silent_after.count());
    list_.push_back({microphone.name, std::move(device)});
  }
  const std::string path = folder + "/asound.conf";
  if (auto written = platform::write_atomic(path, text); !written)
    base::fatal(written.error().text);
  // Set only once the file is complete; 1 replaces a value from outside.
  setenv("ALSA_CONFIG_PATH", path.c_str(), 1);
}

}  // namespace speech
