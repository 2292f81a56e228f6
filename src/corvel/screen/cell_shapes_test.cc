/*
 * Tests draw_cell_shape in three ways: whole pictures at one small size, the border columns of
 * shapes that have to join, and the number of pixels at extreme sizes. The pictures pin down where
 * lines lie. The border test only asks that both sides agree, so it works for other sizes and
 * thicknesses too.
 */
#include "corvel/screen/cell_shapes.h"

#include <gtest/gtest.h>

#include <string>

namespace corvel {
namespace {

/// A line for each row: '#' where a pixel is covered, '+' where it is in part.
std::string picture(char32_t character, const CellShapeSize& size) {
  std::vector<uint8_t> pixels = draw_cell_shape(character, size);
  std::string text;
  for (size_t i = 0; i < pixels.size(); ++i) {
    // The break comes before each row, so the text begins with one, as the raw strings below do.
    if (i % size.width == 0) text += '\n';
    text += pixels[i] == 255 ? '#' : pixels[i] == 0 ? '.' : '+';
  }
  return text;
}

TEST(CellShapes, AreDrawnPixelByPixel) {
  // Counting from 0, a thin line lies in column 2 or row 3 here, a heavy one in columns 2 and 3 or
  // rows 3 and 4, and a double one in columns 1 and 3 or rows 2 and 4.
  const CellShapeSize size{.width = 6, .height = 8, .line = 1, .underline = 6};
  struct Case {
    char32_t character;
    const char* picture;
  };
  const Case cases[] = {
      {U'┌', R"(
......
......
......
..####
..#...
..#...
..#...
..#...)"},
      {U'╔', R"(
......
......
.#####
.#....
.#.###
.#.#..
.#.#..
.#.#..)"},
      {U'╡', R"(
..#...
..#...
###...
..#...
###...
..#...
..#...
..#...)"},
      {U'╨', R"(
.#.#..
.#.#..
.#.#..
######
......
......
......
......)"},
      {U'╋', R"(
..##..
..##..
..##..
######
######
..##..
..##..
..##..)"},
      {U'▚', R"(
###...
###...
###...
###...
...###
...###
...###
...###)"},
      {U'▃', R"(
......
......
......
......
......
######
######
######)"},
      {U'⡇', R"(
.#....
......
.#....
......
.#....
......
.#....
......)"},
      {U'\U0001FB00', R"(
###...
###...
###...
......
......
......
......
......)"},
      {dashed_underline, R"(
......
......
......
......
......
......
###...
......)"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(picture(c.character, size), c.picture)
        << std::hex << static_cast<unsigned>(c.character);
  }
}

/// Lines and boxes join whatever the size of the cells: where one ends at the border, its
/// neighbour begins.
TEST(CellShapes, MeetTheirNeighbours) {
  for (CellShapeSize size :
       {CellShapeSize{8, 20, 1, 16}, {9, 21, 1, 17}, {17, 41, 2, 33}, {5, 9, 1, 6}}) {
    // Reads an outer column as text; a pixel covered by about half, 128 of 255, counts as line.
    auto border = [&](char32_t character, bool is_right) {
      std::vector<uint8_t> pixels = draw_cell_shape(character, size);
      std::string column;
      for (int row = 0; row < size.height; ++row)
        column += pixels[row * size.width + (is_right ? size.width - 1 : 0)] >= 128 ? '#' : '.';
      return column;
    };
    struct Row {
      const char32_t* text;
      const char32_t* line;
    };
    for (auto [text, line] : {Row{U"┌┬┐├┼┤└┴┘╒╤╕", U"─"}, {U"┏┳┓┣╋┫┗┻┛┝┿┥", U"━"}}) {
      std::u32string row = text;
      for (size_t i = 0; i + 1 < row.size(); ++i) {
        // The third of each three is a right edge, where no line goes on. The right arms of ╒ and
        // ╤ are double and don't match a thin line.
        if (i % 3 == 2 || row[i] == U'╒' || row[i] == U'╤') continue;
        EXPECT_EQ(border(row[i], true), border(*line, false));
        EXPECT_EQ(border(row[i + 1], false), border(*line, true));
      }
    }
    EXPECT_EQ(border(U'╠', true), border(U'═', false));
    EXPECT_EQ(border(U'╭', true), border(U'─', false));
    EXPECT_EQ(border(U'█', true), std::string(size.height, '#'));
  }
}

TEST(CellShapes, ExistAtEverySize) {
  for (CellShapeSize size :
       {CellShapeSize{0, 0, 1, 0}, {1, 1, 1, 0}, {1, 30, 5, 29}, {300, 2, 40, 1}}) {
    // Goes past the last Unicode character, 0x10FFFF, to take in the underlines.
    for (char32_t character = 0; character <= dashed_underline; ++character) {
      if (!has_cell_shape(character)) continue;
      ASSERT_EQ(draw_cell_shape(character, size).size(),
                static_cast<size_t>(size.width * size.height));
    }
  }
  EXPECT_FALSE(has_cell_shape(U'a'));
  EXPECT_TRUE(draw_cell_shape(U'a', {8, 20}).empty());
}

}  // namespace
}  // namespace corvel
