/*
 * Reads a PNG's size from its first 24 bytes without decoding it, and stores images under random
 * names in the home folder.
 */
#include "peers/gateway/image_desk.h"

#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/random.h"

namespace gateway {
namespace {

constexpr char folder_name[] = ".ondrel-paste-v1";

// The highest byte comes first: 0, 0, 1, 44 gives 300. Without the cast, a signed char above 127
// would fill the upper bits with ones.
uint32_t read_number(std::string_view bytes) {
  uint32_t number = 0;
  for (char byte : bytes.substr(0, 4)) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

}  // namespace

std::optional<ImageSize> png_size(std::string_view png) {
  constexpr size_t size_offset = 16;  // behind the signature and the first chunk's head
  if (!png.starts_with("\x89PNG\r\n\x1A\n") || png.size() < size_offset + 8) return std::nullopt;
  return ImageSize{read_number(png.substr(size_offset)), read_number(png.substr(size_offset + 4))};
}

// Doesn't check the bytes; png_size is a separate call.
base::Result<std::string> store_image(std::string_view png) {
  std::string folder = platform::join_path(platform::home_folder(), folder_name);
  TRY(platform::create_folders(folder));
  std::string id = TRY(platform::random_hex(16));
  platform::File file = TRY(
      platform::disk().open(platform::join_path(folder, id + ".png"), platform::Open::CreateNew));
  TRY(write_all(file, png));
  return id;
}

}  // namespace gateway
