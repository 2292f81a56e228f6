// ALSA's errors as ours. They are the system's numbers, negated.
#pragma once
#include <string_view>

#include "base/result.h"

namespace platform {

inline std::unexpected<base::Error> alsa_error(long number, std::string_view what) {
  return std::unexpected(base::system_error(static_cast<int>(-number), what));
}

}  // namespace platform
