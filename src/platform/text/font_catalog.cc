/*
 * Keeps font faces by family and opens them on demand. Both add() functions fill the lists: one
 * takes an entry as described by the caller, the other reads the descriptions out of a font's
 * bytes. find() sorts a family's entries by distance() and hands them to open() until one works.
 * The catalog owns the faces, so the pointers it gives end with it.
 */
#include "platform/text/font_catalog.h"

#include <hb-ot.h>
#include <hb.h>

#include <algorithm>
#include <cmath>

#include "base/ascii.h"

namespace platform::text {
namespace {

/// Families are told apart without regard to the case of ASCII letters.
std::string key_of(std::string_view family) {
  return base::to_ascii_lower(family);
}

/// Slant counts most, then width, then weight.
float distance(const FontCatalog::Entry& entry, FaceStyle style) {
  // For weight 700 upright, a face of 400 at normal width is 300 away and one of 700 at width 75
  // is 500 away, so the lighter one wins.
  return (entry.style.italic != style.italic ? 10'000.0f : 0) + 20 * std::abs(entry.width - 100) +
         std::abs(entry.style.weight - style.weight);
}

}  // namespace

FontFace* FontCatalog::open(Entry& entry, FaceStyle style) {
  // Asked for 700, a face of 400 is thickened and one of 600 is not. A slanted face is never set
  // upright.
  Imitation imitation{.bold = style.weight >= 600 && entry.style.weight <= 500,
                      .italic = style.italic && !entry.style.italic};
  for (auto& opened : entry.opened) {
    // Can be null: a face that failed once isn't tried again.
    if (opened.imitation == imitation) return opened.face.get();
  }
  if (!entry.bytes) {
    // Entries with the same path share one load of the file.
    FontBytes& file = files_[entry.path];
    if (!file) file = load_font_file(entry.path);
    entry.bytes = file;
  }
  auto face = entry.bytes ? FontFace::open(entry.bytes, entry.index, imitation) : nullptr;
  return entry.opened.emplace_back(imitation, std::move(face)).face.get();
}

FontFace* FontCatalog::find(std::string_view family, FaceStyle style) {
  auto known = by_family_.find(key_of(family));
  if (known == by_family_.end()) return nullptr;
  std::vector<Entry*> entries = known->second;
  // Sorts a copy, so that the family keeps its order; among equals the one added first wins.
  std::ranges::stable_sort(entries, {}, [&](Entry* entry) { return distance(*entry, style); });
  for (Entry* entry : entries) {
    if (FontFace* face = open(*entry, style)) return face;
  }
  return nullptr;
}

FontCatalog::Entry& FontCatalog::add(const std::vector<std::string>& families, Entry entry) {
  // Each entry has its own allocation, because by_family_ points to it while entries_ grows.
  Entry& added = *entries_.emplace_back(std::make_unique<Entry>(std::move(entry)));
  for (const std::string& family : families) {
    std::vector<Entry*>& members = by_family_[key_of(family)];
    // Only an entry's first name is listed, and only if its key is new. The other names still work
    // in find().
    if (members.empty() && &family == families.data()) families_.push_back(family);
    members.push_back(&added);
  }
  return added;
}

bool FontCatalog::add(const FontBytes& bytes) {
  bool found = false;
  for (uint32_t index = 0; index < hb_face_count(bytes.get()); ++index) {
    std::unique_ptr<FontFace> face = FontFace::open(bytes, index);
    if (!face) continue;
    hb_font_t* font = face->shaping();
    char family[256];
    auto name = [&](hb_ot_name_id_t id) {
      unsigned size = sizeof family;
      hb_ot_name_get_utf8(hb_font_get_face(font), id, HB_LANGUAGE_INVALID, &size, family);
      return size > 0;
    };
    // The typographic family comes first, as it can unite weights that the older name splits up. A
    // face with neither name is skipped.
    if (!name(HB_OT_NAME_ID_TYPOGRAPHIC_FAMILY) && !name(HB_OT_NAME_ID_FONT_FAMILY)) continue;
    Entry entry{.bytes = bytes,
                .index = index,
                .style = {.weight = hb_style_get_value(font, HB_STYLE_TAG_WEIGHT),
                          .italic = hb_style_get_value(font, HB_STYLE_TAG_ITALIC) != 0 ||
                                    hb_style_get_value(font, HB_STYLE_TAG_SLANT_ANGLE) != 0},
                .width = hb_style_get_value(font, HB_STYLE_TAG_WIDTH)};
    // Already open for reading its names, so find() needn't open it again.
    entry.opened.emplace_back(Imitation{}, std::move(face));
    add({family}, std::move(entry));
    found = true;
  }
  return found;
}

}  // namespace platform::text
