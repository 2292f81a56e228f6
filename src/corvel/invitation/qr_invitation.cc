/*
 * Reads a pairing invitation from a picture of its QR code. The path leads from the file's bytes
 * to shades of grey, to the text of the one code in them, and to the parser; the first step that
 * fails ends it with its sentence. The search looks at the picture as it is and inverted, each
 * also with small gaps closed, and OneCode checks that all these looks found the same code.
 */
#include "corvel/invitation/qr_invitation.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "base/utf8.h"
#include "platform/image/image.h"
#include "platform/os/disk.h"

namespace corvel {

using platform::GreyPixels;
// The errors are views of literals, so they can be passed on and kept without a copy.
template <class T>
using Outcome = std::expected<T, std::string_view>;

static constexpr std::unexpected<std::string_view> unreadable("Could not read the QR image.");
static constexpr std::unexpected<std::string_view> too_large(
    "QR image exceeds 16 MiB, 8192 pixels per side or 16 megapixels.");
static constexpr std::unexpected<std::string_view> no_picture(
    "Expected a single, valid PNG or JPEG image within the size limits.");
static constexpr std::unexpected<std::string_view> no_code(
    "No readable QR code found. Try a closer crop with a little margin.");
static constexpr std::unexpected<std::string_view> several_codes(
    "Multiple QR codes found. Crop the image to one invitation.");
static constexpr std::unexpected<std::string_view> no_invitation(
    "Expected a pairing invitation or a successful pair --json response.");

// ---- The file ----

static constexpr size_t largest_file = 16 << 20;

static Outcome<std::string> read_picture_file(const std::string& path) {
  base::Result<platform::FileInfo> info = platform::disk().info(path);
  // Devices and pipes are turned away here, since reading them might never end.
  if (!info || info->kind != platform::FileKind::File) return unreadable;
  if (info->size > largest_file) return too_large;
  // It may have grown since.
  base::Result<std::string> bytes = platform::read_file(path, largest_file + 1);
  if (!bytes) return unreadable;
  // The read was allowed one byte over the limit, which tells a file of exactly 16 MiB from a
  // larger one.
  if (bytes->size() > largest_file) return too_large;
  return *std::move(bytes);
}

/// The picture in shades of grey, on white where it lets something through.
static GreyPixels to_grey(const platform::Pixels& picture) {
  GreyPixels grey{picture.width, picture.height, {}};
  grey.light.reserve(picture.rgba.size() / 4);
  for (size_t i = 0; i < picture.rgba.size(); i += 4) {
    const uint8_t* pixel = &picture.rgba[i];
    // The weights add up to 10,000, so white stays 255; pure red gives 2126 * 255 / 10,000 = 54.
    uint32_t light = (2126u * pixel[0] + 7152u * pixel[1] + 722u * pixel[2]) / 10'000;
    // Alpha scales the distance from white: black at alpha 128 becomes 255 - 128 = 127, and at
    // alpha 0 any colour becomes 255.
    grey.light.push_back(static_cast<uint8_t>(255 - (255 - light) * pixel[3] / 255));
  }
  return grey;
}

Outcome<GreyPixels> decode_qr_image(std::span<const uint8_t> file) {
  using platform::ImageCodec;
  // The memory is 16 million pixels of 4 bytes. A picture of 8192 by 8192 keeps to both sides but
  // has 67 million pixels, so this limit refuses it.
  constexpr platform::ImageLimits limits{.width = 8192, .height = 8192, .memory = 4 * 16'000'000};
  std::optional<ImageCodec> codec = platform::recognize_image(file);
  // An unrecognized file has an empty codec, which differs from both, so past this line codec
  // holds a value.
  if (codec != ImageCodec::Png && codec != ImageCodec::Jpeg) return no_picture;
  base::Result<platform::Pixels> picture = platform::decode_image(file, *codec, limits);
  if (picture) return to_grey(*picture);
  if (picture.error().kind == base::ErrorKind::TooLarge) return too_large;
  return no_picture;
}

// ---- The code ----

/// Every pixel becomes a block: codes in small pictures have too few pixels to find.
static GreyPixels enlarged(const GreyPixels& picture, uint32_t times) {
  GreyPixels large{picture.width * times, picture.height * times, {}};
  large.light.reserve(size_t{large.width} * large.height);
  for (uint32_t y = 0; y < large.height; ++y) {
    const uint8_t* row = &picture.light[size_t{y / times} * picture.width];
    for (uint32_t x = 0; x < large.width; ++x) large.light.push_back(row[x / times]);
  }
  return large;
}

/// The picture with white around it, which codes need to be found.
static GreyPixels on_canvas(const GreyPixels& picture) {
  // bridge_gaps relies on this border: its windows of five pixels may run over the end of a row,
  // but there they touch only white and are skipped.
  constexpr uint32_t border = 8;
  GreyPixels canvas{picture.width + 2 * border, picture.height + 2 * border, {}};
  canvas.light.assign(size_t{canvas.width} * canvas.height, 255);
  for (uint32_t y = 0; y < picture.height; ++y) {
    std::copy_n(&picture.light[size_t{y} * picture.width], picture.width,
                &canvas.light[size_t{y + border} * canvas.width + border]);
  }
  return canvas;
}

/// Darkens light gaps of up to three pixels between dark ones, as between the modules of a code
/// that is drawn with lines. Whether there were any.
static bool bridge_gaps(GreyPixels& canvas) {
  bool has_changed = false;
  std::vector<uint8_t>& p = canvas.light;
  // First along the rows, then down the columns, where the next pixel is one canvas width away.
  // The second pass sees what the first has darkened.
  for (size_t step : {size_t{1}, size_t{canvas.width}}) {
    for (size_t i = 0; i + 4 * step < p.size(); ++i) {
      const uint8_t end = p[i + 4 * step];
      // A window of five needs dark ends and a second pixel lighter than the first. With 10, 200,
      // 200, 30, 40, dark is 40: both 200s become 40, and the 30 stays.
      if (p[i] >= 128 || p[i + step] <= p[i] || end >= 128) continue;
      const uint8_t dark = std::max(p[i], end);
      for (size_t gap = 1; gap <= 3; ++gap) {
        uint8_t& pixel = p[i + gap * step];
        if (pixel <= dark) continue;
        pixel = dark;
        has_changed = true;
      }
    }
  }
  return has_changed;
}

namespace {

/// The same code is found in several looks at a picture; another one is an error.
class OneCode {
 public:
  /// False when it is another one.
  bool take(const platform::FoundQr& code) {
    // In pixels of the canvas. Closing gaps or inverting may shift the corner that is found a
    // little. All looks have the same border and scale, so their positions can be compared.
    constexpr int tolerance = 4;
    if (!corner_) corner_ = {code.x, code.y};
    if (std::abs(code.x - corner_->first) > tolerance ||
        std::abs(code.y - corner_->second) > tolerance)
      return false;
    // A code that was found but not read still counts by its place, so a second code elsewhere is
    // noticed even if it is unreadable.
    if (!code.payload) return true;
    if (!payload) payload = code.payload;
    return *code.payload == *payload;
  }

  std::optional<std::string> payload;

 private:
  std::optional<std::pair<int, int>> corner_;
};

}  // namespace

Outcome<std::string> find_single_qr(GreyPixels picture) {
  // Sides of up to 256 grow to at most 1024.
  if (std::max(picture.width, picture.height) <= 256) picture = enlarged(picture, 4);
  OneCode code;
  // A look that finds nothing is no error: all_of is true for an empty list.
  auto look_at = [&](const GreyPixels& canvas) {
    return std::ranges::all_of(platform::find_qr_codes(canvas),
                               [&](const platform::FoundQr& found) { return code.take(found); });
  };
  // Goes on after a payload is found, since another code may show only in a later look.
  for (bool is_inverted : {false, true}) {
    if (is_inverted)
      for (uint8_t& pixel : picture.light) pixel = static_cast<uint8_t>(255 - pixel);
    GreyPixels canvas = on_canvas(picture);
    if (!look_at(canvas)) return several_codes;
    // If no gap was closed, the canvas is unchanged and a second look would find the same.
    if (bridge_gaps(canvas) && !look_at(canvas)) return several_codes;
  }
  // Codes that were found but never read end here too.
  if (!code.payload) return no_code;
  return *std::move(code.payload);
}

Outcome<PairingInvitation> read_qr_invitation(const std::string& path) {
  Outcome<std::string> file = read_picture_file(path);
  if (!file) return std::unexpected(file.error());
  Outcome<GreyPixels> picture =
      decode_qr_image({reinterpret_cast<const uint8_t*>(file->data()), file->size()});
  if (!picture) return std::unexpected(picture.error());
  Outcome<std::string> payload = find_single_qr(*std::move(picture));
  if (!payload) return std::unexpected(payload.error());
  // A QR code can hold any bytes, so they are checked before the parser takes them as text.
  if (!base::is_valid_utf8(*payload)) return no_invitation;
  return headless::parse_pairing_text(*payload);
}

}  // namespace corvel
