// Pictures that live on the GPU: what they are known by, and where they are.
#pragma once
#include <cstdint>
#include <variant>

#include "vantor/values/font.h"
#include "vantor/values/geometry.h"
#include "vantor/values/shared_text.h"

namespace vantor {

struct SvgKey {
  SharedText path;
  DeviceSize size;
  friend bool operator==(const SvgKey&, const SvgKey&) = default;
};

/// One frame of an image.
struct ImageKey {
  uint64_t image_id = 0;
  uint64_t frame_index = 0;
  friend constexpr bool operator==(const ImageKey&, const ImageKey&) = default;
};

/// A mask of one kind for an object known by its number.
struct MaskKey {
  uint64_t id = 0;
  uint32_t kind = 0;
  float scale = 0;
  friend constexpr bool operator==(const MaskKey&, const MaskKey&) = default;
};

using AtlasKey = std::variant<RenderGlyphParams, SvgKey, ImageKey, MaskKey>;

/// One byte of coverage a pixel, or four of colour.
enum class AtlasTextureKind : uint32_t { Monochrome, Polychrome };

constexpr AtlasTextureKind texture_kind(const AtlasKey& key) {
  auto* glyph = std::get_if<RenderGlyphParams>(&key);
  bool colored = std::holds_alternative<ImageKey>(key) || (glyph && glyph->is_emoji);
  return colored ? AtlasTextureKind::Polychrome : AtlasTextureKind::Monochrome;
}

struct AtlasTextureId {
  uint32_t index = 0;
  AtlasTextureKind kind = AtlasTextureKind::Monochrome;
  friend constexpr auto operator<=>(AtlasTextureId, AtlasTextureId) = default;
};

/// A picture's place in its texture, laid out as the GPU reads it.
struct AtlasTile {
  AtlasTextureId texture_id;
  uint32_t tile_id = 0;
  uint32_t padding = 0;
  DeviceBounds bounds;
  friend constexpr bool operator==(const AtlasTile&, const AtlasTile&) = default;
};
static_assert(sizeof(AtlasTile) == 32);

}  // namespace vantor

template <>
struct std::hash<vantor::AtlasKey> {
  size_t operator()(const vantor::AtlasKey& key) const;
};
