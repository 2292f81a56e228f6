// The light that a window's content throws into the plain bands around it.
//
// It is part of every frame: all but the corners are lines of one colour, and the corners are
// masks, because gradients are slow where there is no graphics card.
#pragma once
#include "corvel/controls/material.h"
#include "vantor/values/geometry.h"
#include "vantor/window/window.h"

namespace corvel {

class Glow {
 public:
  /// `inner` is the content, `insets` are the bands.
  Glow(const vantor::Bounds& inner, const SheetInsets& insets, const vantor::Hsla& color,
       float scale);

  void paint_lines(vantor::Window& window) const;
  void paint_corners(vantor::Window& window) const;

 private:
  const vantor::Bounds inner_;
  const vantor::Hsla color_;
  const float pixel_;
  // How many lines there are beside, above and below the content. They are a device pixel wide.
  const int beside_;
  const int above_;
  const int below_;
};

}  // namespace corvel
