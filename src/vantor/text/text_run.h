// How stretches of a text look.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>

#include "vantor/values/color.h"
#include "vantor/values/font.h"

namespace vantor {

/// Without a colour of its own it takes the text's.
struct UnderlineStyle {
  std::optional<Hsla> color;
  float thickness = 0;
  bool wavy = false;
  friend bool operator==(const UnderlineStyle&, const UnderlineStyle&) = default;
};

struct StrikethroughStyle {
  std::optional<Hsla> color;
  float thickness = 0;
  friend bool operator==(const StrikethroughStyle&, const StrikethroughStyle&) = default;
};

/// The next `len` bytes of a text, as callers describe them.
struct TextRun {
  size_t len = 0;
  Font font;
  Hsla color = black;
  std::optional<Hsla> background_color;
  std::optional<UnderlineStyle> underline;
  std::optional<StrikethroughStyle> strikethrough;
};

/// What is left of runs for whoever paints the shaped glyphs.
struct DecorationRun {
  uint32_t len = 0;
  Hsla color = black;
  std::optional<Hsla> background_color;
  std::optional<UnderlineStyle> underline;
  std::optional<StrikethroughStyle> strikethrough;
  friend bool operator==(const DecorationRun&, const DecorationRun&) = default;
};
using DecorationRuns = SharedList<DecorationRun>;

}  // namespace vantor
