// A picture like those that people paste: windows full of text, and a photo.
#pragma once
#include <cstdint>
#include <string>

namespace bench {

/// As a PNG file. What lies outside of 3840 by 2160 pixels is blank: no picture of the clipboard
/// has more than 5 MiB.
std::string make_screenshot(uint32_t width, uint32_t height);

}  // namespace bench
