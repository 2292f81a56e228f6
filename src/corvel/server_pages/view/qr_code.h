// An invitation as other devices read it from the screen.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "vantor/elements/div.h"

namespace corvel {

struct QrCode {
  std::string text;
  /// In modules, of which each is dark or light.
  size_t size = 0;
  std::vector<bool> dark;
};

/// None for a text that is too long. This takes a millisecond: keep the code.
std::optional<QrCode> encode_qr_code(const std::string& text);

/// A square of at most `room` logical pixels, always black on white; none where the modules would
/// be too small to be told apart.
vantor::Div* qr_code_image(const QrCode& code, float room, float scale);

}  // namespace corvel
