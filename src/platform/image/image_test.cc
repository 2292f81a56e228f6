/*
 * Tests picture decoding, frames, PNG writing and SVG drawing. The sample files are expected to
 * show one picture of 32 x 32 pixels in four coloured quarters, so a single helper judges the
 * formats, and the tests for limits, cuts and damage run over the same table. Where a single
 * detail matters, the file is put together or changed byte by byte. Tiny GIF and BMP pictures are
 * turned into texts such as "R.G.", which makes a failure readable.
 */
#include "platform/image/image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "platform/image/frames.h"
#include "platform/image/svg.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;
using Color = std::array<int, 4>;
using Quarters = std::array<Color, 4>;  // above, then below

constexpr Color red = {255, 0, 0, 255}, green = {0, 255, 0, 255}, blue = {0, 0, 255, 255},
                white = {255, 255, 255, 255}, clear = {0, 0, 0, 0};

struct Sample {
  const char* file;
  ImageCodec codec;
  // White in the JPEG samples and in the BMP samples with 24 bits or a palette, transparent in the
  // others.
  Color last_quarter;
};
constexpr Sample samples[] = {
    {"quarters.png", ImageCodec::Png, clear},         {"quarters.jpg", ImageCodec::Jpeg, white},
    {"quarters_cmyk.jpg", ImageCodec::Jpeg, white},   {"quarters.gif", ImageCodec::Gif, clear},
    {"quarters.webp", ImageCodec::Webp, clear},       {"quarters.tiff", ImageCodec::Tiff, clear},
    {"quarters_24.bmp", ImageCodec::Bmp, white},      {"quarters_32.bmp", ImageCodec::Bmp, clear},
    {"quarters_palette.bmp", ImageCodec::Bmp, white}, {"quarters.ico", ImageCodec::Ico, clear},
};

// IMAGE_SAMPLES has to be defined as a string literal by the build, since it is joined with "/" at
// compile time.
std::vector<uint8_t> sample(const char* name) {
  std::string bytes = testing::read_file(std::string(IMAGE_SAMPLES "/") + name);
  return {bytes.begin(), bytes.end()};
}

// A failed ASSERT leaves only this helper; the calling test goes on, which is why loops name the
// current sample with SCOPED_TRACE.
void expect_quarters(const base::Result<Pixels>& pixels, const Quarters& expected) {
  ASSERT_TRUE(pixels) << pixels.error().text;
  ASSERT_EQ(pixels->width, 32u);
  ASSERT_EQ(pixels->height, 32u);
  ASSERT_EQ(pixels->rgba.size(), 32u * 32 * 4);
  for (size_t y = 0; y < 32; ++y) {
    for (size_t x = 0; x < 32; ++x) {
      // Upper left is 0, upper right 1, lower left 2, lower right 3: x = 20, y = 5 gives 0 * 2 + 1
      // = 1.
      const Color& color = expected[y / 16 * 2 + x / 16];
      const uint8_t* pixel = &pixels->rgba[(y * 32 + x) * 4];
      // Two transparent pixels are equal, whatever colour stands behind them.
      if (color[3] == 0 && pixel[3] == 0) continue;
      // JPEG loses a little when it packs a picture, so each channel may be off by 3.
      for (size_t c = 0; c < 4; ++c)
        ASSERT_NEAR(pixel[c], color[c], 3) << "channel " << c << " at " << x << ", " << y;
    }
  }
}

TEST(Image, DecodesEachFormat) {
  for (const Sample& s : samples) {
    SCOPED_TRACE(s.file);
    expect_quarters(decode_image(sample(s.file), s.codec), {red, green, blue, s.last_quarter});
  }
}

TEST(Image, APhotoIsSeenAsTheCameraWasHeld) {
  // Ordered by the Exif orientation, 1 to 8. Number 3 is a half turn, for instance, so the four
  // quarters come in reverse.
  const Quarters seen[] = {{red, green, blue, white}, {green, red, white, blue},
                           {white, blue, green, red}, {blue, white, red, green},
                           {red, blue, green, white}, {blue, red, white, green},
                           {white, green, blue, red}, {green, white, red, blue}};
  for (uint8_t held = 1; held <= 8; ++held) {
    SCOPED_TRACE(int{held});
    // An Exif segment with a single entry, tag 0x0112, the orientation. Its length 0x22 is 34,
    // which counts the length itself but not the two bytes of the marker, so the segment has 36
    // bytes. The literal is split before "Exif" because the E would otherwise belong to the number
    // \x22.
    std::string notes =
        "\xFF\xE1\0\x22"
        "Exif\0\0MM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\1\0\0\0\0\0\0"s;
    // The low byte of the entry's value, which is stored with the high byte first.
    notes[29] = static_cast<char>(held);
    std::vector<uint8_t> file = sample("quarters.jpg");
    // Right behind the two bytes that open every JPEG file.
    file.insert(file.begin() + 2, notes.begin(), notes.end());
    expect_quarters(decode_image(file, ImageCodec::Jpeg), seen[held - 1]);
  }
  // Notes without even a length.
  std::vector<uint8_t> file = sample("quarters.jpg");
  // A length counts its own two bytes, so 0 is impossible. The picture still has to come out,
  // unturned.
  const uint8_t notes[] = {0xFF, 0xE1, 0, 0};
  file.insert(file.begin() + 2, std::begin(notes), std::end(notes));
  expect_quarters(decode_image(file, ImageCodec::Jpeg), seen[0]);
}

TEST(Image, IsRecognizedByItsFirstBytes) {
  for (const Sample& s : samples) EXPECT_EQ(recognize_image(sample(s.file)), s.codec) << s.file;
  // Each text is a near miss: "BM" is too short, the list of cars has letters where a BMP has
  // zeros, and the RIFF text is long enough but names WAVE.
  for (std::string_view text :
       {"", "BM", "BMW and others, a list of cars", "GIF", "RIFF....WAVEfmt  ....", "<svg></svg>"})
    EXPECT_FALSE(recognize_image({reinterpret_cast<const uint8_t*>(text.data()), text.size()}))
        << text;
}

TEST(Image, TellsTooLargeFromBroken) {
  // The first three are each one short of what a sample needs, and the last fits exactly, so an
  // error by one in either direction shows.
  const ImageLimits limits[] = {
      {.width = 31}, {.height = 31}, {.memory = 32 * 32 * 4 - 1}, {32, 32, 32 * 32 * 4}};
  for (const Sample& s : samples) {
    SCOPED_TRACE(s.file);
    std::vector<uint8_t> file = sample(s.file);
    for (const ImageLimits& limit : limits) {
      auto pixels = decode_image(file, s.codec, limit);
      ASSERT_EQ(pixels.has_value(), &limit == &limits[3]);
      if (!pixels) EXPECT_EQ(pixels.error().kind, base::ErrorKind::TooLarge);
    }
    // Half a file has to be an error, not a picture with the rest left blank.
    auto cut = decode_image(std::span(file).first(file.size() / 2), s.codec);
    ASSERT_FALSE(cut);
    EXPECT_EQ(cut.error().kind, base::ErrorKind::InvalidData);
  }
}

TEST(Image, RefusesCutFiles) {
  for (const Sample& s : samples) {
    SCOPED_TRACE(s.file);
    std::vector<uint8_t> file = sample(s.file);
    // Some files end with remarks, which no pixel depends on.
    for (size_t size = 0; size < file.size() * 4 / 5; size += 7)
      EXPECT_FALSE(decode_image(std::span(file).first(size), s.codec)) << size;
  }
}

TEST(Image, SurvivesDamage) {
  // A fixed seed, so that a failure comes back on the next run with the same C library.
  std::srand(1);
  for (const Sample& s : samples) {
    const std::vector<uint8_t> file = sample(s.file);
    // The result is dropped because either outcome is fine: a changed byte may still leave a valid
    // picture. What counts is that decoding returns.
    for (int round = 0; round < 300; ++round) {
      std::vector<uint8_t> damaged = file;
      for (int i = 0; i < 3; ++i)
        damaged[static_cast<size_t>(std::rand()) % file.size()] = static_cast<uint8_t>(std::rand());
      (void)decode_image(damaged, s.codec);
    }
  }
}

TEST(Image, RefusesHugePicturesBeforeTakingMemory) {
  struct Case {
    const char* file;
    ImageCodec codec;
    size_t width_at, height_at;  // the high bytes of both
  };
  // 0x7F goes into a high byte of each number. In the GIF, bytes 6 and 7 hold the width, low byte
  // first, so it becomes 0x7F20 = 32544; with the same height, that is about 4.2 GB of pixels, far
  // above the usual 256 MiB.
  for (Case c :
       {Case{"quarters.png", ImageCodec::Png, 16, 20}, Case{"quarters.jpg", ImageCodec::Jpeg, 0, 0},
        Case{"quarters.gif", ImageCodec::Gif, 7, 9},
        Case{"quarters_24.bmp", ImageCodec::Bmp, 20, 24}}) {
    SCOPED_TRACE(c.file);
    std::vector<uint8_t> file = sample(c.file);
    if (c.codec == ImageCodec::Jpeg) {
      const uint8_t frame[] = {0xFF, 0xC0};
      // JPEG has no fixed place for its size. Behind the frame marker come two bytes of length and
      // one of precision, so the height starts 5 bytes after the marker's beginning, and the width
      // 2 bytes later.
      auto found = std::ranges::search(file, frame).begin() - file.begin();
      c.height_at = static_cast<size_t>(found) + 5;
      c.width_at = c.height_at + 2;
    }
    file[c.width_at] = file[c.height_at] = 0x7F;
    base::Result<Pixels> pixels = decode_image(file, c.codec);
    ASSERT_FALSE(pixels);
    EXPECT_EQ(pixels.error().kind, base::ErrorKind::TooLarge) << pixels.error().text;
  }
}

TEST(Image, AnIconMayBeAPng) {
  const std::vector<uint8_t> png = sample("quarters.png");
  // The 6 bytes of the icon's header and the first 8 of its only entry, which give 32 x 32 pixels.
  std::vector<uint8_t> file = {0, 0, 1, 0, 1, 0, 32, 32, 0, 0, 1, 0, 32, 0};
  // The entry ends with the size of the picture and its start, lowest byte first. The picture
  // begins at 6 + 16 = 22.
  for (uint32_t number : {static_cast<uint32_t>(png.size()), 22u}) {
    for (int shift = 0; shift < 32; shift += 8)
      file.push_back(static_cast<uint8_t>(number >> shift));
  }
  file.insert(file.end(), png.begin(), png.end());
  expect_quarters(decode_image(file, ImageCodec::Ico), {red, green, blue, clear});
}

// ---- Frames ----

/// A picture of four pixels in one row, with a red, a green and a transparent colour.
class GifFile {
 public:
  explicit GifFile(std::string_view extension = {}) {
    // The flags 0x91 announce a shared palette of four colours, 12 bytes. The extension has to
    // stand behind it and before the first frame.
    add("GIF89a\4\0\1\0\x91\0\0"
        "\xFF\0\0"
        "\0\xFF\0"
        "\0\0\0"
        "\0\0\0"sv);
    add(extension);
  }
  /// One pixel. `disposal`: 1 stays, 2 is cleared, 3 gives back what was there.
  GifFile& frame(uint8_t x, uint8_t color, uint8_t disposal, uint8_t hundredths) {
    add("\x21\xF9\4"sv);
    // The lowest bit says that there is a transparent colour, and the 2 names it. Disposal 3 gives
    // 3 << 2 | 1 = 13.
    bytes.insert(bytes.end(), {uint8_t(disposal << 2 | 1), hundredths, 0, 2, 0});
    bytes.insert(bytes.end(), {0x2C, x, 0, 0, 0, 1, 0, 1, 0, 0});
    // Codes of three bits: clear, the colour, the end.
    const int codes = 4 | color << 3 | 5 << 6;
    // For colour 1 the codes are 4 | 8 | 320 = 0x14C, written as 0x4C, 0x01. Before them stand the
    // code size and the block's length, behind them the 0 that ends the data.
    bytes.insert(bytes.end(), {2, 2, uint8_t(codes), uint8_t(codes >> 8), 0});
    return *this;
  }
  void add(std::string_view text) { bytes.insert(bytes.end(), text.begin(), text.end()); }

  std::vector<uint8_t> bytes;
};

/// "R.G. 50": the pixels by their colours, and the delay.
std::string describe(const Pixels& frame, std::chrono::milliseconds delay) {
  std::string text;
  for (size_t at = 0; at < frame.rgba.size(); at += 4) {
    const uint8_t* pixel = &frame.rgba[at];
    text += pixel[3] == 0 ? '.' : pixel[0] ? 'R' : 'G';
  }
  return text + " " + std::to_string(delay.count());
}

TEST(Frames, StandOnTheOnesBefore) {
  GifFile file;
  // The second frame is cleared before the third is drawn, so its G is gone in "R.G."; the third
  // gives back the empty pixel before the fourth, hence "R..R". Delays come in hundredths of a
  // second: 5 becomes 50 ms. The ";" is the mark of the end.
  file.frame(0, 0, 1, 5).frame(1, 1, 2, 0).frame(2, 1, 3, 7).frame(3, 0, 1, 9).add(";");
  auto frames = open_frames(file.bytes, ImageCodec::Gif).value();
  std::vector<std::string> seen;
  while (auto delay = frames->next().value()) seen.push_back(describe(frames->pixels(), *delay));
  EXPECT_EQ(seen, (std::vector<std::string>{"R... 50", "RG.. 0", "R.G. 70", "R..R 90"}));
  EXPECT_EQ(frames->plays(), 1u);
}

TEST(Frames, TellHowOftenTheyAreShown) {
  // The file counts repeats after the first showing: 1 repeat is 2 showings, and 0 is without end.
  for (auto [repeats, plays] :
       {std::pair<char, std::optional<uint32_t>>{0, std::nullopt}, {1, 2}}) {
    std::string extension("\x21\xFF\x0BNETSCAPE2.0\3\1\0\0\0"sv);
    // The last three bytes are the low and high byte of the count and the end of the extension;
    // this is the low one.
    extension[extension.size() - 3] = repeats;
    GifFile file(extension);
    file.frame(0, 0, 1, 5);
    auto frames = open_frames(file.bytes, ImageCodec::Gif).value();
    ASSERT_TRUE(frames->next().value());
    EXPECT_EQ(frames->plays(), plays);
    // The mark of the end is missing.
    EXPECT_FALSE(frames->next().value());
  }
}

TEST(Frames, AStillPictureHasOne) {
  for (auto [name, codec] :
       {std::pair{"quarters.gif", ImageCodec::Gif}, {"quarters.webp", ImageCodec::Webp}}) {
    const std::vector<uint8_t> file = sample(name);
    auto frames = open_frames(file, codec).value();
    ASSERT_TRUE(frames->next().value());
    EXPECT_FALSE(frames->next().value());
    // Asked after next() has given none: the last frame has to remain.
    expect_quarters(frames->pixels(), {red, green, blue, clear});
  }
}

TEST(Image, ReadsBmpFilesThatStartAtTheTop) {
  std::vector<uint8_t> file = sample("quarters_24.bmp");
  file[22] = 0xE0;  // a height of -32
  file[23] = file[24] = file[25] = 0xFF;
  // Only the sign of the height has changed, not the order of the stored rows, so the upper and
  // lower halves swap.
  expect_quarters(decode_image(file, ImageCodec::Bmp), {blue, white, red, green});
}

/// Four pixels by three, whose palette has black, red and green.
std::vector<uint8_t> packed_bmp(char bits, char compression, std::string_view runs) {
  // The pixels start at 0x42 = 66: 14 bytes of file header, 40 of the second header, and three
  // palette colours of 4 bytes. The colours are stored as blue, green, red and a spare byte.
  std::string file = "BM\0\0\0\0\0\0\0\0\x42\0\0\0"s + "\x28\0\0\0\4\0\0\0\3\0\0\0\1\0"s + bits +
                     '\0' + compression + std::string(15, '\0') + "\3\0\0\0\0\0\0\0"s +
                     "\0\0\0\0\0\0\xFF\0\0\xFF\0\0"s;
  file += runs;
  return {file.begin(), file.end()};
}

TEST(Image, UnpacksTheRunsOfBmpFiles) {
  struct Case {
    const char* name;
    char bits, compression;
    std::string_view runs;
    const char* picture;  // rows from the top, or null where it is broken
  };
  // Runs fill the picture from the bottom row, while the texts start at the top. In the first
  // case, four pixels of colour 1 make the last row RRRR; three pixels as they are, padded to an
  // even number of bytes, and a run of one give RGRG; then a step of 2 to the right puts the G in
  // the top row.
  const Case cases[] = {
      {"runs, pixels as they are, a step", 8, 1, "\4\1\0\0\0\3\1\2\1\0\1\2\0\0\0\2\2\0\1\2\0\1"sv,
       "..G. RGRG RRRR"},
      {"two pixels in a byte", 4, 2, "\3\x12\0\0\0\4\x12\x21\0\0\4\x11\0\1"sv, "RRRR RGGR RGR."},
      {"ends early on purpose", 8, 1, "\4\2\0\1"sv, ".... .... GGGG"},
      {"no mark at the end, and runs that are too long", 8, 1, "\x9\1\0\0\4\2\0\0\4\1"sv,
       "RRRR GGGG RRRR"},
      {"a step far out", 8, 1, "\0\2\xFF\xFF\4\1\0\1"sv, ".... .... ...."},
      {"cut in a row", 8, 1, "\4\1\0\0\4\1\0\0\3\1"sv, nullptr},
      {"cut in pixels as they are", 8, 1, "\4\1\0\0\0\4\1"sv, nullptr},
      {"runs of the other depth", 8, 2, "\0\1"sv, nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    auto pixels = decode_image(packed_bmp(c.bits, c.compression, c.runs), ImageCodec::Bmp);
    ASSERT_EQ(pixels.has_value(), c.picture != nullptr);
    if (!pixels) continue;
    std::string picture;
    for (size_t at = 0; at < pixels->rgba.size(); at += 4) {
      // Four pixels of 4 bytes make a row of 16, after which the text has a space.
      if (at > 0 && at % 16 == 0) picture += ' ';
      picture += pixels->rgba[at] ? 'R' : pixels->rgba[at + 1] ? 'G' : '.';
    }
    EXPECT_EQ(picture, c.picture);
  }
}

/// One grey pixel, 16 bits a channel, and nothing said about their brightness.
constexpr std::string_view grey_png =
    "\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR\0\0\0\1\0\0\0\1\x10\2\0\0\0\xC0\xE7\x8F\x9D"
    "\0\0\0\x0BIDAT\x08\xD7\x63\x68\0\3\0\x0A\x87\3\1\x5C\xBE\xB1\xC2\0\0\0\0IEND\xAE\x42\x60\x82"sv;

base::Result<Pixels> decode_png_text(std::string_view file) {
  return decode_image({reinterpret_cast<const uint8_t*>(file.data()), file.size()},
                      ImageCodec::Png);
}

TEST(Image, ColoursOfSixteenBitsAreAsBrightAsOthers) {
  auto pixels = decode_png_text(grey_png);
  ASSERT_TRUE(pixels) << pixels.error().text;
  // A decoder that took 16-bit values for linear light would convert them and give a brighter
  // grey.
  EXPECT_EQ(pixels->rgba, (std::vector<uint8_t>{128, 128, 128, 255}));
}

// Otherwise the library takes memory for whatever length a part claims to have.
TEST(Image, APartOfAPngIsNoLongerThanTheFile) {
  const std::string_view remark = "\x7F\xFF\xFF\xFFtEXtabc";
  // The first 33 bytes are the signature, 8, and the complete header part, 25. Behind them comes a
  // part that claims 0x7FFFFFFF bytes but has three.
  auto pixels = decode_png_text(std::string(grey_png.substr(0, 33)) + std::string(remark));
  ASSERT_FALSE(pixels);
  EXPECT_EQ(pixels.error().text, "PNG: a part is longer than the file");
}

TEST(Image, WritesPngFilesThatItReadsBack) {
  // The first pixel is nearly transparent. Had its colours been multiplied by the alpha on the
  // way, 1, 2 and 3 would be lost.
  Pixels pixels{2, 1, {1, 2, 3, 4, 250, 251, 252, 253}};
  base::Result<std::vector<uint8_t>> file = encode_png(pixels);
  ASSERT_TRUE(file) << file.error().text;
  base::Result<Pixels> again = decode_image(*file, ImageCodec::Png);
  ASSERT_TRUE(again) << again.error().text;
  EXPECT_EQ(again->width, 2u);
  EXPECT_EQ(again->rgba, pixels.rgba);
  EXPECT_FALSE(encode_png({}));
}

// ---- Drawings ----

base::Result<Pixels> draw(std::string_view svg, uint32_t width, uint32_t height) {
  return draw_svg({reinterpret_cast<const uint8_t*>(svg.data()), svg.size()}, width, height);
}

TEST(Svg, IsDrawnAsLargeAsFits) {
  // The right half is half transparent.
  constexpr std::string_view halves = R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2">
      <path fill="#010203" d="M0 0h1v2h-1z"/><path fill="red" fill-opacity="0.5" d="M1 0h1v2h-1z"/></svg>)";
  auto pixels = draw(halves, 2, 4);
  ASSERT_TRUE(pixels) << pixels.error().text;
  // The square drawing keeps its shape and is centred, which leaves an empty row above and below.
  // Half of 255 is rounded up to 128, and the red stays 255 because colours aren't multiplied by
  // alpha.
  EXPECT_EQ(pixels->rgba, (std::vector<uint8_t>{0, 0, 0, 0,   0,   0, 0, 0,    //
                                                1, 2, 3, 255, 255, 0, 0, 128,  //
                                                1, 2, 3, 255, 255, 0, 0, 128,  //
                                                0, 0, 0, 0,   0,   0, 0, 0}));
}

TEST(Svg, SaysWhyItCannotBeDrawn) {
  EXPECT_FALSE(draw("", 8, 8));
  EXPECT_FALSE(draw("<svg", 8, 8));
  EXPECT_EQ(draw("<svg></svg>", 0, 8).error().text, "the picture is empty");
  // At four bytes each, these pixels would take 40 GB.
  EXPECT_EQ(draw("<svg></svg>", 100'000, 100'000).error().kind, base::ErrorKind::TooLarge);
}

}  // namespace
}  // namespace platform
