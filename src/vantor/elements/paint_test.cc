// What views paint by themselves, as the GPU gets it.
#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/window/cached_view.h"

namespace vantor {
namespace {

// A view that is nothing but a canvas over the whole window. The test's function paints it again
// in each frame that draws the view.
struct Painting {
  std::function<void(Window&)> paint;
  explicit Painting(std::function<void(Window&)> paint) : paint(std::move(paint)) {}
  AnyElement render(Window&, EntityContext<Painting>&) {
    return canvas([this](const Bounds&, Window& window, App&) { paint(window); }).size_full();
  }
};

/// The glyph pictures that were made for it.
std::vector<RenderGlyphParams> glyphs_of(const ShownView<Painting>& shown) {
  // The atlas also holds pictures of other kinds, so only keys that are glyphs are taken.
  std::vector<RenderGlyphParams> glyphs;
  for (const auto& [key, tile] : shown.system->atlas->tiles) {
    if (auto* glyph = std::get_if<RenderGlyphParams>(&key)) glyphs.push_back(*glyph);
  }
  return glyphs;
}

TEST(Painting, HasAPictureForEachQuarterOfAPixelThatAGlyphBeginsAt) {
  struct Case {
    Point place;
    int variant;
    const char* seen;
  };
  const Case cases[] = {{{10.3f, 20.8f}, 1, "text 10,20 a\n"},
                        {{10.8f, 20.3f}, 3, "text 10,20 a\n"},
                        {{-1.5f, 20}, 0, "text -2,20 a\n"}};
  for (const Case& c : cases) {
    ShownView<Painting> shown([&](Window& window) {
      EXPECT_TRUE(window.paint_glyph(c.place, FontId{1}, GlyphId{'a'}, 10, red));
      // A blank counts as painted but needs no picture, which is why just one glyph is found
      // below.
      EXPECT_TRUE(window.paint_glyph(c.place, FontId{1}, GlyphId{' '}, 10, red));  // blank
    });
    EXPECT_EQ(shown.seen(), c.seen);
    auto glyphs = glyphs_of(shown);
    ASSERT_EQ(glyphs.size(), 1u);
    EXPECT_EQ(glyphs[0].subpixel_variant_x, c.variant);
    EXPECT_EQ(glyphs[0].subpixel_variant_y, 0);
  }
}

TEST(Painting, SetsAccentsAtTheirHeight) {
  const LineLayout layout{
      .font_size = 10,
      .width = 5,
      .ascent = 8,
      .descent = 2,
      .runs = {{FontId{1}, {{.id = GlyphId{'A'}}, {.id = GlyphId{'`'}, .position = {0, -3}}}}},
      .len = 3};
  const ShapedLine line{.text = "A\u0300", .layout = std::make_shared<const LineLayout>(layout)};
  ShownView<Painting> shown(
      [&](Window& window) { EXPECT_TRUE(window.paint_line(line, {10, 20}, 10)); });
  // Ascent and descent fill the line height of 10, so the baseline is at 20 + 8 = 28. The accent's
  // own place of -3 lifts it to 25.
  EXPECT_EQ(shown.seen(), "text 10,28 A\ntext 10,25 `\n");
}

// Each frame shows 300 glyphs that weren't there before, 1500 in the end. At most 600 pictures may
// be left, as many as two frames need.
TEST(Painting, ForgetsGlyphsThatNobodyShows) {
  uint32_t first = 0x4E00;
  ShownView<Painting> shown([&](Window& window) {
    for (uint32_t i = 0; i < 300; ++i)
      (void)window.paint_glyph({10, 20}, FontId{1}, GlyphId{first + i}, 10, red);
  });
  for (int frame = 0; frame < 4; ++frame) {
    first += 300;
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.draw();
    EXPECT_LE(shown.system->atlas->tiles.size(), 600u);
  }
  // The glyphs on screen are still there.
  int builds = shown.system->atlas->builds;
  shown.with_window([](Window& window, App&) { window.refresh(); });
  shown.draw();
  // The same glyphs are shown once more. Had one of them been dropped, it would have to be built
  // again.
  EXPECT_EQ(shown.system->atlas->builds, builds);
}

TEST(Painting, ScalesClipsAndFades) {
  auto image = RenderImage::create({{{2, 2}, std::vector<uint8_t>(16)}});
  ShownView<Painting> shown([&](Window& window) {
    // Clip and fade hold until the function returns, so they apply to all that is painted below.
    Scoped clip = window.clip_to({{0, 0}, {50, 50}});
    Scoped fade = window.fade_to(0.5f);
    // The first shadow begins at 10 + 1 - 3 = 8 and 10 + 2 - 3 = 9 and is 20 + 2 * 3 = 26 wide,
    // all doubled by the scale. The second shrinks by 10 on each side, so nothing of it is left to
    // paint.
    window.paint_shadows({{10, 10}, {20, 20}}, {},
                         {{.color = red, .offset = {1, 2}, .spread_radius = 3},
                          {.color = red, .spread_radius = -10}});
    // The quad reaches from 40 to 60 but the clip ends at 50. Half of its width stays, 20 of 40
    // device pixels.
    window.insert_quad(fill({{40, 0}, {20, 10}}, red));
    window.paint_underline({0, 30}, 10, {.thickness = 1, .wavy = true});
    window.paint_strikethrough({0, 40}, 10, {.thickness = 1});
    EXPECT_TRUE(window.paint_image({{10.4f, 0}, {20.2f, 5}}, *image));
    PathBuilder corner = PathBuilder::new_fill();
    corner.move_to({0, 0});
    corner.line_to({4, 0});
    corner.line_to({0, 4});
    window.paint_path(corner.build().value(), red);
  });
  shown.system->scale_factor = 2;
  shown.system->resize({200, 100});
  EXPECT_EQ(shown.seen(),
            "shadow 16,18 52x52\n"
            "quad 80,0 40x20 of which 80,0 20x20 #ff0000 50%\n"
            "path 0,0 8x8\n"
            "line 0,60 20x6\n"
            "line 0,80 20x2\n"
            "image 20,0 41x10\n");
  // The picture goes at once, although the test still holds the image.
  shown.with_window([&](Window& window, App&) { window.drop_image(*image); });
  EXPECT_TRUE(shown.system->atlas->tiles.empty());
}

// ---- Images and drawings ----

std::shared_ptr<const RenderImage> small_image() {
  // Two by two pixels of four bytes each make the 16 bytes.
  return RenderImage::create({{{2, 2}, std::vector<uint8_t>(16)}});
}

/// A painting that is taken over from frame to frame until it changes.
struct CachedPainting {
  // Created once and kept, so that its frame can be taken over while only the view around it is
  // drawn anew.
  Entity<Painting> painting;
  CachedPainting(EntityContext<CachedPainting>& cx, std::function<void(Window&)> paint)
      : painting(cx.app().create_entity<Painting>(std::move(paint))) {}
  AnyElement render(Window&, EntityContext<CachedPainting>&) {
    return div().child(cached(painting, style().size(50)));
  }
};

TEST(Painting, FreesAnImageThatNobodyHoldsOrShowsAnyMore) {
  std::shared_ptr<const RenderImage> image = small_image();
  ShownView<CachedPainting> shown([&](Window& window) {
    // A frame that is painted anew without an image leaves it out.
    if (image) EXPECT_TRUE(window.paint_image({{0, 0}, {2, 2}}, *image));
  });
  auto draw_outside = [&] {
    // Only the outer view is told of a change. The painting inside isn't painted again, so its old
    // frame still shows the image that nobody holds any more.
    shown.update([](auto&, auto& cx) { cx.notify(); });
    shown.draw();
  };
  const auto& tiles = shown.system->atlas->tiles;
  shown.draw();
  image = nullptr;
  draw_outside();
  EXPECT_EQ(tiles.size(), 1u) << "what was taken over shows it";
  for (int i = 0; i < 3; ++i) {
    image = small_image();
    shown.update(
        [](CachedPainting& self, auto& cx) { cx.app().notify(self.painting.entity_id()); });
    shown.draw();
    EXPECT_EQ(tiles.size(), 1u);
    EXPECT_TRUE(tiles.contains(ImageKey{image->id(), 0}));
  }
}

// An image made by create_after takes over the picture of the one before it if the size is the
// same. Three such steps build nothing new; going from 2 by 2 to 3 by 3 builds one, and the old
// one is freed.
TEST(Painting, TheNextPictureOfAFilmTakesThePlaceOfTheLast) {
  std::shared_ptr<const RenderImage> image = small_image();
  ShownView<Painting> shown(
      [&](Window& window) { EXPECT_TRUE(window.paint_image({{0, 0}, {2, 2}}, *image)); });
  auto show_next = [&](int32_t side) {
    image = RenderImage::create_after(
        *image, {{{side, side}, std::vector<uint8_t>(static_cast<size_t>(side * side * 4))}});
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.draw();
  };
  shown.draw();
  const FakeAtlas& atlas = *shown.system->atlas;
  const int builds = atlas.builds;
  for (int i = 0; i < 3; ++i) show_next(2);
  EXPECT_EQ(atlas.builds, builds);
  // A picture of another size needs a place of its own.
  show_next(3);
  EXPECT_EQ(atlas.builds, builds + 1);
  EXPECT_EQ(atlas.tiles.size(), 1u);
}

// Knows one drawing. For other names it reports no error but an empty result, which paint_svg
// turns into the message that there is no such drawing.
struct Drawings : AssetSource {
  base::Result<std::optional<std::vector<uint8_t>>> load(std::string_view path) override {
    std::string_view svg =
        R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path d="M0 0h1v1z"/></svg>)";
    if (path != "corner.svg") return std::nullopt;
    return std::vector<uint8_t>(svg.begin(), svg.end());
  }
};

TEST(Painting, ShowsTheDrawingsOfTheProgram) {
  auto platform = std::make_shared<FakePlatform>();
  auto app = App::create(platform, std::make_shared<Drawings>());
  auto paint = [&](Window& window) {
    EXPECT_TRUE(window.paint_svg({{10, 10}, {8, 8}}, "corner.svg", red, *app));
    EXPECT_EQ(window.paint_svg({{0, 0}, {8, 8}}, "edge.svg", red, *app).error().text,
              "there is no drawing edge.svg");
  };
  ASSERT_TRUE(
      open_window(*app, {}, [&](Window&, App& app) { return app.create_entity<Painting>(paint); }));
  FakeWindowState& system = *platform->windows.back();
  system.scale_factor = 1.5f;
  system.resize({200, 100});
  system.request_frame({.must_present = true});
  // Eight pixels at a scale of 1.5 are 12 device pixels, and the drawing is made in just that
  // size.
  EXPECT_TRUE(system.atlas->tiles.contains(SvgKey{"corner.svg", {12, 12}}));
}

TEST(Painting, ForgetsMasksThatNobodyShows) {
  float scale = 1;
  ShownView<Painting> shown([&](Window& window) {
    for (uint64_t id = 0; id < 300; ++id) {
      // The scale is part of the key, so each new scale asks for 300 new masks under the same ids.
      auto tile = window.find_mask(MaskKey{.id = id, .scale = scale},
                                   [] { return std::optional(AtlasPicture{{1, 1}, {255}}); });
      window.scene().insert_monochrome_sprite({.bounds = {{0, 0}, {1, 1}},
                                               .content_mask = {{0, 0}, {1, 1}},
                                               .tile = tile.value().value()});
    }
  });
  auto epoch = [&] {
    return shown.with_window([](Window& window, App&) { return window.mask_epoch(); });
  };
  uint64_t first = epoch();
  for (; scale < 5; ++scale) {
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.draw();
    EXPECT_LE(shown.system->atlas->tiles.size(), 600u);
  }
  // Four scales make 1200 masks, of which at most 600 are left. Once masks have been forgotten,
  // the epoch must be another one.
  EXPECT_NE(epoch(), first);
}

}  // namespace
}  // namespace vantor
