// What the clipboard holds.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "vantor/values/input_event.h"

namespace vantor {

enum class ImageFormat : uint8_t { Png, Jpeg, Webp, Gif, Svg, Bmp, Tiff };

constexpr std::string_view image_format_name(ImageFormat format) {
  constexpr std::string_view names[] = {"Png", "Jpeg", "Webp", "Gif", "Svg", "Bmp", "Tiff"};
  return names[static_cast<size_t>(format)];
}

/// An image file as it stands.
struct ClipboardImage {
  ImageFormat format = ImageFormat::Png;
  std::vector<uint8_t> bytes;
  /// The same for the same bytes.
  uint64_t id = 0;
  friend bool operator==(const ClipboardImage&, const ClipboardImage&) = default;
};

/// A picture as another program offers it, for those who check it themselves: a PNG file, or a
/// bitmap without the header of its file.
struct CopiedPicture {
  enum class Kind : uint8_t { Png, Bitmap };

  Kind kind = Kind::Png;
  std::string bytes;
};
struct PictureLimits {
  size_t png = 0;
  size_t bitmap = 0;
  /// For a program that says nothing. Many make the picture only when somebody asks for it.
  std::chrono::milliseconds patience{};
};

struct ClipboardText {
  std::string text;
  /// The program's own remark, which only it reads back.
  std::optional<std::string> metadata;
  friend bool operator==(const ClipboardText&, const ClipboardText&) = default;
};

using ClipboardEntry = std::variant<ClipboardText, ClipboardImage, ExternalPaths>;

struct ClipboardItem {
  std::vector<ClipboardEntry> entries;

  static ClipboardItem from_text(std::string text);

  /// The texts of all entries, joined; none where no entry is a text.
  std::optional<std::string> text() const;

  friend bool operator==(const ClipboardItem&, const ClipboardItem&) = default;
};

}  // namespace vantor
