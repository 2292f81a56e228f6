// Randomness of the system, good enough for keys.
#pragma once
#include <string>

#include "base/result.h"

namespace platform {

base::Result<std::string> random_bytes(size_t count);
/// That many random bytes as lower-case hexadecimal digits, two for each.
base::Result<std::string> random_hex(size_t bytes);
/// Letters and digits, for names that nobody should guess.
base::Result<std::string> random_name(size_t length);

}  // namespace platform
