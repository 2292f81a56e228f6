// The colours of terminals: a fixed set of named palettes, one of which is active.
#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "headless/terminal/indexed_color.h"

namespace headless {

struct Theme {
  std::string_view id;
  std::string_view display_name;
  Rgb background;
  Rgb foreground;
  BasePalette colors;

  /// Lasts as long as the process, so that a picture can remember which one it used.
  static const Theme& active();
  static std::span<const Theme> all();

  /// What a slot of the terminal's colour table shows, unless a program changed it. None
  /// for the text's, the background's and the cursor's own colour.
  std::optional<Rgb> palette_color(parvex::NamedColor slot) const;
};

}  // namespace headless
