// A font that a program carries inside itself, in the tables that embed_fonts.py writes.
#pragma once
#include <string_view>

namespace platform::text {

struct FontFile {
  std::string_view name;
  std::string_view bytes;
};

}  // namespace platform::text
