/*
 * Draws a frame in a fake window of 80 by 60 and checks it pixel by pixel. The view hands its
 * fields to paint_glass_fill, and the fixture's draw() replays the quads of the finished scene
 * into a grid of device pixels. The tests then read places with at(), so a grid is good until the
 * next draw(). The places they want are insets times the scale, rounded to whole device pixels.
 */
#include "corvel/chrome/glass_fill.h"

#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using vantor::Bounds;
using vantor::Hsla;

struct Frame {
  SheetInsets insets{12, 12, 12};
  Material material{{.dark = true, .glass = true}};
  // A tint made without arguments holds Sheet, the first alternative of its variant, so a frame
  // blends into a page unless a test sets something else.
  std::optional<GlassTint> tint = GlassTint{};

  vantor::AnyElement render(vantor::Window&, vantor::EntityContext<Frame>&) {
    return vantor::canvas([this](const Bounds& bounds, vantor::Window& window, vantor::App&) {
             paint_glass_fill(bounds, insets, material, tint, window);
           })
        .size_full();
  }
};

/// What was painted last on each device pixel, and how often.
class GlassFill : public testing::Test {
 protected:
  struct Pixel {
    int painted = 0;
    Hsla color;
  };

  void draw(const Frame& frame, float scale = 1) {
    shown_.system->scale_factor = scale;
    shown_.system->resize({80, 60});
    shown_.update([&](Frame& self, auto& cx) { self = frame, cx.notify(); });
    shown_.draw();
    width_ = static_cast<int>(80 * scale);
    height_ = static_cast<int>(60 * scale);
    // After rounding, a quad covers a half-open range, so two that share an edge don't count a
    // pixel twice. A colour replaces the one below it without mixing, so the alpha read later is
    // that of the last quad alone.
    auto paint = [&](const vantor::Quad& quad) {
      auto whole = [](float place) { return static_cast<int>(std::lround(place)); };
      for (int y = whole(quad.bounds.top()); y < whole(quad.bounds.bottom()); ++y) {
        for (int x = whole(quad.bounds.left()); x < whole(quad.bounds.right()); ++x) {
          ++at(x, y).painted;
          at(x, y).color = quad.background.solid;
        }
      }
    };
    pixels_.assign(static_cast<size_t>(width_ * height_), {});
    vantor::SceneBatches batches = shown_.system->last_scene->batches();
    while (auto batch = batches.next()) {
      // Batches of another kind, such as masks, leave no trace in the grid.
      if (auto* quads = std::get_if<std::span<const vantor::Quad>>(&*batch))
        std::ranges::for_each(*quads, paint);
    }
  }
  Pixel& at(int x, int y) { return pixels_.at(static_cast<size_t>(y * width_ + x)); }

  vantor::ShownView<Frame> shown_;
  int width_ = 0;
  int height_ = 0;
  std::vector<Pixel> pixels_;
};

TEST_F(GlassFill, PaintsEachPixelOfTheFrameOnce) {
  // The first region, from y 5 to 25, crosses the edge between the upper band and the content. The
  // second reaches beyond the window on the right and below.
  const GlassTint::Regions regions{GlassTint::Region{{{20, 5}, {30, 20}}, vantor::white},
                                   GlassTint::Region{{{0, 30}, {100, 100}}, vantor::black}};
  for (float scale : {1.0f, 1.5f}) {
    for (bool glass : {true, false}) {
      // The lower band is as high as the sides are wide, then higher, then lower.
      for (float bottom : {12.0f, 20.0f, 2.0f}) {
        Frame frame{.insets = {12, 12, bottom}, .tint = GlassTint{regions}};
        frame.material.glass = glass;
        frame.material.solid = !glass;  // without lines
        draw(frame, scale);
        auto edge = [&](float inset) { return static_cast<int>(std::round(inset * scale)); };
        for (int y = 0; y < height_; ++y) {
          for (int x = 0; x < width_; ++x) {
            bool is_content = x >= edge(12) && x < width_ - edge(12) && y >= edge(12) &&
                              y < height_ - edge(bottom);
            ASSERT_EQ(at(x, y).painted, is_content ? 0 : 1)
                << x << ',' << y << " at " << scale << ", glass " << glass << ", bottom " << bottom;
          }
        }
      }
    }
  }
}

TEST_F(GlassFill, BlendsIntoTheContent) {
  const Hsla red{0, 1, 0.5f, 1};
  const Hsla green{1 / 3.0f, 1, 0.5f, 1};
  auto is = [](const Hsla& color, const Hsla& wanted) {
    return std::abs(color.hue - wanted.hue) < 0.01f && std::abs(color.alpha - wanted.alpha) < 0.01f;
  };
  draw({.tint = GlassTint{GlassTint::Color{red}}});
  // With insets of 12 these pixels touch the content: the last column at its left, the last row
  // above it, and the first row below it, 60 - 12 = 48.
  EXPECT_TRUE(is(at(11, 30).color, red));
  EXPECT_TRUE(is(at(40, 11).color, red));
  EXPECT_TRUE(is(at(40, 48).color, red));
  EXPECT_NEAR(at(0, 30).color.alpha, 0.35f, 0.01f);
  for (int x = 1; x < 12; ++x) EXPECT_GE(at(x, 30).color.alpha, at(x - 1, 30).color.alpha) << x;

  // The first region wins, also in the rows of a band.
  const GlassTint::Regions regions{GlassTint::Region{{{0, 0}, {40, 60}}, red},
                                   GlassTint::Region{{{0, 0}, {60, 30}}, green}};
  draw({.tint = GlassTint{regions}});
  // x 39 lies in both regions and 40 in the second alone, since the first ends there. 61 lies in
  // neither and gets the opaque colour of a page.
  EXPECT_TRUE(is(at(39, 11).color, red));
  EXPECT_TRUE(is(at(40, 11).color, green));
  EXPECT_TRUE(is(at(11, 40).color, red));
  EXPECT_NEAR(at(61, 11).color.alpha, 1, 0.01f);
}

TEST_F(GlassFill, TheContentGlowsIntoPlainBands) {
  const Hsla red{0, 1, 0.5f, 1};
  Frame frame{.insets = {12, 12, 20}, .tint = GlassTint{GlassTint::Color{red}}};
  frame.material = {{.dark = true}};
  for (float scale : {1.0f, 1.25f, 1.5f}) {
    draw(frame, scale);
    auto edge = [&](float inset) { return static_cast<int>(std::round(inset * scale)); };
    const int left = edge(12), top = edge(12), bottom = height_ - edge(20), middle = edge(30);
    for (Pixel* beside : {&at(left - 1, middle), &at(width_ - left, middle), &at(middle, top - 1),
                          &at(middle, bottom)})
      EXPECT_EQ(beside->color, red) << scale;
    // Six pixels of the window far, and two where there is a bar.
    EXPECT_EQ(at(left - edge(6) - 1, middle).color, frame.material.surface()) << scale;
    EXPECT_EQ(at(middle, top - edge(6) - 1).color, frame.material.surface()) << scale;
    EXPECT_EQ(at(middle, bottom + edge(2)).color, frame.material.surface()) << scale;
    // At a scale of 1 this is the fifth of six lines; by share_beside in glow.cc it keeps 1.5 /
    // 5.5 of the light, about 0.27.
    EXPECT_LT(at(left - edge(5), middle).color.alpha, 0.5f) << scale;
  }
}

TEST_F(GlassFill, HasPlainBandsWhereNothingShinesThrough) {
  Frame frame{.insets = {12, 12, 20}};
  frame.material = {{.dark = true}};
  draw(frame);
  EXPECT_EQ(at(5, 30).color, frame.material.surface());
  // The first row below the content, 60 - 20 = 40, is a dividing line.
  EXPECT_EQ(at(40, 40).color, frame.material.divider());

  frame.material.solid = true;
  draw(frame);
  EXPECT_EQ(at(40, 40).color, vantor::black);

  // No room for content: translucent bands.
  draw({.insets = {40, 12, 40}});
  // 40 above and 40 below are more than the height of 60.
  EXPECT_NEAR(at(40, 59).color.alpha, 0.86f, 0.01f);
}

}  // namespace
}  // namespace corvel
