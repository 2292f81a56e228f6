// What was typed on pages, checked. The errors are texts for the user.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace corvel {

/// The text without white space at its ends. It must have something left, and none of the
/// characters that a page would show as something else.
base::Result<std::string> validate_text(std::string_view text);

/// `now`, in seconds of Unix time, is when the lifetime begins.
base::Result<uint64_t> parse_lifetime_seconds(std::string_view text, uint64_t now);

}  // namespace corvel
