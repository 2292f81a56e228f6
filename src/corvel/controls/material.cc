/*
 * Works out the client's colours from the state of a window. `of_window` records whether the
 * window is dark, solid or glass. Each colour is a role with a dark value, a light value and a
 * member of the system's high contrast colours; `rgb` chooses among the three, and `color` adds
 * the alpha. The accent marks start from `badge_rgb`. Two helpers for insets at the end round
 * lengths to whole device pixels.
 */
#include "corvel/controls/material.h"

#include <algorithm>
#include <cmath>

namespace corvel {

using vantor::HighContrast;
using vantor::Hsla;

Material Material::of_window(const vantor::Window& window) {
  vantor::GlassStatus status = window.glass_status();
  Material material;
  material.dark = vantor::is_dark(window.appearance());
  if (window.caption_state && window.caption_state->high_contrast.on)
    material.system_colors = window.caption_state->high_contrast;
  // The status alone makes the material solid without system colours; `rgb` then uses its built-in
  // black and white sets.
  material.solid = status.high_contrast || material.system_colors;
  // Needs `solid` from the line above. A window that becomes inactive loses its glass, and the
  // fills from `fill_with_alpha` turn opaque.
  material.glass =
      status.glass_on && window.is_active() && !status.transparency_reduced && !material.solid;
  return material;
}

// ---- How a role gets its colour ----

uint32_t Material::rgb(const Role& role) const {
  if (!solid) return dark ? role.dark : role.light;
  static constexpr HighContrast on_black{.window = 0x000000,
                                         .window_text = 0xFFFFFF,
                                         .highlight = 0xFFFFFF,
                                         .highlight_text = 0x000000};
  static constexpr HighContrast on_white{.window = 0xFFFFFF,
                                         .window_text = 0x000000,
                                         .highlight = 0x000000,
                                         .highlight_text = 0xFFFFFF};
  // `role.system` is a pointer to a member, so the same expression reads from whichever set
  // applies. For `muted_text` in a dark window without system colours that is `window_text` of
  // `on_black`, 0xFFFFFF.
  return system_colors.value_or(dark ? on_black : on_white).*role.system;
}

namespace {

Hsla with_alpha(uint32_t rgb, float alpha) {
  Hsla color = vantor::color_from_rgb_hex(rgb);
  color.alpha = alpha;
  return color;
}

}  // namespace

/// In high contrast nothing shines through.
Hsla Material::color(const Role& role, float dark_alpha, float light_alpha) const {
  // For `bar_fill` this gives 0.82 in the dark, 0.86 in the light and 1 in high contrast.
  return with_alpha(rgb(role), solid ? 1 : dark ? dark_alpha : light_alpha);
}

// ---- Pages ----

Hsla Material::surface() const {
  // A role lists its dark value first, then the light one, then the one for high contrast.
  return color({0x1B2026, 0xF4F5F6, &HighContrast::window});
}
Hsla Material::card() const {
  return color({0x161B20, 0xFAFAF8, &HighContrast::window});
}
Hsla Material::text() const {
  return color({0xF2F5F6, 0x17242B, &HighContrast::window_text});
}
Hsla Material::muted_text() const {
  return color({0xC1CDD0, 0x465761, &HighContrast::window_text});
}
Hsla Material::accent() const {
  // In high contrast this, error, amber, violet and green all become the window text colour, so a
  // meaning that they carry needs a word or a shape as well.
  return color({0x89CDD6, 0x1D5F72, &HighContrast::window_text});
}
Hsla Material::error() const {
  return color({0xF2B3A9, 0x873433, &HighContrast::window_text});
}
// Goes with `selected_text` only. With the black set, `text()` on this fill would be white on
// white.
Hsla Material::selected_fill() const {
  return color({0x263844, 0xDEECEF, &HighContrast::highlight});
}
Hsla Material::selected_text() const {
  return color({0xF2F5F6, 0x17242B, &HighContrast::highlight_text});
}
Hsla Material::amber() const {
  return color({0xEAC397, 0x764915, &HighContrast::window_text});
}
Hsla Material::violet() const {
  return color({0xD1B7E3, 0x594A75, &HighContrast::window_text});
}
Hsla Material::green() const {
  return color({0xA3CEBE, 0x285D55, &HighContrast::window_text});
}

// ---- Surfaces that let something through ----

Hsla Material::wash_fill() const {
  // Becomes the plain window colour in high contrast, where a wash can't be told from the page.
  return color({0xE6EFF2, 0x17242B, &HighContrast::window}, 0.06f, 0.05f);
}
Hsla Material::divider() const {
  return color({0xE6EFF2, 0x17242B, &HighContrast::window_text}, 0.12f, 0.12f);
}
Hsla Material::divider_strong() const {
  return color({0xE6EFF2, 0x17242B, &HighContrast::window_text}, 0.14f, 0.14f);
}
Hsla Material::card_fill() const {
  return color({0x252E37, 0xFFFFFF, &HighContrast::window}, 0.62f, 0.58f);
}
Hsla Material::bar_fill() const {
  return color({0x313D49, 0xFFFFFF, &HighContrast::window}, 0.82f, 0.86f);
}
// The light alpha comes first here, the other way round than in `color`. Without glass both are
// ignored and the surface keeps its own alpha.
Hsla Material::fill_with_alpha(float light_alpha, float dark_alpha) const {
  Hsla fill = surface();
  if (glass) fill.alpha = dark ? dark_alpha : light_alpha;
  return fill;
}
Hsla Material::sheen() const {
  // Vanishes in high contrast, whereas the roles above turn opaque.
  if (solid) return with_alpha(dark ? 0xB8CACD : 0xFFFFFF, 0);
  return dark ? with_alpha(0xB8CACD, 0.55f) : with_alpha(0xFFFFFF, 0.75f);
}

// ---- Marks ----

BadgeColors Material::badge_rgb(Accent accent) const {
  bool violet = accent == Accent::Violet;
  // Background and text use the highlight pair in high contrast, so they stay readable together,
  // but both accents look the same there.
  Role background = violet ? Role{0x38344C, 0xE9E4F6, &HighContrast::highlight}
                           : Role{0x253E3A, 0xD8ECE4, &HighContrast::highlight};
  Role text = violet ? Role{0xD9CFF8, 0x554176, &HighContrast::highlight_text}
                     : Role{0xB0E1D1, 0x215547, &HighContrast::highlight_text};
  return {rgb(background), rgb(text)};
}

AccentColors Material::accent_colors(Accent accent) const {
  BadgeColors badge = badge_rgb(accent);
  if (solid) return {with_alpha(badge.background, 1), with_alpha(badge.text, 1)};
  Role tint = accent == Accent::Violet ? Role{0x464160, 0xDCD4F2, &HighContrast::highlight_text}
                                       : Role{0x2F4F4A, 0xC5E3D7, &HighContrast::highlight_text};
  return {with_alpha(badge.text, 1), color(tint, 0.42f, 0.36f)};
}

ChipColors Material::accent_chip_colors(Accent accent) const {
  if (solid) {
    // The zeros are never read, because `rgb` looks only at the system member while the material
    // is solid. The chip becomes an outline on the window colour, unlike a badge, which is filled
    // with the highlight.
    uint32_t text = rgb({0, 0, &HighContrast::window_text});
    return {surface(), with_alpha(text, 1), text};
  }
  BadgeColors badge = badge_rgb(accent);
  return {with_alpha(badge.background, dark ? 0.32f : 0.34f),
          with_alpha(badge.text, dark ? 0.16f : 0.14f), badge.text};
}

Hsla Material::accent_text(Accent accent) const {
  return with_alpha(badge_rgb(accent).text, solid ? 1 : dark ? 0.24f : 0.22f);
}

// Both states have the same colour in high contrast, so the colour can't be the only sign of a
// live one.
uint32_t Material::status_rgb(bool is_live) const {
  return is_live ? rgb({0x3DD68C, 0x1F9D68, &HighContrast::window_text})
                 : rgb({0xC1CDD0, 0x465761, &HighContrast::window_text});
}

// ---- Insets ----

float snap(float length, float scale) {
  // Rounds to whole device pixels and goes back to logical units: 10.3 at a scale of 1.5 is 15.45,
  // rounds to 15 and gives 10. The scale mustn't be zero.
  return std::round(length * scale) / scale;
}

SheetInsets SheetInsets::with_bottom(float height, float scale) const {
  // The bottom is never smaller than the side: with a side of 12 and a scale of 1, a height of 8
  // gives 12 and one of 20 gives 20. Zero or less leaves the insets as they are.
  return height > 0 ? SheetInsets{top, side, std::max(snap(height, scale), side)} : *this;
}

}  // namespace corvel
