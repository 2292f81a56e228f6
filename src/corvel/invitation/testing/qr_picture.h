// A QR code as a picture, well drawn or badly.
#pragma once
#include <string>

#include "platform/image/image.h"

namespace corvel {

struct QrLook {
  int module = 4;  // pixels
  int margin = 16;
  bool is_inverted = false;
  bool is_transparent = false;
  /// Light lines between the modules.
  bool has_gaps = false;
};
platform::Pixels draw_qr(const std::string& text, const QrLook& look = {});

}  // namespace corvel
