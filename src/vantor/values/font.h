// Fonts as text asks for them, and what the platform says about them.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "vantor/values/geometry.h"
#include "vantor/values/shared_text.h"

namespace vantor {

enum class FontStyle : uint8_t { Normal, Italic, Oblique };

struct FontWeight {
  static constexpr float normal = 400;
  static constexpr float medium = 500;
  static constexpr float semibold = 600;
  static constexpr float bold = 700;
};

/// A list that fonts share instead of copying. Equal when its entries are.
template <class T>
class SharedList {
 public:
  SharedList() = default;
  SharedList(std::vector<T> entries)
      : entries_(entries.empty() ? nullptr
                                 : std::make_shared<const std::vector<T>>(std::move(entries))) {}
  SharedList(std::initializer_list<T> entries) : SharedList(std::vector<T>(entries)) {}

  bool empty() const { return !entries_; }
  const T* begin() const { return entries_ ? entries_->data() : nullptr; }
  const T* end() const { return entries_ ? entries_->data() + entries_->size() : nullptr; }
  size_t size() const { return entries_ ? entries_->size() : 0; }

  friend bool operator==(const SharedList& a, const SharedList& b) {
    if (a.entries_ == b.entries_) return true;
    return a.entries_ && b.entries_ && *a.entries_ == *b.entries_;
  }

 private:
  std::shared_ptr<const std::vector<T>> entries_;
};

/// An OpenType feature and its value: {"liga", 0} switches ligatures off.
struct FontFeature {
  std::string tag;
  uint32_t value = 1;
  friend bool operator==(const FontFeature&, const FontFeature&) = default;
};
using FontFeatures = SharedList<FontFeature>;
/// Families to look in for characters that the font lacks.
using FontFallbacks = SharedList<SharedText>;

struct Font {
  SharedText family = ".SystemUIFont";
  FontFeatures features;
  FontFallbacks fallbacks;
  float weight = FontWeight::normal;
  FontStyle style = FontStyle::Normal;

  friend bool operator==(const Font&, const Font&) = default;
};

/// A font face that the platform has found. Ids are never used again.
struct FontId {
  uint64_t value = 0;
  friend constexpr auto operator<=>(FontId, FontId) = default;
};

/// The number of a glyph in its face.
struct GlyphId {
  uint32_t value = 0;
  friend constexpr auto operator<=>(GlyphId, GlyphId) = default;
};

/// In the font's own units, of which `units_per_em` make its size.
struct FontMetrics {
  uint32_t units_per_em = 1000;
  float ascent = 0;
  float descent = 0;  // below zero under the base line
  float line_gap = 0;
  float underline_position = 0;
  float underline_thickness = 0;
  float cap_height = 0;
  float x_height = 0;
  Bounds bounding_box;
};

/// One glyph at one size and place within the pixel: what its picture depends on.
struct RenderGlyphParams {
  FontId font_id;
  GlyphId glyph_id;
  float font_size = 0;
  float scale_factor = 1;
  /// Quarters of a device pixel.
  uint8_t subpixel_variant_x = 0;
  uint8_t subpixel_variant_y = 0;
  /// 0: as the font recommends; 1: fitted to the grid; 2: not fitted.
  uint8_t rendering_mode = 0;
  bool is_emoji = false;

  friend constexpr bool operator==(const RenderGlyphParams&, const RenderGlyphParams&) = default;
};

/// Mixes one more word into a hash: the fast kind, for maps in memory.
constexpr uint64_t hash_word(uint64_t hash, uint64_t word) {
  hash = (hash + word) * 0xf1357aea2e62a9c5u;
  return std::rotl(hash, 26);
}

}  // namespace vantor

template <>
struct std::hash<vantor::Font> {
  size_t operator()(const vantor::Font& font) const;
};

template <>
struct std::hash<vantor::FontId> {
  size_t operator()(vantor::FontId id) const { return vantor::hash_word(0, id.value); }
};

template <>
struct std::hash<vantor::RenderGlyphParams> {
  size_t operator()(const vantor::RenderGlyphParams& glyph) const;
};
