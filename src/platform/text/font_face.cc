/*
 * Opens a font twice over the same bytes: HarfBuzz answers questions about characters, widths and
 * metrics, and FreeType draws. FontFace::open() creates both, gives them the same variable axes,
 * refuses what can't be shaped or drawn, and has measure() read the metrics once. The loaders at
 * the top differ in who owns the bytes, which a face then shares for as long as it lives. Sizes
 * and positions come out in the font's own units, with y upwards.
 */
#include "platform/text/font_face.h"

#include <ft2build.h>
#include <hb-ot.h>
#include <hb.h>
#include FT_FREETYPE_H
#include FT_MULTIPLE_MASTERS_H

#include <cmath>

#include "platform/os/disk.h"

namespace platform::text {

// ---- Files ----

namespace {

// Takes over the caller's reference to the blob, which is given back when the last holder goes.
FontBytes share(hb_blob_t* blob) {
  return FontBytes(blob, hb_blob_destroy);
}

template <class Bytes>
FontBytes keep(Bytes bytes) {
  // Moved to the heap before data() is asked for: a short string keeps its characters inside
  // itself, so a later move would change their address. The blob deletes the object when it is
  // done.
  auto* kept = new Bytes(std::move(bytes));
  return share(hb_blob_create(reinterpret_cast<const char*>(kept->data()),
                              static_cast<unsigned>(kept->size()), HB_MEMORY_MODE_READONLY, kept,
                              [](void* kept) { delete static_cast<Bytes*>(kept); }));
}

}  // namespace

FontBytes load_font_file(const std::string& path) {
  // Packages replace a file by another one: the old one can be mapped, which takes no
  // memory. What people copy into their own folders is written into the very same file.
  if (path.starts_with("/usr/share/")) {
    hb_blob_t* blob = hb_blob_create_from_file_or_fail(path.c_str());
    return blob ? share(blob) : nullptr;
  }
  base::Result<std::string> content = read_file(path);
  // Read into memory, since a mapped file that shrinks in place can bring the program down at the
  // next access.
  return content ? keep(*std::move(content)) : nullptr;
}

FontBytes borrow_font(std::span<const uint8_t> bytes) {
  // Nothing is copied and there is nothing to call at the end, so the bytes must outlast every
  // face opened from them.
  return share(hb_blob_create(reinterpret_cast<const char*>(bytes.data()),
                              static_cast<unsigned>(bytes.size()), HB_MEMORY_MODE_READONLY, nullptr,
                              nullptr));
}

FontBytes keep_font(std::vector<uint8_t> bytes) {
  return keep(std::move(bytes));
}

// ---- Opening ----

void FontFace::Close::operator()(hb_font_t* font) const {
  hb_font_destroy(font);
}

void FontFace::Close::operator()(FT_FaceRec_* face) const {
  // Fetched first, because closing the face frees the glyph that knows the library. The library
  // goes last, as it would take an open face with it.
  FT_Library library = face->glyph->library;
  FT_Done_Face(face);
  FT_Done_FreeType(library);
}

namespace {

/// Has a variable font drawn as it is shaped. FreeType could choose a named instance by
/// itself, but reads negative values wrongly: slanted letters would stand upright.
void copy_axes(hb_font_t* shaping, FT_Face drawing) {
  unsigned count = 0;
  const float* values = hb_font_get_var_coords_design(shaping, &count);
  std::vector<FT_Fixed> axes;
  // FreeType wants 16.16 fixed point: a slant of -12 becomes -786,432.
  for (float value : std::span(values, count)) axes.push_back(std::lround(value * 0x10000));
  // A font without axes has a count of 0 and is left as it is.
  if (count > 0) FT_Set_Var_Design_Coordinates(drawing, count, axes.data());
}

}  // namespace

std::unique_ptr<FontFace> FontFace::open(const FontBytes& bytes, uint32_t index,
                                         Imitation imitation) {
  std::unique_ptr<FontFace> face(new FontFace);
  face->bytes_ = bytes;
  face->imitation_ = imitation;

  // The upper half of the index is a named instance of a variable font, from 1.
  hb_face_t* shaping = hb_face_create(bytes.get(), index & 0xFFFF);
  face->shaping_.reset(hb_font_create(shaping));
  // The font holds a reference of its own to the face.
  hb_face_destroy(shaping);
  if (index >> 16) hb_font_set_var_named_instance(face->shaping_.get(), (index >> 16) - 1);

  // Every face has a library of its own: they then need no lock between them.
  FT_Library library = nullptr;
  if (FT_Init_FreeType(&library)) return nullptr;
  unsigned size = 0;
  const char* data = hb_blob_get_data(bytes.get(), &size);
  FT_Face drawing = nullptr;
  if (FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(data), size, index & 0xFFFF,
                         &drawing)) {
    // Until drawing_ has the face, nothing else would free the library. From then on, Close frees
    // both, also on the early return below.
    FT_Done_FreeType(library);
    return nullptr;
  }
  face->drawing_.reset(drawing);
  copy_axes(face->shaping_.get(), drawing);
  // Fonts in old formats have no tables to shape with.
  face->is_color_ = FT_HAS_COLOR(drawing);
  if (!FT_IS_SFNT(drawing) || !(FT_IS_SCALABLE(drawing) || face->is_color_)) return nullptr;
  face->measure();
  return face;
}

void FontFace::measure() {
  hb_font_t* font = shaping_.get();
  auto metric = [&](hb_ot_metrics_tag_t tag) {
    hb_position_t position = 0;
    // Nothing changes the font's scale, which starts as its units per em, so these are font units.
    // Where the font lacks a value, HarfBuzz makes one up from others.
    hb_ot_metrics_get_position_with_fallback(font, tag, &position);
    return static_cast<float>(position);
  };
  metrics_ = {.units_per_em = hb_face_get_upem(hb_font_get_face(font)),
              .ascent = metric(HB_OT_METRICS_TAG_HORIZONTAL_ASCENDER),
              .descent = metric(HB_OT_METRICS_TAG_HORIZONTAL_DESCENDER),
              .line_gap = metric(HB_OT_METRICS_TAG_HORIZONTAL_LINE_GAP),
              .underline_position = metric(HB_OT_METRICS_TAG_UNDERLINE_OFFSET),
              .underline_thickness = metric(HB_OT_METRICS_TAG_UNDERLINE_SIZE),
              .cap_height = metric(HB_OT_METRICS_TAG_CAP_HEIGHT),
              .x_height = metric(HB_OT_METRICS_TAG_X_HEIGHT)};

  // Fixed pitch means that all 95 characters from space to tilde exist and are as wide as the
  // space. The first that is missing or differs ends the loop with false.
  float width = advance(glyph_for_char(' '));
  is_fixed_pitch_ = width > 0;
  for (char32_t character = ' '; is_fixed_pitch_ && character <= '~'; ++character) {
    uint32_t glyph = glyph_for_char(character);
    is_fixed_pitch_ = glyph != 0 && advance(glyph) == width;
  }
}

// ---- Glyphs ----

InkBox FontFace::bounding_box() const {
  const FT_BBox& box = drawing_->bbox;
  // The lower left corner, then width and height: from -200 to 1000 gives -200 and 1200.
  return {static_cast<float>(box.xMin), static_cast<float>(box.yMin),
          static_cast<float>(box.xMax - box.xMin), static_cast<float>(box.yMax - box.yMin)};
}

uint32_t FontFace::glyph_for_char(char32_t character) const {
  // Stays 0, the glyph for missing characters, where the font doesn't have this one.
  hb_codepoint_t glyph = 0;
  hb_font_get_nominal_glyph(shaping_.get(), character, &glyph);
  return glyph;
}

float FontFace::advance(uint32_t glyph) const {
  return static_cast<float>(hb_font_get_glyph_h_advance(shaping_.get(), glyph));
}

bool FontFace::is_narrow(char32_t character, float most_ems) const {
  const uint32_t glyph = glyph_for_char(character);
  // With 1,000 units to the em and most_ems 0.75, up to 750 units pass. A missing character is
  // never narrow.
  return glyph != 0 && advance(glyph) <= most_ems * static_cast<float>(metrics_.units_per_em);
}

InkBox FontFace::ink_box(uint32_t glyph) const {
  hb_glyph_extents_t extents{};
  hb_font_get_glyph_extents(shaping_.get(), glyph, &extents);
  // HarfBuzz starts at the top and has a negative height: a top of 700 and a height of -900 become
  // a bottom of -200 and a height of 900.
  return {static_cast<float>(extents.x_bearing),
          static_cast<float>(extents.y_bearing + extents.height), static_cast<float>(extents.width),
          static_cast<float>(-extents.height)};
}

bool FontFace::is_ideograph(uint32_t glyph) const {
  // The first call builds a table for all glyphs, although the method is const; later ones just
  // look up.
  if (!ideographs_) {
    hb_face_t* face = hb_font_get_face(shaping_.get());
    ideographs_.emplace(hb_face_get_glyph_count(face));
    std::unique_ptr<hb_set_t, decltype(&hb_set_destroy)> characters(hb_set_create(),
                                                                    hb_set_destroy);
    hb_face_collect_unicodes(face, characters.get());
    constexpr hb_codepoint_t before_first = 0x2E7F;
    // hb_set_next() gives the next character above c, so the first can be 0x2E80. What counts is
    // 0x2E80 to 0xD7FF, 0xF900 to 0xFAFF and all from 0x20000, which takes in kana and Hangul.
    // Glyphs that are reached only through shaping stay unmarked.
    for (hb_codepoint_t c = before_first; hb_set_next(characters.get(), &c);) {
      bool is_other = (c >= 0xD800 && c < 0xF900) || (c >= 0xFB00 && c < 0x20000);
      uint32_t found = is_other ? 0 : glyph_for_char(c);
      if (found != 0 && found < ideographs_->size()) (*ideographs_)[found] = true;
    }
  }
  return glyph < ideographs_->size() && (*ideographs_)[glyph];
}

bool FontFace::has_color(uint32_t glyph) const {
  if (!is_color_) return false;
  hb_face_t* face = hb_font_get_face(shaping_.get());
  // A call without room for layers only counts them.
  if (hb_ot_color_glyph_get_layers(face, glyph, 0, nullptr, nullptr) > 0) return true;
  // Gives an empty blob where there is no picture, and that has to be released as well.
  hb_blob_t* picture = hb_ot_color_glyph_reference_png(shaping_.get(), glyph);
  bool has_picture = hb_blob_get_length(picture) > 0;
  hb_blob_destroy(picture);
  return has_picture;
}

std::vector<ColorLayer> FontFace::color_layers(uint32_t glyph) const {
  hb_face_t* face = hb_font_get_face(shaping_.get());
  // Asked twice: for the number, then for the layers themselves. The palette below, the font's
  // first, is read the same way.
  unsigned count = hb_ot_color_glyph_get_layers(face, glyph, 0, nullptr, nullptr);
  std::vector<hb_ot_color_layer_t> layers(count);
  hb_ot_color_glyph_get_layers(face, glyph, 0, &count, layers.data());
  unsigned color_count = hb_ot_color_palette_get_colors(face, 0, 0, nullptr, nullptr);
  std::vector<hb_color_t> palette(color_count);
  hb_ot_color_palette_get_colors(face, 0, 0, &color_count, palette.data());

  std::vector<ColorLayer> result;
  for (const hb_ot_color_layer_t& layer : layers) {
    ColorLayer& next = result.emplace_back(ColorLayer{.glyph = layer.glyph});
    if (layer.color_index >= palette.size()) continue;  // the text's own colour: black
    hb_color_t color = palette[layer.color_index];
    // From 0 to 255 into 0 to 1: 51 becomes 0.2.
    next.red = static_cast<float>(hb_color_get_red(color)) / 255;
    next.green = static_cast<float>(hb_color_get_green(color)) / 255;
    next.blue = static_cast<float>(hb_color_get_blue(color)) / 255;
    next.alpha = static_cast<float>(hb_color_get_alpha(color)) / 255;
  }
  return result;
}

}  // namespace platform::text
