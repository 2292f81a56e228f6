/*
 * Ranks quads by the shader they need and cuts large ones so that most of their pixels get a cheap
 * one. prepare() offers each quad to add_in_pieces, which adds its pieces or leaves it to be added
 * whole. Both ways end in add(), which appends one quad and one entry to the runs, so the two stay
 * in step and in drawing order.
 */
#include "vantor/render/quad_pieces.h"

#include <algorithm>
#include <cmath>

#include "vantor/scene/primitives.h"

namespace vantor {
namespace {

/// Smaller ones aren't worth a closer look.
constexpr float large = 30'000;

float area(const Bounds& bounds) {
  return bounds.is_empty() ? 0 : bounds.size.width * bounds.size.height;
}

}  // namespace

QuadEffort effort_for(const Quad& quad) {
  const Edges& widths = quad.border_widths;
  // A border of alpha 0 counts as none, so it doesn't make a quad dearer.
  bool has_border = widths != Edges() && quad.border_color.alpha != 0;
  bool is_even = quad.border_style == BorderStyle::Solid && widths == Edges::all(widths.top);
  if (quad.background.kind != BackgroundKind::Solid || (has_border && !is_even))
    return QuadEffort::Rich;
  if (has_border || quad.corner_radii != Corners()) return QuadEffort::Rounded;
  return quad.background.solid.alpha >= 1 ? QuadEffort::Opaque : QuadEffort::Plain;
}

void QuadPieces::prepare(std::span<const Quad> quads, bool on_nothing) {
  on_nothing_ = on_nothing;
  quads_.clear();
  runs_.clear();
  for (const Quad& quad : quads) {
    if (!add_in_pieces(quad)) add(quad);
  }
}

bool QuadPieces::add_in_pieces(const Quad& quad) {
  // The middle gets bounds of its own, which doesn't change a solid colour but would shift a
  // gradient.
  if (quad.background.kind != BackgroundKind::Solid || effort_for(quad) < QuadEffort::Rounded)
    return false;
  const Edges& widths = quad.border_widths;
  // Past the widest border or radius, plus a pixel: a border of 2 and a radius of 12 give 13.
  // Rounding inwards then puts the cuts on whole pixels; a left edge at 10.5 gives 24.
  float rim = std::max({widths.top, widths.right, widths.bottom, widths.left,
                        corner_radii_max(quad.corner_radii)}) +
              1;
  Bounds mask = quad.bounds.intersect(quad.content_mask);
  const Bounds& bounds = quad.bounds;
  Bounds middle =
      Bounds::from_corners({std::ceil(bounds.left() + rim), std::ceil(bounds.top() + rim)},
                           {std::floor(bounds.right() - rim), std::floor(bounds.bottom() - rim)})
          .intersect(mask);
  if (area(middle) < large) return false;

  Quad piece = quad;
  // A strip keeps the quad's bounds, corners and border and narrows just the mask, so its part of
  // the shape looks as before.
  auto add_strip = [&](Point near, Point far) {
    piece.content_mask = Bounds::from_corners(near, far);
    if (!piece.content_mask.is_empty()) add(piece);
  };
  // The top and bottom strips take the whole width, the side ones only the height of the middle.
  // No pixel is covered twice, which would show in a translucent quad.
  add_strip(mask.origin, {mask.right(), middle.top()});
  add_strip({mask.left(), middle.top()}, {middle.left(), middle.bottom()});
  add_strip({middle.right(), middle.top()}, {mask.right(), middle.bottom()});
  add_strip({mask.left(), middle.bottom()}, mask.far_corner());
  piece.bounds = piece.content_mask = middle;
  piece.corner_radii = {};
  piece.border_widths = {};
  add(piece);
  return true;
}

// Looks at the quads added so far, so add() has to ask before it appends the quad, which would
// otherwise meet itself.
bool QuadPieces::lies_on_nothing(const Bounds& bounds) const {
  return on_nothing_ && std::ranges::none_of(quads_, [&](const Quad& other) {
           return !clipped_bounds(other).intersect(bounds).is_empty();
         });
}

void QuadPieces::add(const Quad& quad) {
  QuadEffort effort = effort_for(quad);
  Bounds bounds = clipped_bounds(quad);
  float pixels = area(bounds);
  // Over empty, transparent pixels, blending would leave the quad's own colour, so it can be
  // written without. The search goes through the earlier quads, hence the test for size first.
  if (effort == QuadEffort::Plain && pixels >= large && lies_on_nothing(bounds))
    effort = QuadEffort::Opaque;
  quads_.push_back(quad);
  runs_.add(static_cast<uint8_t>(effort), pixels);
}

}  // namespace vantor
