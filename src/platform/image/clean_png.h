// Writes the PNG files that pictures of the clipboard become, a row at a time: a large picture
// is never in memory as a whole.
#pragma once
#include <zlib.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/sha256.h"
#include "platform/image/clipboard_image.h"

namespace platform {

inline constexpr uint32_t most_clipboard_pixels = 8000;  // a side
base::Result<> check_image_dimensions(uint32_t width, uint32_t height);

class CleanPngWriter {
 public:
  /// `sample_size` is 1 or 2 bytes, the higher one first.
  CleanPngWriter(uint32_t width, uint32_t height, size_t sample_size);
  ~CleanPngWriter();
  CleanPngWriter(const CleanPngWriter&) = delete;

  size_t row_size() const { return above_.size(); }
  /// Adds the next row from the top: red, green, blue and alpha of each pixel.
  base::Result<> add_row(std::span<const uint8_t> rgba);
  /// Gives the file, once all rows were added.
  base::Result<ClipboardImage> finish();

 private:
  void add_chunk(std::string_view type, std::string_view data);
  base::Result<> compress(std::span<const uint8_t> bytes, int flush);

  ClipboardImage image_;
  base::Sha256Stream pixels_;
  /// Rows are stored as the difference to the one above.
  std::vector<uint8_t> above_;
  std::vector<uint8_t> filtered_;
  z_stream zlib_{};
  size_t data_begin_ = 0;
};

}  // namespace platform
