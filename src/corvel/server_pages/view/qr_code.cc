/*
 * Encodes a text into a square grid of dark and light modules, and paints that grid as runs of
 * black quads on a white square. qr_code_image picks a whole number of device pixels for a module
 * and lays out the square; its canvas later calls paint with the final bounds, reading the same
 * code by reference. Lengths are rounded in device pixels and divided by `scale` to become logical
 * again.
 */
#include "corvel/server_pages/view/qr_code.h"

#include <cmath>
#include <qrcodegen/qrcodegen.hpp>
#include <stdexcept>

#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::Bounds;

/// Readers find the code by the light margin around it.
static constexpr size_t margin = 4;

std::optional<QrCode> encode_qr_code(const std::string& text) {
  using qrcodegen::QrCode;
  try {
    const std::vector<uint8_t> bytes(text.begin(), text.end());
    const QrCode encoded = QrCode::encodeBinary(bytes, QrCode::Ecc::MEDIUM);
    corvel::QrCode code{text, static_cast<size_t>(encoded.getSize()), {}};
    // Row by row, so module (x, y) lands at y * size + x, where paint looks for it.
    for (int y = 0; y < encoded.getSize(); ++y)
      for (int x = 0; x < encoded.getSize(); ++x) code.dark.push_back(encoded.getModule(x, y));
    return code;
  } catch (const std::length_error&) {
    return {};
  }
}

/// The modules lie on whole device pixels: `side` of them each.
static void paint(const QrCode& code, float side, const Bounds& bounds, float scale,
                  vantor::Window& window) {
  const vantor::Point origin{std::round(bounds.left() * scale), std::round(bounds.top() * scale)};
  for (size_t y = 0; y < code.size; ++y) {
    // False past the end of the row too, which stops the run below at the last column.
    auto is_dark = [&](size_t x) { return x < code.size && code.dark[y * code.size + x]; };
    for (size_t x = 0; x < code.size; ++x) {
      if (!is_dark(x)) continue;
      // Dark modules 2, 3 and 4 become one quad: first = 2, x ends at 5, width 3. The outer ++x
      // then skips 5, already known not to be dark.
      const size_t first = x;
      while (is_dark(x)) ++x;
      const vantor::Point corner{static_cast<float>(first + margin),
                                 static_cast<float>(y + margin)};
      const vantor::Size size{static_cast<float>(x - first) * side / scale, side / scale};
      window.insert_quad(
          fill(Bounds{{(corner.x * side + origin.x) / scale, (corner.y * side + origin.y) / scale},
                      size},
               vantor::black));
    }
  }
}

vantor::Div* qr_code_image(const QrCode& code, float room, float scale) {
  const auto modules = static_cast<float>(code.size + 2 * margin);
  // Size 25, room 200 and scale 1.5 give 33 modules and 300 / 33 = 9.09, so 9 device pixels each
  // and a length of 198.
  const float side = std::floor(room * scale / modules);
  if (side < 1) return nullptr;
  const float length = modules * side / scale;
  // The page keeps the code for as long as it is shown.
  auto draw = [&code, side, scale](const Bounds& bounds, vantor::Window& window, vantor::App&) {
    paint(code, side, bounds, scale, window);
  };
  return &vantor::div()
              .flex_none()
              .mx(vantor::Length())
              .w(length)
              .h(length)
              .bg(vantor::white)
              .child(vantor::canvas(draw).size_full());
}

}  // namespace corvel
