/*
 * Draws a text as a QR code pixel by pixel, with the flaws that QrLook asks for, so tests can try
 * the reader on poor pictures.
 */
#include "corvel/invitation/testing/qr_picture.h"

#include <qrcodegen/qrcodegen.hpp>

namespace corvel {

platform::Pixels draw_qr(const std::string& text, const QrLook& look) {
  auto code = qrcodegen::QrCode::encodeText(text.c_str(), qrcodegen::QrCode::Ecc::MEDIUM);
  // A code of 21 modules in the default look has 21 * 4 + 2 * 16 = 116 pixels a side.
  auto side = static_cast<uint32_t>(code.getSize() * look.module + 2 * look.margin);
  platform::Pixels pixels{side, side, {}};
  for (int y = 0; y < static_cast<int>(side); ++y) {
    for (int x = 0; x < static_cast<int>(side); ++x) {
      int in_x = x - look.margin, in_y = y - look.margin;
      // The signs are checked first because division rounds towards zero: -1 / 4 is 0 and would
      // repeat the edge modules in the margin.
      bool is_dark =
          in_x >= 0 && in_y >= 0 && code.getModule(in_x / look.module, in_y / look.module);
      if (look.has_gaps && (in_x % look.module == 0 || in_y % look.module == 0)) is_dark = false;
      uint8_t light = is_dark != look.is_inverted ? 0 : 255;
      uint8_t alpha = look.is_transparent && !is_dark ? 0 : 255;
      // Clear pixels are stored as black, so a reader that ignores alpha sees no code.
      if (alpha == 0) light = 0;
      pixels.rgba.insert(pixels.rgba.end(), {light, light, light, alpha});
    }
  }
  return pixels;
}
}  // namespace corvel
