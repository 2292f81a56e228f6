// What the browser's boxes can't show: measured leaves, whole pixels, and input
// that makes no sense.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "vantor/layout/tree.h"

namespace vantor::layout {

// gtest finds this through the namespace of Box when it prints a failed comparison, so it can't
// move into the unnamed namespace below.
void PrintTo(const Box& box, std::ostream* out) {
  *out << fmt::format("({}, {}, {} x {})", box.x, box.y, box.width, box.height);
}
// EXPECT_EQ needs it in the namespace of Box for the same reason. It compares exactly, which suits
// boxes on whole pixels.
static bool operator==(const Box& a, const Box& b) {
  return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

/// Text like the window's: it breaks anywhere, and asks for one line where it
/// isn't told its room. Like the window's it remembers what it was last laid out for.
struct Text {
  float length = 0;
  int questions = 0;
  // Starts at -1, a width that no text is given here, so a text that was never asked can't match
  // its box by chance.
  float width = -1;  // of the latest answer
};

class TextMeasurer : public Measurer {
 public:
  Size measure(void* content, const MeasureRequest& request) override {
    Text& text = *static_cast<Text*>(content);
    const Available room = request.available.width;
    // A known width wins over the room, and without either the text asks for its one line. A
    // length of 250 in a room of 100 makes ceil(2.5) = 3 lines, 30 high. The lower bound of 1 in
    // the division keeps a width of 0 from dividing by zero.
    const float width = request.known_width.value_or(
        room.kind == Available::Kind::Pixels ? room.pixels : text.length);
    ++text.questions;
    text.width = std::min(width, text.length);
    return {text.width, 10 * std::ceil(text.length / std::max(text.width, 1.f))};
  }
};

Style flex(FlexDirection direction) {
  Style style;
  style.display = Display::Flex;
  style.flex_direction = direction;
  return style;
}

Style sized(float width, float height) {
  Style style;
  style.width = Length::pixels(width);
  style.height = Length::pixels(height);
  return style;
}

AvailableSpace space(float width, float height) {
  return {Available::exactly(width), Available::exactly(height)};
}

// The row's texts of 60 and 40 fill the width of 100 exactly, so nothing has to shrink or grow,
// and the block's text gets its width from its parent. One question for each text is enough.
TEST(Layout, MeasuresTextOnceWhereOneAnswerSaysAll) {
  LayoutTree tree;
  TextMeasurer measurer;
  Text in_row = {.length = 60}, in_block = {.length = 250}, grown = {.length = 40};
  Style grows;
  grows.flex_grow = 1;
  const NodeId texts[] = {tree.add_leaf({}, &in_row), tree.add_leaf(grows, &grown)};
  const NodeId lines[] = {tree.add(flex(FlexDirection::Row), texts), tree.add_leaf({}, &in_block)};
  const NodeId root = tree.add({}, lines);
  tree.compute(root, space(100, 500), measurer);

  EXPECT_EQ(tree.box(lines[1]), (Box{0, 10, 100, 30}));
  EXPECT_EQ(tree.box(texts[1]), (Box{60, 0, 40, 10}));
  for (const Text& text : {in_row, in_block, grown}) EXPECT_EQ(text.questions, 1) << text.length;
}

// A text remembers only its latest layout, so the last question must be for the width that its box
// ends up with. Otherwise it would be drawn with line breaks for another width.
TEST(Layout, MeasuresTextLastForTheWidthItGets) {
  LayoutTree tree;
  TextMeasurer measurer;
  Text shrunk = {.length = 300}, fixed = {.length = 80}, hidden = {.length = 80};
  Style gives_way;
  gives_way.min_width = Length::pixels(0);
  Style none;
  none.display = Display::None;
  const NodeId children[] = {tree.add_leaf(gives_way, &shrunk),
                             tree.add_leaf(sized(30, 20), &fixed), tree.add_leaf(none, &hidden)};
  const NodeId root = tree.add(flex(FlexDirection::Row), children);

  // The same tree serves several spaces, and back again.
  for (const float width : {130.f, 1000.f, 130.f}) {
    // At 130 the first text shrinks to 100 beside the fixed 30. The return to 130 matters: an
    // answer remembered from the first turn would leave the text laid out for the width of 1000.
    tree.compute(root, space(width, 500), measurer);
    EXPECT_EQ(shrunk.width, tree.box(children[0]).width);
    EXPECT_EQ(fixed.width, tree.box(children[1]).width);
  }
  EXPECT_EQ(hidden.questions, 0);
  EXPECT_EQ(tree.box(children[2]), Box{});

  tree.compute(root, {Available::min_content(), Available::min_content()}, measurer);
  // Without a room in pixels the text asks for its whole line, so the root is 300 + 30 wide. The
  // fixed leaf sets the height of 20.
  EXPECT_EQ(tree.box(root), (Box{0, 0, 330, 20}));
}

/// A list of a million rows: as wide as there is room, as high as it may get.
class ListMeasurer : public Measurer {
 public:
  // Doesn't touch the content, which is null in the test below. The height stops at the room if
  // that is given in pixels, and is 20 million otherwise.
  Size measure(void*, const MeasureRequest& request) override {
    const Available &width = request.available.width, &height = request.available.height;
    const float rows = 20e6;
    return {request.known_width.value_or(width.kind == Available::Kind::Pixels ? width.pixels : 75),
            height.kind == Available::Kind::Pixels ? std::min(height.pixels, rows) : rows};
  }
};

TEST(Layout, ListsEndWhereTheirRoomDoes) {
  ListMeasurer measurer;
  Style list;
  list.overflow_y = Overflow::Scroll;
  list.flex_grow = 1;
  list.flex_basis = Length::pixels(0);
  // The leaf must come out as large as the room under each parent. In the flex parents a basis of
  // 0 with growth has to fill the main axis, and the other axis has to stretch.
  for (const Style& parent : {Style{}, flex(FlexDirection::Row), flex(FlexDirection::Column)}) {
    LayoutTree tree;
    const NodeId leaf = tree.add_leaf(list, nullptr);
    Style style = parent;
    style.height = Length::fraction(1);
    tree.compute(tree.add(style, {&leaf, 1}), space(200, 300), measurer);
    EXPECT_EQ(tree.box(leaf), (Box{0, 0, 200, 300}));
  }
}

// The margin puts the items' edges at -0.5, 32.83, 66.17 and 99.5, which round to 0, 33, 66 and
// 100. So the last item is the wide one, with 34. Rounding without the margin would put the edges
// at 33 and 67 and widen the middle one. The exact box keeps its fraction and counts from the row.
TEST(Layout, BoxesOnWholePixelsStillTouch) {
  LayoutTree tree;
  TextMeasurer measurer;
  Style third;
  third.flex_grow = 1;
  third.height = Length::pixels(10.4f);
  const NodeId items[] = {tree.add(third, {}), tree.add(third, {}), tree.add(third, {})};
  Style row = flex(FlexDirection::Row);
  row.margin.left = Length::pixels(-0.5f);
  row.width = Length::pixels(100);
  tree.compute(tree.add(row, items), space(100, 100), measurer);
  EXPECT_EQ(tree.box(items[0]), (Box{0, 0, 33, 10}));
  EXPECT_EQ(tree.box(items[1]), (Box{33, 0, 33, 10}));
  EXPECT_EQ(tree.box(items[2]), (Box{66, 0, 34, 10}));
  EXPECT_NEAR(tree.exact_box(items[1]).x, 33.333f, 0.001f);
}

/// Styles of everything at once, with a taste for the absurd.
class AbsurdStyles {
 public:
  Style next() {
    Style style;
    style.display = pick<Display>(3);
    style.position = chance(9) ? Position::Absolute : Position::Relative;
    style.overflow_x = pick<Overflow>(4);
    style.overflow_y = pick<Overflow>(4);
    style.scrollbar_width = number();
    // The loop variable hides the member function of the same name, hence `this->` in the body.
    for (Length* length :
         {&style.width, &style.height, &style.min_width, &style.min_height, &style.max_width,
          &style.max_height, &style.row_gap, &style.column_gap, &style.flex_basis}) {
      *length = this->length();
    }
    if (chance(4)) style.aspect_ratio = number();
    style.inset = {length(), length(), length(), length()};
    style.margin = {length(), length(), length(), length()};
    style.padding = {length(), length(), length(), length()};
    style.border = {number(), number(), number(), number()};
    if (chance(2)) style.align_items = pick<AlignItems>(7);
    if (chance(2)) style.align_content = pick<AlignContent>(9);
    if (chance(2)) style.justify_content = pick<AlignContent>(9);
    style.flex_direction = pick<FlexDirection>(4);
    style.flex_wrap = pick<FlexWrap>(3);
    style.flex_grow = number();
    style.flex_shrink = number();
    style.grid_columns = static_cast<uint16_t>(chance(200) ? 65535 : random_() % 4);
    style.grid_rows = static_cast<uint16_t>(random_() % 3);
    style.grid_location = {placement(), placement(), placement(), placement()};
    return style;
  }

 private:
  // True once in `one_in` draws on average; `one_in` must not be 0.
  bool chance(unsigned one_in) { return random_() % one_in == 0; }
  // Casts a number below `count`, so an enumerator whose value is `count` or more doesn't come up.
  template <class Enum>
  Enum pick(unsigned count) {
    return static_cast<Enum>(random_() % count);
  }
  // Zero stands here twice and so comes up in one of six draws. 3e38 is close to the largest
  // float, so adding two of them overflows to infinity.
  float number() {
    constexpr float numbers[] = {0,      0,     1,      7.5f, 100,      -30,
                                 1e-30f, 3e38f, -3e38f, nan,  infinity, -infinity};
    return numbers[random_() % std::size(numbers)];
  }
  // Half of the lengths stay unset, and a third of the others are fractions.
  Length length() {
    if (chance(2)) return {};
    return {number(), chance(3) ? Length::Kind::Fraction : Length::Kind::Pixels};
  }
  // The values beyond 10'000 on either side test the clamps of the placement code, 0 names no
  // line, and -5 lies before the first of at most 3 tracks.
  GridPlacement placement() {
    constexpr int values[] = {0, 1, 2, -1, -5, 32767, -32768, 65535};
    return {pick<GridPlacement::Kind>(3), values[random_() % std::size(values)]};
  }

  // Keeps its default seed, so each run draws the same styles and a failing round can be repeated.
  std::minstd_rand random_;
};

TEST(Layout, AbsurdStylesGiveFiniteBoxes) {
  AbsurdStyles styles;
  TextMeasurer measurer;
  LayoutTree tree;
  for (int round = 0; round < 500; ++round) {
    tree.clear();
    Text text = {.length = round % 3 ? 50 : nan};
    std::vector<NodeId> all;
    for (int i = 0; i < 3; ++i) {
      const NodeId leaves[] = {tree.add_leaf(styles.next(), &text), tree.add(styles.next(), {})};
      all.insert(all.end(), leaves, leaves + 2);
      all.push_back(tree.add(styles.next(), leaves));
    }
    // Each turn above adds a text, a childless node and the parent of both, so the parents are at
    // 2, 5 and 8.
    const NodeId children[] = {all[2], all[5], all[8]};
    all.push_back(tree.add(styles.next(), children));
    tree.compute(all.back(), round % 2 ? space(300, 200) : space(nan, infinity), measurer);
    for (const NodeId id : all) {
      const Box box = tree.box(id);
      // One sum checks four numbers: a NaN or an infinity among them makes it NaN or infinite,
      // even if two infinities have opposite signs.
      ASSERT_TRUE(std::isfinite(box.x + box.y + box.width + box.height)) << "round " << round;
    }
  }
}

// If each level asked its child just twice without remembering answers, the questions would double
// with each of the 10'000 levels. The mix of directions, alignments, paddings and heights varies
// what a parent asks from level to level.
TEST(Layout, DeepTreesMeasureTheirTextAFewTimes) {
  TextMeasurer measurer;
  for (const Display display : {Display::Block, Display::Flex, Display::Grid}) {
    for (const bool stretches : {false, true}) {
      LayoutTree tree;
      Text text = {.length = 500};
      NodeId node = tree.add_leaf({}, &text);
      for (int depth = 0; depth < 10'000; ++depth) {
        Style style;
        style.display = display;
        style.flex_direction = depth % 2 ? FlexDirection::Column : FlexDirection::Row;
        if (!stretches) style.align_items = depth % 3 ? AlignItems::Baseline : AlignItems::Center;
        if (depth % 5 == 0) style.padding = Lengths::all(Length::fraction(0.001f));
        if (depth % 7 == 0) style.height = Length::fraction(1);
        node = tree.add(style, {&node, 1});
      }
      tree.compute(node, space(300, 200), measurer);
      // The bound doesn't depend on the depth.
      EXPECT_LT(text.questions, 20);
    }
  }
}

TEST(LayoutDeathTest, NodesOfAClearedTreeAreGone) {
  LayoutTree tree;
  const NodeId old = tree.add({}, {});
  tree.clear();
  const NodeId child = tree.add({}, {});
  tree.add({}, {&child, 1});
  // The tree has new nodes by now, so an old id must be told apart from theirs and not merely be
  // out of range. The statement dies in a process of its own, so this tree can go on to the next
  // check.
  EXPECT_DEATH(tree.box(old), "cleared");
  EXPECT_DEATH(tree.add({}, {&child, 1}), "second parent");
}

}  // namespace
}  // namespace vantor::layout
