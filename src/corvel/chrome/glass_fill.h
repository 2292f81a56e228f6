// Fills the frame of a window: the bands above and below its content, and the margins at the
// sides. Where there is glass they are translucent and blend into the colour of the content, pixel
// by pixel; elsewhere they are plain bands with a thin light at the top.
#pragma once
#include <optional>
#include <variant>

#include "corvel/controls/material.h"
#include "vantor/values/geometry.h"
#include "vantor/window/window.h"

namespace corvel {

/// The colour of the content, which the frame blends into.
struct GlassTint {
  struct Color {
    vantor::Hsla color;
  };
  /// The surface of a page.
  struct Sheet {};
  struct Region {
    vantor::Bounds bounds;
    vantor::Hsla color;
  };
  /// The colour of the region that a place lies in, the first one before the second; elsewhere
  /// that of a page.
  struct Regions {
    std::optional<Region> first;
    std::optional<Region> second;
  };
  std::variant<Sheet, Color, Regions> kind;
};

/// `bounds` is the whole window, `insets` how far its content stands from the edges. Without a
/// tint the frame doesn't blend.
void paint_glass_fill(const vantor::Bounds& bounds, const SheetInsets& insets,
                      const Material& material, const std::optional<GlassTint>& tint,
                      vantor::Window& window);

}  // namespace corvel
