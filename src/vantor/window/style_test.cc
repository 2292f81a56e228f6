/*
 * Checks how styles are refined, printed as text and turned into layout styles. A refinement holds
 * optional fields, so the first test layers two of them on one style to see which values survive.
 * The second compares the exact text of partly filled refinements, and the third converts lengths
 * with a rem size of 16 and a scale of 1.5.
 */
#include "vantor/window/style.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/colors.h"

namespace vantor {
namespace {

TEST(Styles, AreRefinedFieldByField) {
  Style style;
  StyleRefinement base;
  base.padding.top = 4;
  base.size.width = part(0.5f);
  base.box_shadow = BoxShadows{{.color = red}};
  base.text_style().font_size = 20;
  style.refine(base);
  EXPECT_EQ(style.padding, (PerEdge<DefiniteLength>{.top = 4}));
  EXPECT_EQ(style.size.height, auto_length);
  EXPECT_EQ(style.box_shadow.size(), 1u);

  // Text and shadows are replaced as a whole.
  StyleRefinement hover;
  hover.padding.left = rems(1);
  hover.box_shadow = BoxShadows{};
  hover.text_style().color = red;
  style.refine(hover);
  EXPECT_EQ(style.padding.top, DefiniteLength(4));
  EXPECT_EQ(style.padding.left, DefiniteLength(rems(1)));
  EXPECT_TRUE(style.box_shadow.empty());
  // The hover refinement set a text colour but no font size, so the base's size of 20 is gone.
  EXPECT_EQ(style.text->font_size, std::nullopt);

  TextStyle text;
  text.refine({.font_family = "Fira"});
  EXPECT_EQ(text.font.family, SharedText("Fira"));
  // The default font size is 1rem, here 16 pixels, and the default line height is a part of that:
  // about 25.9 pixels.
  EXPECT_EQ(text.line_height_in_pixels(16), 16 * 1.618034f);
}

TEST(Styles, SayWhatTheySet) {
  StyleRefinement style;
  EXPECT_EQ(debug_text(style), "StyleRefinement { .. }");
  style.display = Display::Flex;
  EXPECT_EQ(debug_text(style), "StyleRefinement { display: Some(Flex), .. }");
  style = {};
  style.size = {10, auto_length};
  style.padding.top = rems(1.5f);
  style.grid_location =
      GridLocation{.column_start = GridPlacement::line(2), .column_end = GridPlacement::span(3)};
  EXPECT_EQ(
      debug_text(style),
      "StyleRefinement { size: SizeRefinement { width: Some(10px), height: Some(auto) }, "
      "padding: EdgesRefinement { top: Some(1.5rem), .. }, "
      "grid_location: Some(GridLocation { row: Auto..Auto, column: Line(2)..Span(3) }), .. }");
  TextStyleRefinement text{.font_family = "Fira", .text_align = TextAlign::Center};
  EXPECT_EQ(debug_text(text),
            "TextStyleRefinement { font_family: Some(\"Fira\"), text_align: Some(Center), .. }");
}

TEST(Styles, AreLaidOutInDevicePixels) {
  Style style;
  style.size = {10, rems(2)};
  style.min_size.width = part(0.5f);
  style.border_widths.left = 1;
  layout::Style converted = style.to_layout_style(16, 1.5f);
  // Pixels and rems are scaled, as 10 * 1.5 = 15 and 2 * 16 * 1.5 = 48, while a part is passed on
  // as it is.
  EXPECT_EQ(converted.width.value, 15);
  EXPECT_EQ(converted.height.value, 48);
  EXPECT_EQ(converted.min_width.value, 0.5f);
  EXPECT_EQ(converted.min_width.kind, layout::Length::Kind::Fraction);
  EXPECT_EQ(converted.max_width.kind, layout::Length::Kind::Auto);
  EXPECT_EQ(converted.border.left, 1.5f);
}

}  // namespace
}  // namespace vantor
