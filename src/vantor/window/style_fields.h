// The fields of styles with their names, listed once for whoever treats them all
// alike. Private to the style's own files.
#pragma once
#include "vantor/window/style.h"

namespace vantor {

/// Calls `visit(name, style's field, refinement's field)` for each.
template <class F>
void for_each_field(Style& style, const StyleRefinement& refinement, F visit) {
  // A field has to stand here as well as in Style and StyleRefinement: one that is left out still
  // compiles, but Style::refine passes over it. The style's field comes as a reference that can be
  // written to, the refinement's as const.
  visit("display", style.display, refinement.display);
  visit("visibility", style.visibility, refinement.visibility);
  // Fields with parts come as one, here both axes together, so a visitor has to deal with PerAxis,
  // PerSize, PerEdge and PerCorner besides plain values.
  visit("overflow", style.overflow, refinement.overflow);
  visit("scrollbar_width", style.scrollbar_width, refinement.scrollbar_width);
  visit("allow_concurrent_scroll", style.allow_concurrent_scroll,
        refinement.allow_concurrent_scroll);
  visit("restrict_scroll_to_axis", style.restrict_scroll_to_axis,
        refinement.restrict_scroll_to_axis);
  visit("position", style.position, refinement.position);
  visit("inset", style.inset, refinement.inset);
  visit("size", style.size, refinement.size);
  visit("min_size", style.min_size, refinement.min_size);
  visit("max_size", style.max_size, refinement.max_size);
  // The style's field is optional too, so that a box can go without a ratio; a set value is
  // assigned into that optional.
  visit("aspect_ratio", style.aspect_ratio, refinement.aspect_ratio);
  visit("margin", style.margin, refinement.margin);
  visit("padding", style.padding, refinement.padding);
  visit("border_widths", style.border_widths, refinement.border_widths);
  visit("align_items", style.align_items, refinement.align_items);
  visit("align_self", style.align_self, refinement.align_self);
  visit("align_content", style.align_content, refinement.align_content);
  visit("justify_content", style.justify_content, refinement.justify_content);
  // Width is the space between columns and height that between rows, as to_layout_style reads
  // them.
  visit("gap", style.gap, refinement.gap);
  visit("flex_direction", style.flex_direction, refinement.flex_direction);
  visit("flex_wrap", style.flex_wrap, refinement.flex_wrap);
  visit("flex_basis", style.flex_basis, refinement.flex_basis);
  visit("flex_grow", style.flex_grow, refinement.flex_grow);
  visit("flex_shrink", style.flex_shrink, refinement.flex_shrink);
  visit("background", style.background, refinement.background);
  visit("border_color", style.border_color, refinement.border_color);
  visit("border_style", style.border_style, refinement.border_style);
  visit("corner_radii", style.corner_radii, refinement.corner_radii);
  visit("box_shadow", style.box_shadow, refinement.box_shadow);
  // One value to the visitor: the fields inside aren't visited here, but by the overload for
  // TextStyle when the text refinement is applied to one.
  visit("text", style.text, refinement.text);
  visit("mouse_cursor", style.mouse_cursor, refinement.mouse_cursor);
  visit("opacity", style.opacity, refinement.opacity);
  // Unset counts stay unset in the style; to_layout_style turns them into 0.
  visit("grid_cols", style.grid_cols, refinement.grid_cols);
  visit("grid_rows", style.grid_rows, refinement.grid_rows);
  visit("grid_location", style.grid_location, refinement.grid_location);
}

// Chosen by the type of the style, so both refine methods can pass the same visitor.
template <class F>
void for_each_field(TextStyle& style, const TextStyleRefinement& refinement, F visit) {
  visit("color", style.color, refinement.color);
  // The refinement lists the font's settings flat while the style keeps them in `font`; the names
  // follow the refinement.
  visit("font_family", style.font.family, refinement.font_family);
  visit("font_features", style.font.features, refinement.font_features);
  visit("font_fallbacks", style.font.fallbacks, refinement.font_fallbacks);
  visit("font_size", style.font_size, refinement.font_size);
  visit("line_height", style.line_height, refinement.line_height);
  visit("font_weight", style.font.weight, refinement.font_weight);
  visit("font_style", style.font.style, refinement.font_style);
  // This and the two below go into the runs that TextStyle::to_run makes, along with colour and
  // font. Size, line height and the last four fields don't.
  visit("background_color", style.background_color, refinement.background_color);
  visit("underline", style.underline, refinement.underline);
  visit("strikethrough", style.strikethrough, refinement.strikethrough);
  visit("white_space", style.white_space, refinement.white_space);
  visit("text_overflow", style.text_overflow, refinement.text_overflow);
  visit("text_align", style.text_align, refinement.text_align);
  visit("line_clamp", style.line_clamp, refinement.line_clamp);
}

}  // namespace vantor
