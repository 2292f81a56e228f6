// The devices that can record. A test, or somebody who tries things out, can have others:
// platform/os/testing/stand_in.h.
#pragma once
#include <atomic>
#include <string>
#include <vector>

#include "base/result.h"

namespace platform {

struct Microphone {
  /// As people know it; two may have the same.
  std::string name;
  /// What `Capture::open()` takes.
  std::string device;
};

/// Whatever the system takes for the user's microphone.
inline constexpr char default_microphone[] = "default";

class Microphones {
 public:
  static std::atomic<Microphones*> in_force;

  constexpr Microphones() = default;
  virtual ~Microphones() = default;

  /// In the system's order. May take a moment.
  virtual base::Result<std::vector<Microphone>> list();
};

/// The microphones in force: the real ones, unless others stand in.
inline Microphones& microphones() {
  return *Microphones::in_force;
}

}  // namespace platform
