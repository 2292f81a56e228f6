#include "headless/attachments/attachment_store.h"

#include <fmt/format.h>

#include "base/hex.h"

namespace headless {

bool is_paste_receipt(std::string_view text) {
  return base::is_lower_hex(text, 32);
}

base::Result<std::string> paste_receipt_path(std::string_view receipt) {
  if (!is_paste_receipt(receipt))
    return base::fail(base::ErrorKind::InvalidData, "Invalid attachment receipt");
  return fmt::format("~/{}/{}.png", paste_folder, receipt);
}

static uint32_t read_number(std::string_view bytes) {
  uint32_t number = 0;
  for (char byte : bytes.substr(0, 4)) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

std::optional<PngSize> png_size(std::string_view png) {
  constexpr size_t size_at = 16;  // behind the start and the first chunk's head
  if (!png.starts_with(png_start) || png.size() < size_at + 8) return std::nullopt;
  return PngSize{read_number(png.substr(size_at)), read_number(png.substr(size_at + 4))};
}

base::Result<std::shared_ptr<MuxTransport>> AttachmentStore::as_tunnel() {
  return base::fail(base::ErrorKind::Other, "Not a Corvel tunnel");
}

}  // namespace headless
