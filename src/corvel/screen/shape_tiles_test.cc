/*
 * Draws 128 line characters at growing cell sizes and checks that tiles handed out are still in
 * the window's atlas, while those of earlier sizes leave it.
 */
#include "corvel/screen/shape_tiles.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

struct Empty {
  vantor::AnyElement render(vantor::Window&, vantor::EntityContext<Empty>&) {
    return vantor::div();
  }
};

TEST(ShapeTiles, GoWithTheSizeOfTheirCells) {
  vantor::ShownView<Empty> shown;
  const auto& tiles = shown.system->atlas->tiles;
  ShapeTiles shapes;
  auto draw_at = [&](int width) {
    shown.with_window([&](vantor::Window& window, vantor::App&) {
      for (char32_t line = 0x2500; line < 0x2580; ++line) {
        auto tile = shapes.find(line, {width, 2 * width}, window);
        ASSERT_TRUE(tile);
        EXPECT_TRUE(std::ranges::any_of(tiles, [&](auto& known) { return known.second == *tile; }))
            << "a tile that the window has freed";
      }
      window.refresh();
    });
    shown.draw();
  };
  for (int width = 5; width < 25; ++width) draw_at(width);
  // Twenty widths of 128 characters make 2560 tiles; at most five widths' worth may remain.
  EXPECT_LE(tiles.size(), 640u);
  // The same size again, which may be answered from memory.
  draw_at(24);
}

}  // namespace
}  // namespace corvel
