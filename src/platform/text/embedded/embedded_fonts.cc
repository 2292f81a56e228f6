#include "platform/text/embedded/embedded_fonts.h"

#include "font_files.h"  // written by embed_fonts.py

namespace platform::text {

std::array<std::span<const uint8_t>, 4> embedded_fonts() {
  auto file = [](const auto& text) {  // without the final zero
    return std::span(reinterpret_cast<const uint8_t*>(text), sizeof(text) - 1);
  };
  return {file(font_0), file(font_1), file(font_2), file(font_3)};
}

}  // namespace platform::text
