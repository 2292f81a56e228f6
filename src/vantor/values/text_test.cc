/*
 * Checks that values used for comparing and looking up go by content, and that a line layout maps
 * between x and byte offsets. Equal commands, fonts and atlas keys must match even when they were
 * built separately.
 */
#include <gtest/gtest.h>

#include <unordered_set>

#include "vantor/values/action.h"
#include "vantor/values/atlas.h"
#include "vantor/values/line_layout.h"

namespace vantor {
namespace {

struct Save {
  static constexpr std::string_view action_name = "test::Save";
};
struct GoTo {
  static constexpr std::string_view action_name = "test::GoTo";
  int line = 0;
  friend bool operator==(const GoTo&, const GoTo&) = default;
};

TEST(UiAction, EqualsTheSameCommandWithTheSameData) {
  UiAction go = GoTo{7};
  EXPECT_EQ(go, UiAction(GoTo{7}));
  EXPECT_NE(go, UiAction(GoTo{8}));
  EXPECT_NE(go, UiAction(Save{}));
  EXPECT_EQ(UiAction(Save{}), UiAction(Save{}));
  EXPECT_EQ(go.as<GoTo>().line, 7);
  EXPECT_EQ(go.name(), "test::GoTo");
}

TEST(TypeId, KnowsTheFullName) {
  EXPECT_EQ(type_id<UiAction>->name, "vantor::UiAction");
  EXPECT_NE(type_id<int>, type_id<const int>);
}

TEST(Font, EqualDescriptionsHashAlike) {
  // One family comes from a literal and the other from a string made at run time, so equality and
  // hash must depend on the characters.
  Font plain{.family = "Lilex", .features = {{"liga", 0}}};
  Font same{.family = std::string("Lilex"), .features = {{"liga", 0}}};
  Font other{.family = "Lilex", .features = {{"liga", 1}}};
  EXPECT_EQ(plain, same);
  EXPECT_EQ(std::hash<Font>()(plain), std::hash<Font>()(same));
  EXPECT_NE(plain, other);

  RenderGlyphParams glyph{.glyph_id = {5}, .font_size = 14};
  RenderGlyphParams shifted = glyph;
  shifted.subpixel_variant_x = 1;
  std::unordered_set<AtlasKey> keys{glyph, shifted, glyph, ImageKey{1, 2}, MaskKey{1, 2, 0}};
  // Five keys go in and the repeated glyph drops out. The image and the mask stay apart although
  // both begin with 1, 2.
  EXPECT_EQ(keys.size(), 4u);
}

TEST(LineLayout, FindsCharactersAndBoundaries) {
  LineLayout line{.font_size = 10, .width = 30, .len = 4};
  // The glyphs stand at 0, 10 and 20 and begin at bytes 0, 1 and 3. Offset 2 lies inside the
  // second character, so its x is that of the next glyph.
  line.runs = {{{}, {{{1}, {0, 0}, 0}, {{2}, {10, 0}, 1}}}, {{}, {{{3}, {20, 0}, 3}}}};
  EXPECT_EQ(line.index_for_x(-5), 0u);
  EXPECT_EQ(line.index_for_x(10), 1u);
  EXPECT_EQ(line.index_for_x(29), 3u);
  EXPECT_EQ(line.index_for_x(30), std::nullopt);
  EXPECT_EQ(line.x_for_index(2), 20);
  EXPECT_EQ(line.x_for_index(4), 30);
  EXPECT_EQ(line.closest_index_for_x(14), 1u);
  EXPECT_EQ(line.closest_index_for_x(16), 3u);
  EXPECT_EQ(line.closest_index_for_x(99), 4u);

  LineLayout letter{.width = 10, .len = 1};
  letter.runs = {{{}, {{{1}, {0, 0}, 0}}}};
  // Exactly half the width still belongs to the front boundary, as 5 > 5 is false.
  EXPECT_EQ(letter.closest_index_for_x(5), 0u);
  EXPECT_EQ(letter.closest_index_for_x(6), 1u);
}

}  // namespace
}  // namespace vantor
