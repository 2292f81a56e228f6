/*
 * Gives views of the four fonts in the generated table, in the table's order; nothing is copied,
 * so they last as long as the table.
 */
#include "platform/text/embedded/embedded_fonts.h"

#include <string_view>

#include "font_files.h"  // written by embed_fonts.py

namespace platform::text {

std::array<std::span<const uint8_t>, 4> embedded_fonts() {
  auto file = [](size_t number) {
    std::string_view bytes = font_files[number].bytes;
    return std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  };
  return {file(0), file(1), file(2), file(3)};
}

}  // namespace platform::text
