/*
 * Lays refinements over full styles and works out what painting and layout need from the result.
 * Both refine methods go through for_each_field, which pairs each listed field with its optional
 * counterpart; the `take` that fits the field's shape then writes just the parts that are set.
 * Where several refinements set the same part, the one applied last wins. For the layout,
 * Converter turns lengths into device pixels, while overflow_mask stays in the units of the bounds
 * it is given.
 */
#include "vantor/window/style.h"

#include "vantor/window/style_fields.h"

namespace vantor {
namespace {

// `T` and `U` differ where the style's own field is optional, such as border_color. A refinement
// can set such a field but not empty it again, as an unset value changes nothing.
template <class T, class U>
void take(T& field, const std::optional<U>& value) {
  if (value) field = *value;
}
template <class T>
void take(PerAxis<T>& field, const PerAxis<std::optional<T>>& value) {
  take(field.x, value.x);
  take(field.y, value.y);
}
template <class T>
void take(PerSize<T>& field, const PerSize<std::optional<T>>& value) {
  take(field.width, value.width);
  take(field.height, value.height);
}
// Edges are taken one by one: over a margin of 4 all round, a refinement with only the top at 8
// gives 8, 4, 4, 4.
template <class T>
void take(PerEdge<T>& field, const PerEdge<std::optional<T>>& value) {
  take(field.top, value.top);
  take(field.right, value.right);
  take(field.bottom, value.bottom);
  take(field.left, value.left);
}
template <class T>
void take(PerCorner<T>& field, const PerCorner<std::optional<T>>& value) {
  take(field.top_left, value.top_left);
  take(field.top_right, value.top_right);
  take(field.bottom_right, value.bottom_right);
  take(field.bottom_left, value.bottom_left);
}

// A lambda, since a set of overloads can't be passed as one argument by its name alone.
constexpr auto take_field = [](std::string_view, auto& field, const auto& value) {
  take(field, value);
};

}  // namespace

void Style::refine(const StyleRefinement& refinement) {
  for_each_field(*this, refinement, take_field);
}

void TextStyle::refine(const TextStyleRefinement& refinement) {
  for_each_field(*this, refinement, take_field);
}

TextRun TextStyle::to_run(size_t len) const {
  return {.len = len,
          .font = font,
          .color = color,
          .background_color = background_color,
          .underline = underline,
          .strikethrough = strikethrough};
}

bool Style::has_visible_border() const {
  return border_color && border_color->alpha != 0 &&
         (border_widths.top.value != 0 || border_widths.right.value != 0 ||
          border_widths.bottom.value != 0 || border_widths.left.value != 0);
}

// An axis that clips ends inside the border, the other keeps the box's full extent: a box from 0
// to 100 with borders of 2 and 3, clipped in x, shows from 2 to 97.
std::optional<Bounds> Style::overflow_mask(const Bounds& bounds, float rem_size) const {
  bool clips_x = overflow.x != Overflow::Visible;
  bool clips_y = overflow.y != Overflow::Visible;
  if (!clips_x && !clips_y) return std::nullopt;
  Edges border;
  // A border without colour covers nothing, so content may show up to the box's edge.
  if (border_color && border_color->alpha != 0) border = in_pixels(border_widths, rem_size);
  Point near = bounds.origin;
  Point far = bounds.far_corner();
  if (clips_x) {
    near.x += border.left;
    far.x -= border.right;
  }
  if (clips_y) {
    near.y += border.top;
    far.y -= border.bottom;
  }
  return Bounds::from_corners(near, far);
}

// ---- For the layout ----

namespace {

/// Turns the lengths of a style into device pixels.
struct Converter {
  float rem_size;
  float scale;

  // 1.5 rems at a rem size of 16 and a scale of 2 make 48 device pixels.
  float operator()(AbsoluteLength length) const { return length.in_pixels(rem_size) * scale; }
  layout::Length operator()(Length length) const {
    switch (length.unit) {
      case LengthUnit::Pixels: return layout::Length::pixels(length.value * scale);
      case LengthUnit::Rems: return layout::Length::pixels(length.value * rem_size * scale);
      // A share stays the same in any kind of pixel, so it isn't scaled.
      case LengthUnit::Part: return layout::Length::fraction(length.value);
      case LengthUnit::Auto: break;
    }
    return {};
  }
  template <class T>
  layout::Lengths operator()(const PerEdge<T>& edges) const {
    return {(*this)(Length(edges.top)), (*this)(Length(edges.right)), (*this)(Length(edges.bottom)),
            (*this)(Length(edges.left))};
  }
};

}  // namespace

// The gap's height becomes the row gap, as rows lie one below the other. Visibility isn't passed
// on, so a hidden box is laid out like a visible one.
layout::Style Style::to_layout_style(float rem_size, float scale_factor) const {
  Converter convert{rem_size, scale_factor};
  return {
      .display = display,
      .position = position,
      .overflow_x = overflow.x,
      .overflow_y = overflow.y,
      .scrollbar_width = convert(scrollbar_width),
      .width = convert(size.width),
      .height = convert(size.height),
      .min_width = convert(min_size.width),
      .min_height = convert(min_size.height),
      .max_width = convert(max_size.width),
      .max_height = convert(max_size.height),
      .aspect_ratio = aspect_ratio,
      .inset = convert(inset),
      .margin = convert(margin),
      .padding = convert(padding),
      .border = {convert(border_widths.top), convert(border_widths.right),
                 convert(border_widths.bottom), convert(border_widths.left)},
      .align_items = align_items,
      .align_self = align_self,
      .align_content = align_content,
      .justify_content = justify_content,
      .row_gap = convert(Length(gap.height)),
      .column_gap = convert(Length(gap.width)),
      .flex_direction = flex_direction,
      .flex_wrap = flex_wrap,
      .flex_basis = convert(flex_basis),
      .flex_grow = flex_grow,
      .flex_shrink = flex_shrink,
      .grid_columns = grid_cols.value_or(0),
      .grid_rows = grid_rows.value_or(0),
      .grid_location = grid_location.value_or(GridLocation{}),
  };
}

}  // namespace vantor
