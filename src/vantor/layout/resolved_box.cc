/*
 * Turns a style's lengths into pixels against the room around the box. A length that can't be
 * settled comes out of in_pixels as unknown: sizes and limits keep that, while padding and insets
 * count it as 0. resolve and rim_of add up padding, border and scrollbars with the same two
 * helpers, so both give one rim for the same room width.
 */
#include "vantor/layout/resolved_box.h"

namespace vantor::layout {

// A fraction of an unknown whole stays unknown, as NaN carries through the product; 0.5 of 300 is
// 150.
float in_pixels(Length length, float whole) {
  switch (length.kind) {
    case Length::Kind::Auto: return unknown;
    case Length::Kind::Pixels: return length.value;
    case Length::Kind::Fraction: return length.value * whole;
  }
  return unknown;
}

bool scrolls(const Style& style) {
  const auto axis = [](Overflow overflow) {
    return overflow == Overflow::Hidden || overflow == Overflow::Scroll;
  };
  return axis(style.overflow_x) || axis(style.overflow_y);
}

bool keeps_content(const Style& style, Length min) {
  return min.kind == Length::Kind::Auto && !scrolls(style);
}

bool takes_part_of_height(const Style& style) {
  const auto is_part = [](Length length) { return length.kind == Length::Kind::Fraction; };
  return is_part(style.height) || is_part(style.min_height) || is_part(style.max_height);
}

// Padding on all four sides takes its part of the width: a fraction of 0.1 in a room 200 wide
// gives 20 above and below too.
static Edges frame_of(const Style& style, float room_width) {
  const auto padding = [&](Length length) { return known_or(in_pixels(length, room_width), 0); };
  return {
      style.border.top + padding(style.padding.top),
      style.border.right + padding(style.padding.right),
      style.border.bottom + padding(style.padding.bottom),
      style.border.left + padding(style.padding.left),
  };
}

static void add_scrollbars(Edges& frame, const Style& style) {
  // Scrolling up and down costs width, so it widens the right edge; Hidden reserves nothing.
  if (style.overflow_y == Overflow::Scroll) frame.right += style.scrollbar_width;
  if (style.overflow_x == Overflow::Scroll) frame.bottom += style.scrollbar_width;
}

Edges rim_of(const Style& style, float room_width) {
  Edges rim = frame_of(style, room_width);
  add_scrollbars(rim, style);
  return rim;
}

ResolvedBox resolve(const Style& style, const Room& room) {
  const auto margin = [&](Length length) {
    // Automatic margins stay unknown so that block_x can share out free room; a fraction of an
    // unknown width becomes 0 instead.
    return length.kind == Length::Kind::Auto ? unknown : known_or(in_pixels(length, room.width), 0);
  };
  ResolvedBox box = {
      .margin = {margin(style.margin.top), margin(style.margin.right), margin(style.margin.bottom),
                 margin(style.margin.left)},
      .frame = frame_of(style, room.width),
      .width = in_pixels(style.width, room.width),
      .height = in_pixels(style.height, room.height),
      .min_width = in_pixels(style.min_width, room.width),
      .max_width = in_pixels(style.max_width, room.width),
      .min_height = in_pixels(style.min_height, room.height),
      .max_height = in_pixels(style.max_height, room.height),
      .ratio = style.aspect_ratio.value_or(unknown),
  };
  // Copied before scrollbars are added: limits clamp to the frame, content gets what the rim
  // leaves.
  box.rim = box.frame;
  add_scrollbars(box.rim, style);
  return box;
}

void shift_by_inset(Node& node, const Room& room) {
  const Lengths& inset = node.style.inset;
  const float left = in_pixels(inset.left, room.width);
  const float top = in_pixels(inset.top, room.height);
  // The left inset wins over the right one, which counts backwards: right 10 moves the box by -10.
  node.shift.width = known(left) ? left : -known_or(in_pixels(inset.right, room.width), 0);
  node.shift.height = known(top) ? top : -known_or(in_pixels(inset.bottom, room.height), 0);
}

}  // namespace vantor::layout
