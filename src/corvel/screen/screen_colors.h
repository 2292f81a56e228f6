// The colours that a screen is drawn with: those of the window's appearance, unless the
// terminal's program has set its own.
#pragma once
#include "corvel/screen/palette/window_palette.h"
#include "headless/terminal/screen_content.h"
#include "vantor/platform/window.h"
#include "vantor/values/color.h"

namespace corvel {

struct ScreenColors {
  Rgb foreground;
  Rgb background;
  /// The first 16 colours. Null where the terminal's own count, because they have to go with
  /// a background that its program chose.
  const headless::BasePalette* palette = nullptr;

  Rgb resolve(const headless::CellColor& color, Rgb otherwise) const;
  /// What a cell's text has, and what lies behind it. Text in one of the 16 colours on another
  /// can be read, whatever the two are.
  Rgb text_of(const headless::ScreenCell& cell) const;
  Rgb background_of(const headless::ScreenCell& cell) const;
  /// The one of the two default colours that can be seen on `ground`.
  Rgb visible_on(Rgb ground) const;

  friend bool operator==(const ScreenColors&, const ScreenColors&) = default;
};

/// How much of its ground shows through dim text.
inline constexpr float dim_opacity = 0.65f;
Rgb dimmed(Rgb text, Rgb ground);

bool is_dark(Rgb color);
/// Do they differ enough to tell one from the other?
bool is_readable(Rgb text, Rgb ground);

ScreenColors screen_colors(vantor::WindowAppearance appearance,
                           const headless::TerminalColors& set_by_program = {});

inline vantor::Rgba to_color(Rgb rgb) {
  return vantor::color_from_rgb_hex(static_cast<uint32_t>(rgb.red) << 16 | rgb.green << 8 |
                                    rgb.blue);
}

}  // namespace corvel
