// How text looks. Elements refine the style of those around them: what one
// leaves unset comes from further out.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "vantor/text/text_run.h"
#include "vantor/values/color.h"
#include "vantor/values/font.h"
#include "vantor/window/lengths.h"

namespace vantor {

enum class WhiteSpace : uint8_t { Normal, Nowrap };
enum class TextAlign : uint8_t { Left, Center, Right };

/// A style that sets some things and leaves the others alone.
struct TextStyleRefinement {
  std::optional<Hsla> color;
  std::optional<SharedText> font_family;
  std::optional<FontFeatures> font_features;
  std::optional<FontFallbacks> font_fallbacks;
  std::optional<AbsoluteLength> font_size;
  std::optional<DefiniteLength> line_height;
  std::optional<float> font_weight;
  std::optional<FontStyle> font_style;
  std::optional<Hsla> background_color;
  std::optional<UnderlineStyle> underline;
  std::optional<StrikethroughStyle> strikethrough;
  std::optional<WhiteSpace> white_space;
  std::optional<SharedText> text_overflow;
  std::optional<TextAlign> text_align;
  std::optional<size_t> line_clamp;

  friend bool operator==(const TextStyleRefinement&, const TextStyleRefinement&) = default;
};

struct TextStyle {
  Hsla color = black;
  Font font;
  AbsoluteLength font_size = rems(1);
  /// Parts are those of the font size.
  DefiniteLength line_height = part(1.618034f);
  std::optional<Hsla> background_color;
  std::optional<UnderlineStyle> underline;
  std::optional<StrikethroughStyle> strikethrough;
  WhiteSpace white_space = WhiteSpace::Normal;
  /// What a text that is cut short ends with.
  std::optional<SharedText> text_overflow;
  TextAlign text_align = TextAlign::Left;
  /// The most lines that a text may have.
  std::optional<size_t> line_clamp;

  void refine(const TextStyleRefinement& refinement);
  float line_height_in_pixels(float rem_size) const {
    return line_height.in_pixels(rem_size, font_size.in_pixels(rem_size));
  }
  /// The next `len` bytes of a text in this style.
  TextRun to_run(size_t len) const;

  friend bool operator==(const TextStyle&, const TextStyle&) = default;
};

/// The fields that are set, by name.
std::string debug_text(const TextStyleRefinement& refinement);

}  // namespace vantor
