// Texts that came from a server, or from a file that others write, as people may see them.
#pragma once
#include <string>
#include <string_view>

#include "base/control_chars.h"

namespace corvel {

/// A space in the place of each control character, and of each one that would turn the direction of
/// what follows it.
inline std::string sanitize_display_text(std::string_view text) {
  return base::replace_chars(
      text,
      [](char32_t code) { return base::is_control(code) || base::is_direction_control(code); },
      " ");
}

/// The name of a device or machine, which can be as long as whoever gave it likes. The end of a
/// long one is cut off, so that what tells them apart can still be seen behind it.
std::string short_name(std::string_view name);

}  // namespace corvel
