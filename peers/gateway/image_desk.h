// Keeps pasted images where the programs in a terminal can read them.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace gateway {

inline constexpr size_t largest_image = 5 << 20;

struct ImageSize {
  uint32_t width = 0;
  uint32_t height = 0;
};
/// None where the bytes are no PNG.
std::optional<ImageSize> png_size(std::string_view png);

/// Writes the image to "~/.ondrel-paste-v1/ID.png" and gives the id.
base::Result<std::string> store_image(std::string_view png);

}  // namespace gateway
