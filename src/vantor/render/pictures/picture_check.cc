/*
 * Compares a frame with a stored PNG, byte by byte, and reports what differs as a GoogleTest
 * failure. expect_picture first decides whether to store or to compare; to compare, it reads the
 * stored picture, insists on equal sizes and counts the channel values that are too far apart. If
 * there are some, the pictures are written out before the failure is added.
 */
#include "vantor/render/pictures/picture_check.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <optional>

#include "platform/image/image.h"
#include "testing/temp_folder.h"

namespace vantor {
namespace {

/// Other processors round otherwise in the last place.
constexpr int tolerance = 3;

std::optional<CapturedFrame> read_png(const std::string& path) {
  if (!std::filesystem::exists(path)) return std::nullopt;
  std::string file = testing::read_file(path);
  base::Result<platform::Pixels> pixels = platform::decode_image(
      {reinterpret_cast<const uint8_t*>(file.data()), file.size()}, platform::ImageCodec::Png);
  if (!pixels) return std::nullopt;
  return CapturedFrame{{static_cast<int32_t>(pixels->width), static_cast<int32_t>(pixels->height)},
                       std::move(pixels->rgba)};
}

/// Where the pictures differ this one is bright.
CapturedFrame difference(const CapturedFrame& a, const CapturedFrame& b) {
  // Both pictures must have the same size, as `b` is read at the indices of `a`. The alpha bytes
  // keep this 255, so the result is opaque.
  CapturedFrame result{a.size, std::vector<uint8_t>(a.rgba.size(), 255)};
  for (size_t i = 0; i < a.rgba.size(); ++i) {
    // Enlarged so that small differences can be seen: 4 becomes 64, and 16 or more ends at 255.
    int away = std::abs(a.rgba[i] - b.rgba[i]) * 16;
    // A difference in the alpha shows in all colours.
    size_t pixel = i - i % 4;
    if (i % 4 != 3) {
      result.rgba[i] = static_cast<uint8_t>(std::min(away, 255));
    } else {
      // Alpha is the last byte of its pixel, so the three colours are already set and can be added
      // to here.
      for (size_t c = pixel; c < i; ++c)
        result.rgba[c] = static_cast<uint8_t>(std::min(result.rgba[c] + away, 255));
    }
  }
  return result;
}

}  // namespace

void write_png(const std::string& path, const CapturedFrame& picture) {
  base::Result<std::vector<uint8_t>> file =
      platform::encode_png({static_cast<uint32_t>(picture.size.width),
                            static_cast<uint32_t>(picture.size.height), picture.rgba});
  if (!file) {
    ADD_FAILURE() << "can't write " << path << ": " << file.error().text;
    return;
  }
  testing::write_file(path, {reinterpret_cast<const char*>(file->data()), file->size()});
}

void expect_picture(const std::string& name, const CapturedFrame& frame) {
  std::string stored = PICTURE_FOLDER "/" + name + ".png";
  if (std::getenv("CORVEL_STORE_PICTURES")) return write_png(stored, frame);

  std::optional<CapturedFrame> expected = read_png(stored);
  if (!expected) {
    write_png(name + ".actual.png", frame);
    FAIL() << stored << " is missing; what was drawn is " << name << ".actual.png";
  }
  // Leaves the function if the sizes differ; the loop below and difference() index both pictures
  // alike.
  ASSERT_EQ(frame.size, expected->size) << name;
  int worst = 0;
  size_t different = 0;
  for (size_t i = 0; i < frame.rgba.size(); ++i) {
    int away = std::abs(frame.rgba[i] - expected->rgba[i]);
    worst = std::max(worst, away);
    // A value that is 3 away passes, one that is 4 away counts. These are channel values, not
    // pixels.
    different += away > tolerance;
  }
  if (different == 0) return;
  write_png(name + ".expected.png", *expected);
  write_png(name + ".actual.png", frame);
  write_png(name + ".difference.png", difference(*expected, frame));
  ADD_FAILURE() << "the picture \"" << name << "\" differs in " << different << " values, by up to "
                << worst << "; see " << name << ".{expected,actual,difference}.png";
}

}  // namespace vantor
