// How a box is laid out and how it looks, by the names and with the meaning of
// CSS. Sizes include padding and border.
//
// Elements describe themselves by a `StyleRefinement`, which sets some fields
// and leaves the others alone; applied one after the other they make a `Style`.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "vantor/layout/style.h"
#include "vantor/values/color.h"
#include "vantor/values/cursor_style.h"
#include "vantor/values/paint_quad.h"
#include "vantor/window/lengths.h"
#include "vantor/window/text_style.h"

namespace vantor {

class Window;

using layout::AlignContent;
using layout::AlignItems;
using layout::Display;
using layout::FlexDirection;
using layout::FlexWrap;
using layout::GridLocation;
using layout::GridPlacement;
using layout::Overflow;
using layout::Position;

enum class Visibility : uint8_t { Visible, Hidden };

struct BoxShadow {
  Hsla color;
  Point offset;
  float blur_radius = 0;
  float spread_radius = 0;
  friend bool operator==(const BoxShadow&, const BoxShadow&) = default;
};
/// Copies share the entries: make it once and keep it.
using BoxShadows = SharedList<BoxShadow>;

struct StyleRefinement {
  std::optional<Display> display;
  std::optional<Visibility> visibility;
  PerAxis<std::optional<Overflow>> overflow;
  std::optional<AbsoluteLength> scrollbar_width;
  std::optional<bool> allow_concurrent_scroll;
  std::optional<bool> restrict_scroll_to_axis;
  std::optional<Position> position;
  PerEdge<std::optional<Length>> inset;
  PerSize<std::optional<Length>> size;
  PerSize<std::optional<Length>> min_size;
  PerSize<std::optional<Length>> max_size;
  std::optional<float> aspect_ratio;
  PerEdge<std::optional<Length>> margin;
  PerEdge<std::optional<DefiniteLength>> padding;
  PerEdge<std::optional<AbsoluteLength>> border_widths;
  std::optional<AlignItems> align_items;
  std::optional<AlignItems> align_self;
  std::optional<AlignContent> align_content;
  std::optional<AlignContent> justify_content;
  PerSize<std::optional<DefiniteLength>> gap;
  std::optional<FlexDirection> flex_direction;
  std::optional<FlexWrap> flex_wrap;
  std::optional<Length> flex_basis;
  std::optional<float> flex_grow;
  std::optional<float> flex_shrink;
  std::optional<Background> background;
  std::optional<Hsla> border_color;
  std::optional<BorderStyle> border_style;
  PerCorner<std::optional<AbsoluteLength>> corner_radii;
  std::optional<BoxShadows> box_shadow;
  std::optional<TextStyleRefinement> text;
  std::optional<CursorStyle> mouse_cursor;
  std::optional<float> opacity;
  std::optional<uint16_t> grid_cols;
  std::optional<uint16_t> grid_rows;
  std::optional<GridLocation> grid_location;

  /// The text refinement, made where there is none.
  TextStyleRefinement& text_style() { return text ? *text : text.emplace(); }
};

struct Style {
  Display display = Display::Block;
  Visibility visibility = Visibility::Visible;
  PerAxis<Overflow> overflow;
  AbsoluteLength scrollbar_width;
  /// A diagonal turn of the wheel scrolls both axes.
  bool allow_concurrent_scroll = false;
  /// A wheel that turns the other way doesn't scroll.
  bool restrict_scroll_to_axis = false;
  Position position = Position::Relative;
  PerEdge<Length> inset;
  PerSize<Length> size;
  PerSize<Length> min_size;
  PerSize<Length> max_size;
  std::optional<float> aspect_ratio;
  PerEdge<Length> margin = PerEdge<Length>::all(0);
  PerEdge<DefiniteLength> padding;
  PerEdge<AbsoluteLength> border_widths;
  std::optional<AlignItems> align_items;
  std::optional<AlignItems> align_self;
  std::optional<AlignContent> align_content;
  std::optional<AlignContent> justify_content;
  PerSize<DefiniteLength> gap;
  FlexDirection flex_direction = FlexDirection::Row;
  FlexWrap flex_wrap = FlexWrap::NoWrap;
  Length flex_basis;
  float flex_grow = 0;
  float flex_shrink = 1;
  std::optional<Background> background;
  std::optional<Hsla> border_color;
  BorderStyle border_style = BorderStyle::Solid;
  PerCorner<AbsoluteLength> corner_radii;
  BoxShadows box_shadow;
  std::optional<TextStyleRefinement> text;
  std::optional<CursorStyle> mouse_cursor;
  std::optional<float> opacity;
  std::optional<uint16_t> grid_cols;
  std::optional<uint16_t> grid_rows;
  std::optional<GridLocation> grid_location;

  /// Takes over what the refinement sets. Its text refinement, shadows and fill
  /// each replace the old ones whole.
  void refine(const StyleRefinement& refinement);

  bool has_visible_border() const;
  /// For the layout, which works in device pixels.
  layout::Style to_layout_style(float rem_size, float scale_factor) const;

  // Around an element's content, while the window paints: what lies behind it,
  // and the border, which lies in front.
  void paint_behind(const Bounds& bounds, Window& window) const;
  void paint_border(const Bounds& bounds, Window& window) const;
  /// What of the content may show; none where nothing is clipped.
  std::optional<Bounds> overflow_mask(const Bounds& bounds, float rem_size) const;
};

/// The fields that are set, by name: "StyleRefinement { display: Some(Flex), .. }".
std::string debug_text(const StyleRefinement& refinement);

}  // namespace vantor
