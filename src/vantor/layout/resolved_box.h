// A box's style in pixels, once the room around it is known.
#pragma once
#include <algorithm>

#include "vantor/layout/node.h"

namespace vantor::layout {

/// The inside of the box around. Percentages of a size that isn't settled mean
/// "auto".
struct Room {
  float width = unknown, height = unknown;
};

struct ResolvedBox {
  Edges margin;                                        // unknown: automatic
  Edges frame;                                         // padding and border
  Edges rim;                                           // the frame and scrollbars
  float width, height;                                 // unknown: automatic
  float min_width, max_width, min_height, max_height;  // unknown: none
  float ratio;                                         // unknown: none

  float limit_width(float width) const {
    return limit(width, min_width, max_width, frame.across());
  }
  float limit_height(float height) const {
    return limit(height, min_height, max_height, frame.down());
  }

  /// The same for a width that nothing sets. With an aspect ratio the limits of the
  /// height also limit the width that goes with it.
  float limit_free_width(float width) const {
    if (known(ratio)) {
      const float least = min_height * ratio, most = std::max(max_height, frame.down()) * ratio;
      if (width > most) width = most;
      if (width < least) width = least;
    }
    return limit_width(width);
  }

  float margin_across() const { return known_or(margin.left, 0) + known_or(margin.right, 0); }
  float margin_down() const { return known_or(margin.top, 0) + known_or(margin.bottom, 0); }

 private:
  static float limit(float size, float min, float max, float frame) {
    if (size > max) size = max;
    if (size < min) size = min;
    return size < frame ? frame : size;
  }
};

float in_pixels(Length length, float whole);

ResolvedBox resolve(const Style& style, const Room& room);

/// All that parts a box's edges from its content: padding, border and scrollbars.
Edges rim_of(const Style& style, float room_width);

/// Whether what sticks out of a box is out of sight, so that it may get smaller
/// than its content.
bool scrolls(const Style& style);

/// Whether a box that gives way keeps room for its content. `min` is its limit on
/// the axis at hand.
bool keeps_content(const Style& style, Length min);

/// Whether the height or a limit of it is a percentage.
bool takes_part_of_height(const Style& style);

/// Finds how far its inset moves a box that stands in the flow.
void shift_by_inset(Node& node, const Room& room);

}  // namespace vantor::layout
