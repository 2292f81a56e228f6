/*
 * Finds the place and size of a box outside the flow from its insets, margins and sizes. Both axes
 * use the same arithmetic, counted from the start of the area. A height that the style or the
 * insets give is settled first, since the width may follow from it by the ratio; a height that has
 * to be measured comes after the width. The results go into the child, moved back to the parent's
 * coordinates.
 */
#include "vantor/layout/absolute.h"

#include <algorithm>
#include <limits>

#include "vantor/layout/alignment.h"
#include "vantor/layout/sizes.h"

namespace vantor::layout {
namespace {

/// One axis of the area and what holds the box there. Positions count from the
/// area's start.
struct Axis {
  float length;
  float inset_start, inset_end;    // unknown: none
  float margin_start, margin_end;  // unknown: automatic
  float flow_at, flow_length, free_before;

  bool is_held() const { return known(inset_start) && known(inset_end); }
  float margins() const { return known_or(margin_start, 0) + known_or(margin_end, 0); }

  /// The room for the box itself.
  float room() const {
    float room = length - known_or(inset_start, 0) - known_or(inset_end, 0);
    if (!known(inset_start) && !known(inset_end)) {
      // Without insets the box grows away from its point in the flow. With a length of 100,
      // `flow_at` 10 and `flow_length` 40, the room is 90 for a part of 0, 50 for 1, and 2 * 30 =
      // 60 for one half, where both sides must stay equal.
      const float point = flow_at + flow_length * free_before;
      const float before = point, after = length - point;
      room = free_before == 0 ? after : free_before == 1 ? before : 2 * std::min(before, after);
    }
    // Insets that overlap count as no room before the margins come off, so margins of -30 in all
    // still leave 30.
    return std::max(0.f, std::max(0.f, room) - margins());
  }

  /// What a box of that size leaves free between two insets.
  float free(float size) const {
    // Needs both insets. Below zero when the box is too large.
    return std::max(0.f, length - inset_start - inset_end) - size - margins();
  }

  float position(float size) const {
    const float margin = known_or(margin_start, 0);
    // Automatic margins take the free room: 80 free puts 40 before the box if both are automatic,
    // all 80 if just the first is.
    if (is_held() && !known(margin_start)) {
      return inset_start + (known(margin_end) ? free(size) : free(size) / 2);
    }
    // With both insets and a margin given, the start wins and the end gives way.
    if (known(inset_start)) return inset_start + margin;
    if (known(inset_end)) return length - inset_end - known_or(margin_end, 0) - size;
    return flow_at + (flow_length - size - margins()) * free_before + margin;
  }
};

/// Where a box stands that its style aligns between a top and a bottom inset. One
/// that is too large for them may go as far as the parent reaches.
float aligned_position(const Axis& down, float size, AlignItems align, float reach_start,
                       float reach_end) {
  const float free = down.free(size);
  float at = down.inset_start + free * part_before(align, false);
  // A box 120 high in an area of 100 with insets of 20, centred, has -60 free and would start at
  // -10. If the parent reaches from 0 to 100, the end allows -20, but the start holds it at 0.
  if (free < 0) {
    const float outer = size + down.margins();
    const float end = std::max(reach_end, down.inset_start + outer + free);
    at = std::max(std::min(reach_start, down.inset_start), std::min(at, end - outer));
  }
  return at + down.margin_start;
}

}  // namespace

Box absolute_area(const Node& parent, float width, float height) {
  const Style& style = parent.style;
  // The bar for scrolling down takes from the width, the other from the height. The origin stays
  // at the border.
  if (style.overflow_y == Overflow::Scroll) width -= style.scrollbar_width;
  if (style.overflow_x == Overflow::Scroll) height -= style.scrollbar_width;
  return {style.border.left, style.border.top, inside(width, style.border.across()),
          inside(height, style.border.down())};
}

void place_absolute(Engine& engine, const Node& parent, Node& child, const AbsolutePlace& place) {
  const Box& area = place.area;
  const Room room = {area.width, area.height};
  const ResolvedBox box = resolve(child.style, room);
  const Lengths& inset = child.style.inset;
  const Axis across = {
      .length = area.width,
      .inset_start = in_pixels(inset.left, area.width),
      .inset_end = in_pixels(inset.right, area.width),
      .margin_start = box.margin.left,
      .margin_end = box.margin.right,
      .flow_at = place.flow.x - area.x,
      .flow_length = place.flow.width,
      .free_before = place.free_before_x,
  };
  const Axis down = {
      .length = area.height,
      .inset_start = in_pixels(inset.top, area.height),
      .inset_end = in_pixels(inset.bottom, area.height),
      .margin_start = box.margin.top,
      .margin_end = box.margin.bottom,
      .flow_at = place.flow.y - area.y,
      .flow_length = place.flow.height,
      .free_before = place.free_before_y,
  };

  const std::optional<AlignItems> align = child.style.align_self;
  // An alignment of its own fills the height if it is `Stretch`; without one, the height is filled
  // unless width and ratio decide it.
  const bool fills_height = align ? *align == AlignItems::Stretch : !known(box.width * box.ratio);
  Height height = {box.height, box.height};
  if (!known(box.height) && down.is_held() && fills_height) height.value = down.room();

  float width = box.width;
  // The height is limited first, so that the width follows the height the box will really have.
  if (!known(width) && known(height.value * box.ratio)) {
    width = width_from_height(engine, child, box, box.limit_height(height.value));
  } else if (!known(width) && across.is_held()) {
    width = across.room();
  } else if (!known(width)) {
    width = free_width(engine, child, box, Available::exactly(across.room()));
  }
  width = box.limit_width(width);
  if (known(height.value)) {
    height.value = height.whole = box.limit_height(height.value);
  } else {
    height = find_height(engine, child, box, width, room);
  }

  float x = across.position(width), y = down.position(height.value);
  // Halving negative free room would push the box out past its start; it sticks out at the end
  // instead.
  if (across.is_held() && !known(box.margin.left) && !known(box.margin.right)) {
    x = std::max(x, across.inset_start);
  }
  // Automatic margins have already used up the free room, so alignment counts where both are
  // given. A parent that scrolls sets no lower end.
  if (align && down.is_held() && known(box.margin.top) && known(box.margin.bottom)) {
    const float end = scrolls(parent.style) ? std::numeric_limits<float>::max()
                                            : place.whole.y + place.whole.height - area.y;
    y = aligned_position(down, height.value, *align, place.whole.y - area.y, end);
  }
  child.box = {area.x + x, area.y + y, width, height.value};
  child.shift = {};
  child.given = {width, height.value, room.width, height.whole};
}

}  // namespace vantor::layout
