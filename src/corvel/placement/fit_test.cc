/*
 * Runs `fit` over a table of windows that were left somewhere and the monitors found later, and
 * `centred` over one oversized window. Rectangles are compared as text, so a failure shows the
 * whole place beside the name of the case.
 */
#include "corvel/placement/fit.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace corvel::placement {
namespace {

// A panel takes the upper 40 pixels of the first monitor.
constexpr Display first{.hint = 1, .work = {0, 40, 1920, 1040}, .origin = {0, 0}, .dpi = 96};
constexpr Display second{.hint = 2, .work = {1920, 0, 2560, 1440}, .origin = {1920, 0}, .dpi = 144};
constexpr Display small{.hint = 3, .work = {0, 0, 800, 500}, .origin = {0, 0}, .dpi = 96};

std::string text(const Rect& rect) {
  return fmt::format("{},{} {}x{}", rect.x, rect.y, rect.width, rect.height);
}

struct Case {
  const char* name;
  Rect left_at;
  Display left_on;
  std::vector<Display> displays;
  std::string place;
};

// Where the monitor is gone, x 2220 lay 300 into it; from 144 to 96 dpi that is 200, and y 150
// becomes 100 below the panel's 40, so 200,140. At -500 the window still shows 440 pixels, more
// than the 360 needed; at -800 only 140, so it moves to 0. In the last case y would be 40 + 150 =
// 190, but a height of 900 must end at 1080, which leaves 180.
const Case cases[] = {
    {"on its own monitor it stays", {100, 90, 940, 600}, first, {first, second}, "100,90 940x600"},
    {"also a little above it", {100, 32, 940, 600}, first, {first}, "100,32 940x600"},
    {"but not further", {100, 31, 940, 600}, first, {first}, "100,40 940x600"},
    {"partly outside at the side", {-500, 90, 940, 600}, first, {first}, "-500,90 940x600"},
    {"it can always be reached", {-800, 90, 940, 600}, first, {first}, "0,90 940x600"},
    {"the monitor is gone", {2220, 150, 1410, 900}, second, {first}, "200,140 940x600"},
    {"... and the one that is left is small",
     {2220, 150, 1410, 900},
     second,
     {small},
     "0,0 800x500"},
    {"too small to work in", {100, 90, 200, 100}, first, {first}, "100,90 360x220"},
    {"the monitor has moved",
     {2220, 150, 1410, 900},
     second,
     {first, {.hint = 2, .work = {-2560, 0, 2560, 1440}, .origin = {-2560, 0}, .dpi = 144}},
     "-2260,150 1410x900"},
    {"the monitor is drawn more finely",
     {100, 140, 940, 600},
     first,
     {{.hint = 1, .work = {0, 40, 1920, 1040}, .origin = {0, 0}, .dpi = 144}},
     "150,180 1410x900"},
};

TEST(Fit, AWindowReturnsToWhereItWasAndCanBeReached) {
  for (const Case& c : cases) {
    Snapshot wanted{.normal = c.left_at, .display = c.left_on};
    // Hint 9 belongs to none of the monitors in the table, so the dpi of the current window never
    // replaces theirs.
    Snapshot elsewhere{.normal = {0, 0, 940, 600}, .display = {.hint = 9}};
    EXPECT_EQ(text(fit(wanted, elsewhere, c.displays).rect), c.place) << c.name;
  }
}

TEST(Fit, AWindowThatWasNeverLeftIsCentred) {
  Snapshot current{.normal = {7, 7, 1000, 2000}, .display = first};
  // The height is cut to 1040, so y is the work area's 40; x is (1920 - 1000) / 2 = 460. The old
  // 7,7 plays no part.
  EXPECT_EQ(text(centred(current).normal), "460,40 1000x1040");
}

}  // namespace
}  // namespace corvel::placement
