// Pictures from the clipboard as PNG files that hold pixels and nothing else: where and with
// what a picture was made never leaves this machine.
//
//   ClipboardImage image = TRY(clipboard_image_from_png(bytes));
//
// The input may come from any program. Whatever isn't a whole picture is refused with an
// English text, and so is one with a side of more than 8000 pixels.
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "base/result.h"

namespace platform {

/// What the clipboard may hold of a picture. `corvel/wsl/carrier` takes no larger ones, either.
inline constexpr size_t largest_clipboard_png = 5 << 20;
inline constexpr size_t largest_clipboard_bitmap = 256 << 20;

struct ClipboardImage {
  /// Red, green, blue and alpha, with 8 or 16 bits each.
  std::string png;
  /// SHA-256 of the size and the pixels as hexadecimal digits: the same for the same picture,
  /// whatever format it came in.
  std::string digest;
  uint32_t width = 0;
  uint32_t height = 0;
};

/// Other bytes may follow the file, as they do in a block of the clipboard.
base::Result<ClipboardImage> clipboard_image_from_png(std::span<const uint8_t> bytes);
base::Result<ClipboardImage> reencode_png(std::span<const uint8_t> file, bool allow_trailing);

/// A packed bitmap: a BMP file without the file's own header, as CF_DIB and CF_DIBV5 have it.
base::Result<ClipboardImage> clipboard_image_from_dib(std::span<const uint8_t> block);

}  // namespace platform
