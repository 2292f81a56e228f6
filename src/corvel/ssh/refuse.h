#pragma once
#include <string>
#include <utility>

#include "base/result.h"

namespace corvel {

/// The error where only its text counts, which is for the user.
inline std::unexpected<base::Error> refuse(std::string text) {
  return base::fail(base::ErrorKind::Other, std::move(text));
}

}  // namespace corvel
