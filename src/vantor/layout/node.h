// A node of the tree as the layout's own steps see it.
#pragma once
#include <array>
#include <cstdint>
#include <limits>
#include <optional>

#include "vantor/layout/geometry.h"
#include "vantor/layout/measure.h"
#include "vantor/layout/style.h"

namespace vantor::layout {

/// No value: a size that isn't settled, a limit that isn't set, a margin that is
/// automatic. Sums with it are unknown too, and comparisons with it are false.
inline constexpr float unknown = std::numeric_limits<float>::quiet_NaN();
inline bool known(float value) {
  return value == value;
}
inline float known_or(float value, float other) {
  return known(value) ? value : other;
}
/// What a rim leaves of a size.
inline float inside(float size, float rim) {
  return size < rim ? 0 : size - rim;
}

/// Sums of the same lengths in another order differ by less.
inline constexpr float rounding_error = 0.01f;

/// Vertical margins that touch count as one: the largest less the deepest below
/// zero.
struct JoinedMargin {
  float above_zero = 0, below_zero = 0;

  void join(float margin) {
    if (margin > above_zero) above_zero = margin;
    if (margin < below_zero) below_zero = margin;
  }
  void join(const JoinedMargin& other) {
    join(other.above_zero);
    join(other.below_zero);
  }
  float total() const { return above_zero + below_zero; }
};

/// What the parent settles before a node's content is laid out.
struct Given {
  float width = 0;
  float height = unknown;        // unknown: as high as the content
  float room_width = 0;          // of the box around: padding in percent is a part of it
  float whole_height = unknown;  // what children take percentages of
  // While the height is unknown: where columns break, and where a leaf had better
  // end.
  float most_height = unknown;
};

/// What comes back.
struct Outcome {
  float height = 0;  // that the content asks for, with padding and border
  // Margins of children that reach out through the node's own edges.
  JoinedMargin margin_above, margin_below;
  bool is_hollow = false;  // nothing parts the margins above from those below
};

struct Answer {
  Given given;
  Outcome outcome;
};

struct LeafAnswer {
  MeasureRequest request;
  Size size;
};

struct Node {
  static constexpr uint32_t none = ~0u;

  Style style;
  void* content = nullptr;
  uint32_t first_child = none, next_sibling = none;
  bool is_leaf = false;
  bool has_parent = false;
  bool has_absolute_child = false;
  bool joins_margins = false;       // those of its children may reach out of it
  bool minds_whole_height = false;  // some box below takes a percentage of it

  // Where the parent put the node, and what it settled for it.
  Box box;
  Size shift;  // that the inset adds
  Given given;
  Box pixels;  // in the whole tree
  // For rows that line up text: the child whose text counts as the node's, and
  // what it came to as the children stand now.
  uint32_t text_child = none;
  std::optional<float> baseline;

  // What is known of the content so far, the latest answers first. The children
  // stand as the first one says.
  float min_content = unknown, max_content = unknown;
  float fitting_width = unknown, fitting_room = unknown;
  uint8_t answer_count = 0;
  std::array<Answer, 2> answers;
  std::array<LeafAnswer, 3> leaf_answers;
};

inline bool is_in_flow(const Node& node) {
  return node.style.display != Display::None && node.style.position == Position::Relative;
}
inline bool is_absolute(const Node& node) {
  return node.style.display != Display::None && node.style.position == Position::Absolute;
}

/// How a parent wants a child to stand across its line or in its grid area.
inline AlignItems alignment(const Node& parent, const Node& child) {
  return child.style.align_self.value_or(parent.style.align_items.value_or(AlignItems::Stretch));
}

}  // namespace vantor::layout
