// Microphones that play files, for this process: ALSA has no others while the object lives.
//
//   PlayedMicrophones microphones(folder, {{.name = "Гарнитура", .file = "speech.raw"}});
//
// The first one is also the system's choice.
#pragma once
#include <chrono>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/os/testing/stand_in.h"
#include "platform/sound/microphones.h"

namespace speech {

struct PlayedMicrophone {
  std::string name;
  /// Mono samples of 16 bits, 16,000 a second. Silence follows.
  std::string file;
  /// Another program has it.
  bool is_busy = false;
  /// From then on nothing comes from it; 0 is never.
  std::chrono::milliseconds silent_after{};
};

class PlayedMicrophones final : public platform::Microphones {
 public:
  /// Keeps ALSA's configuration in the folder. Before there are other threads.
  PlayedMicrophones(const std::string& folder, const std::vector<PlayedMicrophone>& microphones);
  base::Result<std::vector<platform::Microphone>> list() override { return list_; }

 private:
  std::vector<platform::Microphone> list_;
  platform::StandIn<platform::Microphones> in_force_{*this};
};

}  // namespace speech
