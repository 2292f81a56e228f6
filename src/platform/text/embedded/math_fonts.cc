/*
 * Looks a font up by its exact file name in the generated table and gives a view of its bytes,
 * without a copy.
 */
#include "platform/text/embedded/math_fonts.h"

#include "math_font_files.h"  // written by embed_fonts.py

namespace platform::text {

std::optional<std::span<const uint8_t>> katex_font_file(std::string_view name) {
  for (const FontFile& file : math_font_files) {
    if (file.name == name)
      return std::span(reinterpret_cast<const uint8_t*>(file.bytes.data()), file.bytes.size());
  }
  return std::nullopt;
}

}  // namespace platform::text
