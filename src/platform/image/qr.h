// QR codes in a picture.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// How light each pixel is, row by row from the top, without gaps.
struct GreyPixels {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<uint8_t> light;
};

struct FoundQr {
  /// Where it begins, in pixels.
  int x = 0;
  int y = 0;
  /// The bytes, of whatever character set; none where the code is too damaged to read.
  std::optional<std::string> payload;
};
std::vector<FoundQr> find_qr_codes(const GreyPixels& picture);

}  // namespace platform
