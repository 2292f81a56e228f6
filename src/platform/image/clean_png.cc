/*
 * Builds an RGBA PNG in a string while the rows arrive, and hashes the size and the raw pixels
 * beside it. The constructor writes the signature, IHDR and the start of a single IDAT chunk; each
 * row is filtered, compressed and appended there. finish() ends the zlib stream, fills in the
 * length left open, adds checksum and IEND, and moves the result out, so that a writer gives one
 * file.
 */
#include "platform/image/clean_png.h"

#include <fmt/format.h>

#include <array>

namespace platform {
namespace {

constexpr char signature[] = "\x89PNG\r\n\x1A\n";

std::string big_endian(uint32_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

uint32_t checksum(std::string_view bytes) {
  return static_cast<uint32_t>(
      crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

std::string_view text_of(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

base::Result<> check_image_dimensions(uint32_t width, uint32_t height) {
  auto is_good = [](uint32_t side) { return side >= 1 && side <= most_clipboard_pixels; };
  if (is_good(height) && is_good(width)) return {};
  return base::fail(
      base::ErrorKind::TooLarge,
      fmt::format("Image dimensions must be between 1 and {} pixels", most_clipboard_pixels));
}

CleanPngWriter::CleanPngWriter(uint32_t width, uint32_t height, size_t sample_size)
    : image_{.png = signature, .digest = {}, .width = width, .height = height},
      above_(size_t{4} * width * sample_size),
      filtered_(above_.size() + 1) {
  std::string size = big_endian(width) + big_endian(height);
  // Without the size in the hash, the same bytes as 2x1 and as 1x2 pixels would share a digest.
  pixels_.add(size);
  constexpr char rgba = 6;
  add_chunk("IHDR", size + std::string{static_cast<char>(8 * sample_size), rgba, 0, 0, 0});
  image_.png += big_endian(0) + "IDAT";  // the length is known at the end
  data_begin_ = image_.png.size();
  // Somebody waits for it: better compression takes several times as long.
  deflateInit(&zlib_, 1);
}

CleanPngWriter::~CleanPngWriter() {
  deflateEnd(&zlib_);
}

void CleanPngWriter::add_chunk(std::string_view type, std::string_view data) {
  std::string& png = image_.png;
  png += big_endian(static_cast<uint32_t>(data.size()));
  size_t begin = png.size();
  png.append(type).append(data);
  png += big_endian(checksum(std::string_view(png).substr(begin)));
}

// Needs exactly row_size() bytes: the loop reads that many, while the hash takes whatever the span
// holds. The zeros in `above_` leave the first row unchanged. Differences wrap: 3 below 5 is
// stored as 254, and 254 + 5 gives 3 again.
base::Result<> CleanPngWriter::add_row(std::span<const uint8_t> rgba) {
  pixels_.add(text_of(rgba));
  constexpr uint8_t up = 2;
  filtered_[0] = up;
  for (size_t i = 0; i < above_.size(); ++i) {
    filtered_[i + 1] = static_cast<uint8_t>(rgba[i] - above_[i]);
    above_[i] = rgba[i];
  }
  return compress(filtered_, Z_NO_FLUSH);
}

base::Result<> CleanPngWriter::compress(std::span<const uint8_t> bytes, int flush) {
  std::array<uint8_t, 64 << 10> out;
  zlib_.next_in = const_cast<Bytef*>(bytes.data());
  zlib_.avail_in = static_cast<uInt>(bytes.size());
  // A full buffer may mean that zlib holds more, so it is asked again. If nothing was left, it
  // answers Z_BUF_ERROR, which is no failure here.
  do {
    zlib_.next_out = out.data();
    zlib_.avail_out = out.size();
    int result = deflate(&zlib_, flush);
    if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
      return base::fail(base::ErrorKind::Other, zlib_.msg ? zlib_.msg : zError(result));
    image_.png += text_of({out.data(), out.size() - zlib_.avail_out});
  } while (zlib_.avail_out == 0);
  return {};
}

base::Result<ClipboardImage> CleanPngWriter::finish() {
  TRY(compress({}, Z_FINISH));
  std::string& png = image_.png;
  constexpr size_t type_size = 4, length_size = 4;
  // `data_begin_` is 41: 8 bytes of signature, 25 of IHDR, then length and type. So the length
  // stands at 33, and the checksum, which covers type and data, begins at 37.
  const size_t type_begin = data_begin_ - type_size;
  png.replace(type_begin - length_size, length_size,
              big_endian(static_cast<uint32_t>(png.size() - data_begin_)));
  png += big_endian(checksum(std::string_view(png).substr(type_begin)));
  add_chunk("IEND", "");
  image_.digest = base::to_hex(pixels_.finish());
  return std::move(image_);
}

}  // namespace platform
