// One face of a font: which characters it has and how they measure. Lengths are in the
// font's own units, with y upwards from the base line.
//
// Faces are opened by a FontCatalog and live as long as it does. One thread at a time.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct FT_FaceRec_;
struct hb_blob_t;
struct hb_font_t;

namespace platform::text {

/// The content of a font file. Copies share it.
using FontBytes = std::shared_ptr<hb_blob_t>;
/// Empty where the file can't be read. Later changes of the file don't show.
FontBytes load_font_file(const std::string& path);
/// The bytes must stay where they are for good.
FontBytes borrow_font(std::span<const uint8_t> bytes);
FontBytes keep_font(std::vector<uint8_t> bytes);

/// An OpenType feature that a text switches: its four letters as a number.
struct Feature {
  uint32_t tag = 0;
  uint32_t value = 0;
};

struct FaceMetrics {
  uint32_t units_per_em = 1000;
  float ascent = 0;
  float descent = 0;  // below zero
  float line_gap = 0;
  float underline_position = 0;
  float underline_thickness = 0;
  float cap_height = 0;
  float x_height = 0;
};

struct InkBox {
  float left = 0;
  float bottom = 0;
  float width = 0;
  float height = 0;
};

/// What a family lacks is made from what it has.
struct Imitation {
  bool bold = false;
  bool italic = false;
  friend bool operator==(Imitation, Imitation) = default;
};

/// A part of a colour glyph, to be filled with one colour.
struct ColorLayer {
  uint32_t glyph = 0;
  float red = 0;
  float green = 0;
  float blue = 0;
  float alpha = 1;
};

class FontFace {
 public:
  /// Null where the bytes are no font that can be drawn at every size.
  static std::unique_ptr<FontFace> open(const FontBytes& bytes, uint32_t index,
                                        Imitation imitation = {});

  const FaceMetrics& metrics() const { return metrics_; }
  /// A box that every glyph fits into.
  InkBox bounding_box() const;
  Imitation imitation() const { return imitation_; }

  /// 0 where the font doesn't have the character.
  uint32_t glyph_for_char(char32_t character) const;
  float advance(uint32_t glyph) const;
  InkBox ink_box(uint32_t glyph) const;
  /// Whether the font has the character, and no wider than so many ems.
  bool is_narrow(char32_t character, float most_ems) const;

  /// The printable characters of ASCII are all there, and all as wide.
  bool is_fixed_pitch() const { return is_fixed_pitch_; }
  /// A character of the Chinese, Japanese or Korean scripts.
  bool is_ideograph(uint32_t glyph) const;
  bool is_color() const { return is_color_; }
  bool has_color(uint32_t glyph) const;
  /// From the bottom up; none where the glyph is a picture.
  std::vector<ColorLayer> color_layers(uint32_t glyph) const;

  // For the other files of this folder.
  hb_font_t* shaping() const { return shaping_.get(); }
  FT_FaceRec_* drawing() const { return drawing_.get(); }

 private:
  struct Close {
    void operator()(hb_font_t* font) const;
    void operator()(FT_FaceRec_* face) const;
  };

  FontFace() = default;
  void measure();

  FontBytes bytes_;
  Imitation imitation_;
  std::unique_ptr<hb_font_t, Close> shaping_;
  std::unique_ptr<FT_FaceRec_, Close> drawing_;
  FaceMetrics metrics_;
  bool is_fixed_pitch_ = false;
  bool is_color_ = false;
  // By glyph; found out when it is first asked for.
  mutable std::optional<std::vector<bool>> ideographs_;
};

}  // namespace platform::text
