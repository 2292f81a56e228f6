/*
 * Finds widths and heights from style, aspect ratio and content. Widths of content go through
 * content_width, which remembers them on the node and otherwise descends through outer_width or
 * the flex and grid steps; heights come from lay_out once a width is settled. Unknown sizes are
 * NaN, so a limit that isn't set fails its comparison and drops out.
 */
#include "vantor/layout/sizes.h"

#include <algorithm>

namespace vantor::layout {
namespace {

// Only pixels shrink, and not below 0; the questions for least and most content pass unchanged.
Available less(Available room, float taken) {
  if (room.kind == Available::Kind::Pixels) room.pixels = std::max(0.f, room.pixels - taken);
  return room;
}

/// Whether the children stand one below the other, as wide as the widest.
bool stacks_children(const Style& style) {
  return style.display == Display::Block ||
         (style.display == Display::Flex && is_column(style.flex_direction) &&
          style.flex_wrap == FlexWrap::NoWrap);
}

float find_content_width(Engine& engine, Node& node, Available room) {
  if (node.is_leaf) return leaf_content_width(engine, node, room);
  // Shrinks to fit: with most 500 and least 120, a room of 300 gives 300 and a room of 100 gives
  // 120. Both inner questions aren't in pixels, so they can't come back to this branch. Stacked
  // children get the room itself instead.
  if (room.kind == Available::Kind::Pixels && !stacks_children(node.style)) {
    const float most = content_width(engine, node, Available::max_content());
    if (most <= room.pixels) return most;
    return std::max(room.pixels, content_width(engine, node, Available::min_content()));
  }
  if (node.style.display == Display::Flex) return flex_content_width(engine, node, room);
  if (node.style.display == Display::Grid) return grid_content_width(engine, node, room);
  float widest = 0;
  for (Node& child : Children(engine, node)) {
    if (is_in_flow(child)) widest = std::max(widest, outer_width(engine, child, room));
  }
  return widest;
}

}  // namespace

float content_width(Engine& engine, Node& node, Available room) {
  if (room.kind == Available::Kind::Pixels) {
    // A width that left room is the same wherever it fits.
    const bool left_room = node.fitting_width < node.fitting_room;
    // 80 found in a room of 100 also serves 90, but 60 asks again. A width that filled its room
    // serves only that room. Before the first answer both fields are NaN, so nothing holds.
    const bool holds =
        room.pixels == node.fitting_room || (left_room && node.fitting_width <= room.pixels);
    if (!holds) {
      node.fitting_width = find_content_width(engine, node, room);
      node.fitting_room = room.pixels;
    }
    return node.fitting_width;
  }
  float& found = room.kind == Available::Kind::MinContent ? node.min_content : node.max_content;
  if (!known(found)) found = find_content_width(engine, node, room);
  return found;
}

float free_width(Engine& engine, Node& node, const ResolvedBox& box, Available room) {
  if (known(box.width)) return box.limit_width(box.width);
  // The product is known only if height and ratio both are. The height is limited before it turns
  // into a width.
  if (known(box.height * box.ratio)) {
    return width_from_height(engine, node, box, box.limit_height(box.height));
  }
  const float rim = box.rim.across();
  return box.limit_free_width(content_width(engine, node, less(room, rim)) + rim);
}

float outer_width(Engine& engine, Node& child, Available room) {
  // Resolved against an unknown room, so percentage widths act as automatic and percentage margins
  // as 0. Margins leave the room before the question and join the answer after it.
  const ResolvedBox box = resolve(child.style, {});
  const float margins = box.margin_across();
  return free_width(engine, child, box, less(room, margins)) + margins;
}

float block_width(Engine& engine, Node& node, const ResolvedBox& box, const Room& room) {
  if (known(box.width)) return box.limit_width(box.width);
  if (known(box.height * box.ratio)) {
    return width_from_height(engine, node, box, box.limit_height(box.height));
  }
  return box.limit_free_width(room.width - box.margin_across());
}

float block_x(const ResolvedBox& box, float width, const Room& room) {
  if (known(box.margin.left)) return box.margin.left;
  // Automatic margins count as 0 here. A box 100 wide in 300 stands at 100 if both are automatic,
  // at 200 if only the left one is; one too wide starts at 0.
  const float free = std::max(0.f, room.width - width - box.margin_across());
  return known(box.margin.right) ? free : free / 2;
}

float width_from_height(Engine& engine, Node& node, const ResolvedBox& box, float height) {
  float width = height * box.ratio;
  // The ratio may not squeeze a box below its least content, unless it scrolls or sets a
  // min_width.
  if (keeps_content(node.style, node.style.min_width)) {
    const float content = content_width(engine, node, Available::min_content());
    width = std::max(width, content + box.rim.across());
  }
  return box.limit_free_width(width);
}

Height find_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                   const Room& room) {
  if (known(box.height)) {
    const float height = box.limit_height(box.height);
    return {height, height};
  }
  if (!known(box.ratio)) {
    return {box.limit_height(natural_height(engine, node, box, width, room))};
  }
  float height = width / box.ratio;
  // The height from the ratio is what children take percentages of, even if content then makes the
  // box higher: width 200 at ratio 2 gives 100, and content of 130 raises the height to 130 while
  // whole stays 100.
  const float whole = box.limit_height(height);
  const bool is_automatic = node.style.height.kind == Length::Kind::Auto;
  if (is_automatic && keeps_content(node.style, node.style.min_height)) {
    const Given given = {.width = width, .room_width = room.width, .whole_height = whole};
    height = std::max(height, lay_out(engine, node, given).height);
  }
  return {box.limit_height(height), whole};
}

float natural_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                     const Room& room) {
  Given given = {.width = width, .room_width = room.width};
  if (breaks_columns(node.style)) given.most_height = known_or(box.height, box.max_height);
  // Replaces any limit set for columns. An unknown room height leaves this unknown, and the leaf
  // is then measured with no end to its height.
  if (node.is_leaf) given.most_height = room.height - box.margin_down();
  return lay_out(engine, node, given).height;
}

// How far a box may be narrowed: content or a height times the ratio raises the floor, then its
// own width and max_width cap it. Content of 120 with a width of 100 gives 100.
float least_width(Engine& engine, Node& node, const ResolvedBox& box, float settled_height) {
  float least = content_width(engine, node, Available::min_content()) + box.rim.across();
  if (box.min_height * box.ratio > least) least = box.min_height * box.ratio;
  if (settled_height * box.ratio > least) least = settled_height * box.ratio;
  if (box.width < least) least = box.width;
  return box.max_width < least ? box.max_width : least;
}

float least_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                   float settled_width, const Room& room) {
  // Needs the final width, since the height of content depends on it; the widths here are divided
  // by the ratio, where least_width multiplies heights.
  float least = natural_height(engine, node, box, width, room);
  if (box.min_width / box.ratio > least) least = box.min_width / box.ratio;
  if (settled_width / box.ratio > least) least = settled_width / box.ratio;
  if (box.height < least) least = box.height;
  return box.max_height < least ? box.max_height : least;
}

}  // namespace vantor::layout
