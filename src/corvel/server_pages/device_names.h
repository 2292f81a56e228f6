// Names that tell devices apart: every client calls itself the same until somebody renames it.
#pragma once
#include <string>
#include <unordered_map>

#include "headless/records/owner_state.h"

namespace corvel {

class DeviceNames {
 public:
  void add(const headless::owner::Device& device);
  /// The device's name as it is shown, with the start of its id where another one has the same
  /// name.
  std::string of(const headless::owner::Device& device) const;

 private:
  std::unordered_map<std::string, size_t> counts_;
};

}  // namespace corvel
