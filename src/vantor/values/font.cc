/*
 * Hashes fonts and glyph parameters by mixing their fields one after another, each step building
 * on the last. Values that compare equal must hash equal, so a field dropped from a comparison has
 * to be dropped here too.
 */
#include "vantor/values/font.h"

#include <bit>

using vantor::hash_word;

namespace {

uint64_t bits(float value) {
  // Adding +0 turns -0 into +0 and keeps other numbers. The result fills only the low 32 bits,
  // which leaves callers room to shift it.
  return std::bit_cast<uint32_t>(value + 0.0f);
}  // -0 equals 0

}  // namespace

size_t std::hash<vantor::Font>::operator()(const vantor::Font& font) const {
  uint64_t hash = hash_word(0, std::hash<vantor::SharedText>()(font.family));
  for (const vantor::FontFeature& feature : font.features) {
    hash = hash_word(hash, std::hash<std::string>()(feature.tag));
    hash = hash_word(hash, feature.value);
  }
  for (const vantor::SharedText& family : font.fallbacks)
    hash = hash_word(hash, std::hash<vantor::SharedText>()(family));
  return hash_word(hash, bits(font.weight) << 8 | static_cast<uint64_t>(font.style));
}

size_t std::hash<vantor::RenderGlyphParams>::operator()(
    const vantor::RenderGlyphParams& glyph) const {
  uint64_t hash = hash_word(0, glyph.font_id.value);
  hash = hash_word(hash, glyph.glyph_id.value | bits(glyph.font_size) << 32);
  // The scale takes the upper 32 bits and the four small fields one byte each below, so none
  // overlaps another.
  return hash_word(hash, bits(glyph.scale_factor) << 32 | uint64_t{glyph.subpixel_variant_x} << 24 |
                             uint64_t{glyph.subpixel_variant_y} << 16 |
                             uint64_t{glyph.rendering_mode} << 8 | uint64_t{glyph.is_emoji});
}
