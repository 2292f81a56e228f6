/*
 * Feeds handmade PNG files and packed bitmaps to clipboard_image_from_png, reencode_png and
 * clipboard_image_from_dib. Small builders put the input together: chunk(), header() and
 * image_data() with correct checksums for PNG, Dib::block() for bitmaps. What comes out is judged
 * by decoding it again with decode_image, by its digest, or by the error text. Both formats have
 * tables of accepted and refused inputs, and loops over damaged ones, where the random part only
 * has to return.
 */
#include "platform/image/clipboard_image.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "base/sha256.h"
#include "platform/image/image.h"

namespace platform {
namespace {

using namespace std::string_literals;
using base::Result;

constexpr char signature[] = "\x89PNG\r\n\x1A\n";
constexpr char broken[] = "Invalid or incomplete PNG";
constexpr char broken_bitmap[] = "Invalid or incomplete clipboard bitmap";
constexpr char unsupported_bitmap[] = "Unsupported clipboard bitmap layout";
constexpr char wrong_size[] = "Image dimensions must be between 1 and 8000 pixels";

// Only a view: the text must live until the call that reads it is over, as a temporary does within
// one expression.
std::span<const uint8_t> bytes_of(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string big(uint32_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

// The length is always the true one, so a chunk with a false length has to be written by hand.
std::string chunk(const std::string& type, const std::string& data) {
  std::string body = type + data;
  return big(static_cast<uint32_t>(data.size())) + body +
         big(static_cast<uint32_t>(crc32_z(0, bytes_of(body).data(), body.size())));
}

std::string compressed(const std::string& rows) {
  std::string out(compressBound(rows.size()), '\0');
  uLongf size = out.size();
  compress(reinterpret_cast<Bytef*>(out.data()), &size, bytes_of(rows).data(), rows.size());
  return out.substr(0, size);
}

enum : char { Gray = 0, Rgb = 2, Indexed = 3, GrayAlpha = 4, Rgba = 6 };

// Nothing is checked here, so that cases can ask for a side of 0 or a depth of 3.
std::string header(uint32_t width, uint32_t height, char bits = 8, char type = Rgba,
                   char interlaced = 0) {
  return chunk("IHDR", big(width) + big(height) + std::string{bits, type, 0, 0, interlaced});
}

/// Rows begin with the byte of their filter.
std::string image_data(const std::string& rows) {
  return chunk("IDAT", compressed(rows));
}
const std::string end = chunk("IEND", "");

// Empty for a picture, so that a table can list accepted input with an empty error.
std::string error_of(const Result<ClipboardImage>& image) {
  return image ? "" : image.error().text;
}

/// What another decoder sees.
std::string pixels_of(const Result<ClipboardImage>& image) {
  // Failures come back as text, so that a comparison with the expected pixels prints the reason.
  if (!image) return "failed: " + image.error().text;
  auto pixels = decode_image(bytes_of(image->png), ImageCodec::Png);
  if (!pixels) return "unreadable: " + pixels.error().text;
  EXPECT_EQ(pixels->width, image->width);
  return {pixels->rgba.begin(), pixels->rgba.end()};
}

// ---- PNG ----

const std::string two_pixels = "\x00\x01\x02\x03\x04\x05\x06\x07\x08"s;
const std::string two_rgba = two_pixels.substr(1);

// Both files hold the same two pixels, one of them among chunks that say more. As both take the
// same path through CleanPngWriter, even the compressed bytes must agree.
TEST(ClipboardPng, OnlyThePixelsRemain) {
  const std::string body = header(2, 1) + image_data(two_pixels) + end;
  std::string with_all = signature + header(2, 1);
  for (const char* type : {"gAMA", "iCCP", "tEXt", "zTXt", "eXIf", "pHYs"})
    with_all += chunk(type, "made by somebody, somewhere");
  with_all += image_data(two_pixels) + chunk("tIME", "yesterday") + end + "more";

  auto plain = clipboard_image_from_png(bytes_of(signature + body));
  auto clean = clipboard_image_from_png(bytes_of(with_all));
  ASSERT_TRUE(plain && clean) << error_of(plain) << error_of(clean);
  EXPECT_EQ(pixels_of(clean), two_rgba);
  EXPECT_EQ(clean->png, plain->png);
  // Computed here from its parts: width, height and the raw pixels, the numbers with their highest
  // byte first.
  EXPECT_EQ(clean->digest, base::sha256_hex(big(2) + big(1) + two_rgba));
  EXPECT_EQ(clean->png.find("somebody"), std::string::npos);
  EXPECT_TRUE(clean->png.starts_with(signature + header(2, 1)));
  EXPECT_TRUE(clean->png.ends_with(end));
  EXPECT_EQ(error_of(reencode_png(bytes_of(with_all), false)), broken) << "something follows it";
}

TEST(ClipboardPng, EveryKindOfPixelBecomesRgba) {
  struct Case {
    const char* name;
    std::string file;
    std::string rgba;
  };
  // 0x40 begins with the bits 01, so the gray pixels are black and then white. tRNS has one entry,
  // which gives colour 0 an alpha of 0x80, while colour 1 has none and stays opaque.
  const Case cases[] = {
      {"1 bit of gray", header(2, 1, 1, Gray) + image_data("\x00\x40"s),
       "\x00\x00\x00\xFF\xFF\xFF\xFF\xFF"s},
      {"gray and alpha", header(1, 1, 8, GrayAlpha) + image_data("\x00\x07\x09"s),
       "\x07\x07\x07\x09"s},
      {"a palette with transparency",
       header(2, 1, 8, Indexed) + chunk("PLTE", "\x01\x02\x03\x04\x05\x06"s) +
           chunk("tRNS", "\x80"s) + image_data("\x00\x00\x01"s),
       "\x01\x02\x03\x80\x04\x05\x06\xFF"s},
      {"interlaced", header(1, 1, 8, Rgb, 1) + image_data("\x00\x01\x02\x03"s),
       "\x01\x02\x03\xFF"s},
  };
  for (const Case& c : cases)
    EXPECT_EQ(pixels_of(clipboard_image_from_png(bytes_of(signature + c.file + end))), c.rgba)
        << c.name;

  // 16 bits stay, and the digest tells them in the file's order.
  auto deep = clipboard_image_from_png(bytes_of(signature + header(1, 1, 16, Rgb) +
                                                image_data("\x00\x01\x02\x03\x04\x05\x06"s) + end));
  ASSERT_TRUE(deep) << error_of(deep);
  EXPECT_EQ(deep->digest, base::sha256_hex(big(1) + big(1) + "\x01\x02\x03\x04\x05\x06\xFF\xFF"s));
  EXPECT_TRUE(deep->png.starts_with(signature + header(1, 1, 16, Rgba)));
}

TEST(ClipboardPng, WhatIsNotOneWholePictureIsRefused) {
  const std::string data = image_data(two_pixels);
  const std::string picture = header(2, 1) + data;
  // One zlib stream cut in two, as IDAT chunks may split it anywhere. The halves are accepted side
  // by side and refused with a tEXt between them.
  const std::string half = compressed(two_pixels).substr(0, 5);
  const std::string rest = compressed(two_pixels).substr(5);
  // 0x500001 is one more than largest_clipboard_png. The input ends after the type, yet the error
  // is about size, since the length is judged before the missing data.
  const std::string too_long = "\x00\x50\x00\x01IDAT"s;
  struct Case {
    std::string file;
    std::string error;
  };
  // ABCD is refused because its capital first letter makes it critical, and a second IHDR for the
  // same reason. The long tEXt breaks the limit only together with what surrounds it: 33 bytes
  // before it, 5 MiB - 40 of text and 12 of frame are 5 bytes too many.
  const Case cases[] = {
      {picture + end, ""},
      {header(2, 1) + chunk("IDAT", half) + chunk("IDAT", rest) + end, ""},
      {"", broken},
      {header(2, 1) + end, broken},
      {picture, broken},
      {picture + chunk("IEND", "x"), broken},
      {header(2, 1) + chunk("IDAT", half) + chunk("tEXt", "t") + chunk("IDAT", rest) + end, broken},
      {picture + chunk("PLTE", "abc") + end, broken},
      {header(2, 1) + picture + end, broken},
      {header(2, 1) + chunk("ABCD", "") + data + end, broken},
      {header(2, 1) + chunk("acTL", "") + data + end, "Animated PNG is not supported"},
      {picture + chunk("fdAT", "") + end, "Animated PNG is not supported"},
      {header(2, 2) + data + end, broken},
      {header(2, 1, 3) + data + end, broken},
      {header(0, 1) + data + end, wrong_size},
      {header(8001, 1) + data + end, wrong_size},
      {header(1, 0xFFFFFFFF) + data + end, wrong_size},
      {header(2, 1) + too_long, "PNG exceeds the attachment size limit"},
      {header(2, 1) + chunk("tEXt", std::string(largest_clipboard_png - 40, 't')) + data + end,
       "PNG exceeds the attachment size limit"},
  };
  for (const Case& c : cases)
    EXPECT_EQ(error_of(reencode_png(bytes_of(signature + c.file), false)), c.error)
        << testing::PrintToString(c.file.substr(0, 99));
}

TEST(ClipboardPng, DamageNeverPasses) {
  const std::string good = signature + header(2, 1) + image_data(two_pixels) + end;
  // Flips one bit of each byte in turn, and cuts the file at each length short of the whole.
  for (size_t i = 0; i < good.size(); ++i) {
    std::string bad = good;
    bad[i] = static_cast<char>(bad[i] ^ 0x10);
    EXPECT_FALSE(clipboard_image_from_png(bytes_of(bad))) << "byte " << i;
    EXPECT_FALSE(clipboard_image_from_png(bytes_of(good.substr(0, i)))) << "cut at " << i;
  }
  // Also with checksums that fit: whatever the decoder is given, it survives.
  std::mt19937 random(1);
  // The seed is fixed, so each run tries the same files. Depths run from 1 to 16 and colour types
  // from 0 to 6, with combinations among them that PNG doesn't allow.
  for (int i = 0; i < 2000; ++i) {
    std::string head =
        big(1 + random() % 9) + big(1 + random() % 9) +
        std::string{static_cast<char>(1 << random() % 5), static_cast<char>(random() % 7), 0, 0,
                    static_cast<char>(random() % 2)};
    std::string noise(random() % 300, '\0');
    // At least four bytes in five are below 5, the range of the PNG filter types, so that many
    // rows get past that first check.
    for (char& byte : noise) byte = static_cast<char>(random() % 5 ? random() % 5 : random());
    std::string file = signature + chunk("IHDR", head) + chunk("PLTE", noise.substr(0, 6)) +
                       chunk("tRNS", noise.substr(0, 2)) + image_data(noise) + end;
    (void)clipboard_image_from_png(bytes_of(file));
  }
}

// ---- Bitmaps ----

struct Dib {
  uint32_t header = 40;
  uint32_t width = 1;
  int32_t height = 1;
  uint32_t bits = 32;
  uint32_t compression = 0;
  uint32_t image_size = 0;
  uint32_t colors = 0;
  std::vector<uint32_t> masks = {};
  std::string rest = {};  // colours and pixels

  // Writes the lowest byte first: 40 becomes 28 00 00 00. `out` must already reach to `at + size`.
  static void put(std::string& out, size_t at, uint32_t value, size_t size = 4) {
    for (size_t i = 0; i < size; ++i) out[at + i] = static_cast<char>(value >> 8 * i);
  }
  std::string block() const {
    // Masks begin at byte 40. Three of them stretch a 40-byte header to 52 bytes, but lie within
    // one of 124. At least 40 bytes are there even if `header` says 12, so each put below fits.
    std::string out(std::max<size_t>(header, 40 + 4 * masks.size()), '\0');
    put(out, 0, header);
    put(out, 4, width);
    put(out, 8, static_cast<uint32_t>(height));
    put(out, 12, 1, 2);
    put(out, 14, bits, 2);
    put(out, 16, compression);
    put(out, 20, image_size);
    put(out, 32, colors);
    for (size_t i = 0; i < masks.size(); ++i) put(out, 40 + 4 * i, masks[i]);
    return out + rest;
  }
};

TEST(ClipboardBitmap, EveryLayoutBecomesRgba) {
  const std::vector<uint32_t> usual = {0xFF0000, 0xFF00, 0xFF};
  struct Case {
    const char* name;
    Dib dib;
    std::string rgba;
  };
  // Narrow channels are stretched to 255: in 5-6-5, 0x0400 is green 32 of 63, so 130 or 0x82; in
  // 5-5-5 it is red 1 of 31, so 8. The 1-bit row 0x40 picks colour 0, then colour 1, and is padded
  // to 4 bytes.
  const Case cases[] = {
      {"no alpha at all",
       {.width = 2, .rest = "\x03\x02\x01\x00\x06\x05\x04\x00"s},
       "\x01\x02\x03\xFF\x04\x05\x06\xFF"s},
      {"some alpha",
       {.width = 2, .rest = "\x03\x02\x01\x00\x06\x05\x04\x09"s},
       "\x01\x02\x03\x00\x04\x05\x06\x09"s},
      {"alpha that is named",
       {.header = 124, .masks = {0, 0, 0, 0xFF000000}, .rest = "\x03\x02\x01\x00"s},
       "\x01\x02\x03\x00"s},
      {"24 bits, with a padded row",
       {.bits = 24, .rest = "\x03\x02\x01\x77"s},
       "\x01\x02\x03\xFF"s},
      {"masks behind the header",
       {.compression = 3, .masks = usual, .rest = "\x03\x02\x01\x77"s},
       "\x01\x02\x03\xFF"s},
      {"5-6-5",
       {.width = 2,
        .bits = 16,
        .compression = 3,
        .masks = {0xF800, 0x7E0, 0x1F},
        .rest = "\xE0\x07\x00\x04"s},
       "\x00\xFF\x00\xFF\x00\x82\x00\xFF"s},
      {"5-5-5",
       {.width = 2, .bits = 16, .rest = "\x00\x7C\x00\x04"s},
       "\xFF\x00\x00\xFF\x08\x00\x00\xFF"s},
      {"1 bit, and two colours",
       {.width = 2,
        .bits = 1,
        .colors = 2,
        .rest = "\x03\x02\x01\x00\x06\x05\x04\x00\x40\x00\x00\x00"s},
       "\x01\x02\x03\xFF\x04\x05\x06\xFF"s},
      {"from below",
       {.height = 2, .rest = "\x03\x02\x01\x01\x06\x05\x04\x01"s},
       "\x04\x05\x06\x01\x01\x02\x03\x01"s},
      {"from above",
       {.height = -2, .rest = "\x03\x02\x01\x01\x06\x05\x04\x01"s},
       "\x01\x02\x03\x01\x04\x05\x06\x01"s},
  };
  for (const Case& c : cases)
    EXPECT_EQ(pixels_of(clipboard_image_from_dib(bytes_of(c.dib.block()))), c.rgba) << c.name;

  // The same pixels are the same picture, wherever they come from.
  auto png = clipboard_image_from_png(
      bytes_of(signature + header(1, 1) + image_data("\x00\x01\x02\x03\x04"s) + end));
  // The alpha of 4 isn't zero, so the fourth byte counts though no mask names it.
  auto bitmap = clipboard_image_from_dib(bytes_of(Dib{.rest = "\x03\x02\x01\x04"}.block()));
  ASSERT_TRUE(png && bitmap);
  EXPECT_EQ(png->digest, bitmap->digest);
  EXPECT_EQ(png->png, bitmap->png);
}

TEST(ClipboardBitmap, WhatIsNotExactlyRightIsRefused) {
  const std::string pixel = "\x03\x02\x01\x04";
  struct Case {
    Dib dib;
    std::string error;
  };
  // Lengths are chosen so that no other check answers first: the 1028 bytes for compression 1 are
  // a full palette of 1024 and a padded row of 4. 0xC8 is index 200 in a table of 16 colours. 8000
  // by 8000 is an allowed size, but would need 256000000 bytes of pixels.
  const Case cases[] = {
      {{.image_size = 4, .rest = pixel + "more"}, ""},
      {{}, broken_bitmap},
      {{.image_size = 5, .rest = pixel + "more"}, broken_bitmap},
      {{.header = 41, .rest = pixel}, unsupported_bitmap},
      {{.header = 12, .rest = pixel}, unsupported_bitmap},
      {{.width = 0x80000000, .rest = pixel}, wrong_size},
      {{.width = 8001, .rest = pixel}, wrong_size},
      {{.height = std::numeric_limits<int32_t>::min(), .rest = pixel}, wrong_size},
      {{.width = 8000, .height = 8000, .rest = pixel}, broken_bitmap},
      {{.bits = 2, .rest = pixel}, unsupported_bitmap},
      {{.bits = 8, .compression = 1, .rest = std::string(1028, 'x')}, unsupported_bitmap},
      {{.bits = 24, .compression = 3, .masks = {1, 2, 4}, .rest = pixel}, unsupported_bitmap},
      {{.bits = 8, .colors = 257, .rest = std::string(1100, 'x')}, broken_bitmap},
      {{.bits = 8, .colors = 16, .rest = std::string(64, 'x') + "\xC8___"}, broken_bitmap},
      {{.colors = 0xFFFFFFFF, .rest = pixel}, broken_bitmap},
      {{.header = 124, .masks = {0, 0, 0, 0xFF0000}, .rest = pixel}, unsupported_bitmap},
      {{.compression = 3, .masks = {0xFF, 0xFF, 0xFF00}, .rest = pixel}, broken_bitmap},
      {{.compression = 3, .masks = {0x0F0F, 0xF0, 0xF000}, .rest = pixel}, broken_bitmap},
      {{.compression = 3, .masks = {0, 0xF0, 0xF000}, .rest = pixel}, broken_bitmap},
      {{.bits = 16, .compression = 3, .masks = {0xF0000, 0xF0, 0xF00}, .rest = pixel},
       broken_bitmap},
      {{.compression = 6, .masks = {0xFF, 0xFF00, 0xFF0000, 0}, .rest = pixel}, broken_bitmap},
      {{.header = 52, .compression = 6, .masks = {0xFF, 0xFF00, 0xFF0000}, .rest = pixel},
       broken_bitmap},
  };
  for (const Case& c : cases)
    EXPECT_EQ(error_of(clipboard_image_from_dib(bytes_of(c.dib.block()))), c.error) << &c - cases;

  std::string profile = Dib{.header = 124, .rest = pixel}.block();
  // The place of a profile is set and its length left at 0: one of the two is enough to refuse.
  Dib::put(profile, 112, 124);
  EXPECT_EQ(error_of(clipboard_image_from_dib(bytes_of(profile))), unsupported_bitmap);
  // Three bytes are too few even for the field with the header's size.
  EXPECT_EQ(error_of(clipboard_image_from_dib(bytes_of("\x28\x00\x00"s))), broken_bitmap);
}

TEST(ClipboardBitmap, DamageIsSurvived) {
  std::mt19937 random(2);
  const uint32_t headers[] = {40, 52, 56, 108, 124};
  for (int i = 0; i < 20'000; ++i) {
    // Values stay near what is valid, so that blocks can get past the header: heights run from -4
    // to 4, and compression is 0, 3 or 6. A depth of 2 and sides of 0 are among them and are
    // refused.
    std::string block = Dib{.header = headers[random() % 5],
                            .width = static_cast<uint32_t>(random() % 40),
                            .height = static_cast<int32_t>(random() % 9) - 4,
                            .bits = 1u << random() % 6,
                            .compression = static_cast<uint32_t>(random() % 3 * 3),
                            .rest = std::string(random() % 600, 'r')}
                            .block();
    for (int damage = 0; damage < 3; ++damage)
      block[random() % block.size()] = static_cast<char>(random());
    // About one block in four is cut, perhaps down to nothing. Until then it has at least 40
    // bytes, so no remainder is taken by zero.
    block.resize(random() % 4 ? block.size() : random() % block.size());
    (void)clipboard_image_from_dib(bytes_of(block));
  }
}

}  // namespace
}  // namespace platform
