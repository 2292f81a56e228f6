/*
 * Hashes the key of an atlas picture by whichever kind it holds. SVGs, images and masks each start
 * from a number of their own, so equal fields in different kinds don't lead to the same hash by
 * design.
 */
#include "vantor/values/atlas.h"

#include <bit>

using vantor::hash_word;

size_t std::hash<vantor::AtlasKey>::operator()(const vantor::AtlasKey& key) const {
  struct Hasher {
    uint64_t operator()(const vantor::RenderGlyphParams& glyph) const {
      return std::hash<vantor::RenderGlyphParams>()(glyph);
    }
    uint64_t operator()(const vantor::SvgKey& svg) const {
      uint64_t size = uint64_t(uint32_t(svg.size.width)) << 32 | uint32_t(svg.size.height);
      return hash_word(hash_word(1, std::hash<vantor::SharedText>()(svg.path)), size);
    }
    uint64_t operator()(const vantor::ImageKey& image) const {
      return hash_word(hash_word(2, image.image_id), image.frame_index);
    }
    uint64_t operator()(const vantor::MaskKey& mask) const {
      // Adding 0 turns -0 into +0: the two compare equal but differ in their bits.
      uint64_t scale = std::bit_cast<uint32_t>(mask.scale + 0.0f);
      return hash_word(hash_word(3, mask.id), scale << 32 | mask.kind);
    }
  };
  return std::visit(Hasher(), key);
}
