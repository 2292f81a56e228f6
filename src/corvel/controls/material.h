// What the surfaces of one window are made of, and so which colour each thing has there: light
// or dark, glass or not, and in high contrast the colours that the user chose for the system.
//
//   Material material = Material::of_window(window);
//   div().bg(material.surface()).text_color(material.text())
//
// Copied freely and made anew for each frame, so that a change shows in the next one.
#pragma once
#include <cstdint>

#include "vantor/values/color.h"
#include "vantor/window/on_demand_caption.h"
#include "vantor/window/window.h"

namespace corvel {

/// The two colours that mark things that belong together.
enum class Accent : uint8_t { Green, Violet };

/// Colours for something drawn small, 0xRRGGBB.
struct BadgeColors {
  uint32_t background = 0;
  uint32_t text = 0;
};
struct AccentColors {
  vantor::Hsla text;
  vantor::Hsla tint;
};
struct ChipColors {
  vantor::Hsla fill;
  vantor::Hsla border;
  uint32_t text = 0;
};

struct Material : vantor::Material {
  static Material of_window(const vantor::Window& window);

  // ---- Pages ----

  /// What lies behind everything in a window, a panel or a sheet.
  vantor::Hsla surface() const;
  /// For what stands on the surface: cards, fields, lists.
  vantor::Hsla card() const;
  vantor::Hsla text() const;
  vantor::Hsla muted_text() const;
  /// For what can be done: links, the focus, the caret. A primary button is filled with it, and
  /// its text has the colour of the surface.
  vantor::Hsla accent() const;
  vantor::Hsla error() const;
  vantor::Hsla selected_fill() const;
  vantor::Hsla selected_text() const;
  vantor::Hsla amber() const;
  vantor::Hsla violet() const;
  vantor::Hsla green() const;

  // ---- Surfaces that let something through ----

  /// The faint fill of rows under the pointer, and of banners.
  vantor::Hsla wash_fill() const;
  /// Hairlines, and the border of what isn't marked.
  vantor::Hsla divider() const;
  vantor::Hsla divider_strong() const;
  vantor::Hsla card_fill() const;
  vantor::Hsla bar_fill() const;
  /// The surface; as translucent as asked only where there is glass.
  vantor::Hsla fill_with_alpha(float light_alpha, float dark_alpha) const;
  /// For a sheet over the window's content.
  vantor::Hsla overlay_fill() const { return fill_with_alpha(0.9f, 0.95f); }
  /// The light on the rim of glass.
  vantor::Hsla sheen() const;

  // ---- Marks ----

  BadgeColors badge_rgb(Accent accent) const;
  AccentColors accent_colors(Accent accent) const;
  ChipColors accent_chip_colors(Accent accent) const;
  /// The outline of something marked, in the place of a divider.
  vantor::Hsla accent_text(Accent accent) const;
  uint32_t status_rgb(bool is_live) const;

 private:
  struct Role {
    uint32_t dark;
    uint32_t light;
    uint32_t vantor::HighContrast::* system;
  };
  uint32_t rgb(const Role& role) const;
  vantor::Hsla color(const Role& role, float dark_alpha = 1, float light_alpha = 1) const;
};

/// How far a window's content stands from its edges, in logical pixels.
struct SheetInsets {
  float top = 0;
  /// Left and right.
  float side = 0;
  float bottom = 0;

  /// Leaves room for something of that height below, if it has any.
  SheetInsets with_bottom(float height, float scale) const;
  friend bool operator==(const SheetInsets&, const SheetInsets&) = default;
};

/// The nearest place between two device pixels.
float snap(float length, float scale);

}  // namespace corvel
