// Draws the windows' icon, as they hand it to the desktop: draw_icon FILE.svg
#include <fmt/format.h>

#include <fstream>
#include <iterator>

#include "platform/image/svg.h"

int main(int, char** arguments) {
  std::ifstream file(arguments[1]);
  const std::vector<uint8_t> drawing(std::istreambuf_iterator<char>(file), {});
  for (uint32_t size : {16, 24, 32, 48, 128}) {
    auto icon = platform::draw_svg(drawing, size, size);
    if (!icon) {
      fmt::print(stderr, "{}\n", icon.error().text);
      return 1;
    }
    fmt::print("{0}, {0},\n", size);
    for (auto rgba = icon->rgba.begin(); rgba != icon->rgba.end(); rgba += 4)
      fmt::print("0x{:02X}{:02X}{:02X}{:02X},\n", rgba[3], rgba[0], rgba[1], rgba[2]);
  }
}
