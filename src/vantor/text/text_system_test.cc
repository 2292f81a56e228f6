/*
 * Tests the shared text system and a window's text system together, over a fake platform.
 * `Platform` passes calls on to the fake one, counts look-ups and can fail or add glyphs on
 * request; the `Text` fixture builds both systems on top of it. Whether something was remembered
 * shows in two ways: the platform's counters stand still, or two requests give the same layout
 * pointer. Frames end only where a test calls `finish_frame`, so all requests in between belong to
 * one frame.
 */
#include "vantor/text/text_system.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_text_system.h"
#include "vantor/text/window_text_system.h"

namespace vantor {
namespace {

using testing::ElementsAre;

/// The fake one, which counts what it is asked and can be made to fail.
struct Platform final : PlatformTextSystem {
  FakeTextSystem fake;
  int font_lookups = 0;
  int bounds_lookups = 0;
  bool fails = false;
  /// Every character gets a second glyph, 2 pixels further on.
  bool has_accents = false;

  base::Result<> add_fonts(std::vector<FontData> fonts) override {
    return fake.add_fonts(std::move(fonts));
  }
  std::vector<std::string> all_font_names() override { return fake.all_font_names(); }
  base::Result<FontId> font_id(const Font& font) override {
    ++font_lookups;
    return fake.font_id(font);
  }
  FontMetrics font_metrics(FontId font) override { return fake.font_metrics(font); }
  base::Result<Bounds> typographic_bounds(FontId font, GlyphId glyph) override {
    return fake.typographic_bounds(font, glyph);
  }
  base::Result<Size> advance(FontId font, GlyphId glyph) override {
    return fake.advance(font, glyph);
  }
  std::optional<FontId> narrower_font(FontId, char32_t, float) override { return {}; }
  std::optional<GlyphId> glyph_for_char(FontId font, char32_t character) override {
    return fake.glyph_for_char(font, character);
  }
  base::Result<DeviceBounds> glyph_raster_bounds(const RenderGlyphParams& glyph) override {
    // Counted before the failure, so that failed attempts show in the tests, too.
    ++bounds_lookups;
    if (fails) return base::fail(base::ErrorKind::Other, "no");
    return fake.glyph_raster_bounds(glyph);
  }
  base::Result<GlyphPicture> rasterize_glyph(const RenderGlyphParams& glyph,
                                             const DeviceBounds& raster_bounds) override {
    return fake.rasterize_glyph(glyph, raster_bounds);
  }
  LineLayout layout_line(std::string_view text, float size,
                         std::span<const FontRun> runs) override {
    LineLayout layout = fake.layout_line(text, size, runs);
    // A failed layout has no runs and width 0, which the tests use to tell it from a real one.
    if (fails) return {.font_size = size};
    if (!has_accents) return layout;
    std::vector<ShapedGlyph> glyphs;
    // Needs a run to exist, so texts must not be empty while `has_accents` is set.
    for (ShapedGlyph glyph : layout.runs.at(0).glyphs) {
      glyphs.push_back(glyph);
      // Only the position changes. The copy keeps its index and so belongs to the same character
      // as the glyph before it.
      glyph.position.x += 2;
      glyphs.push_back(glyph);
    }
    layout.runs[0].glyphs = glyphs;
    return layout;
  }
};

struct Text : testing::Test {
  std::shared_ptr<Platform> platform = std::make_shared<Platform>();
  // The first fallback is one that a test can declare missing, so that the order of the two
  // matters.
  std::shared_ptr<TextSystem> shared = std::make_shared<TextSystem>(
      platform, std::vector<Font>{{.family = "Missing too"}, {.family = "Brought along"}});
  WindowTextSystem window{shared};

  // Gives a bare pointer for comparing. The cache owns the layout, so the pointer may be read only
  // while the cache still keeps that line.
  const LineLayout* line(std::string_view text, TextRun run = {}) {
    run.len = text.size();
    return window.layout_line(text, 10, {&run, 1}).get();
  }
};

// ---- Fonts ----

TEST_F(Text, TakesTheFirstFallbackForAMissingFontAndAsksOnce) {
  platform->fake.missing_families = {"Missing", "Missing too"};
  FontId fallback = shared->resolve_font({.family = "Missing"});
  EXPECT_EQ(fallback, shared->font_id({.family = "Brought along"}));
  // One look-up each for "Missing", "Missing too" and "Brought along"; the `font_id` call above
  // was answered from memory.
  EXPECT_EQ(platform->font_lookups, 3);
  EXPECT_EQ(shared->resolve_font({.family = "Missing"}), fallback);
  EXPECT_EQ(shared->font_id({.family = "Missing"}).error().text, "no font Missing");
  // Still 3: neither the failures nor the fallback were asked for again.
  EXPECT_EQ(platform->font_lookups, 3);

  platform->fake.missing_families.push_back("Gone");
  // A text system of its own, as the shared one still has a fallback that exists.
  WindowTextSystem nothing_left(std::make_shared<TextSystem>(
      platform, std::vector<Font>{{.family = "Missing"}, {.family = "Gone"}}));
  EXPECT_DEATH(nothing_left.resolve_font({.family = "Gone"}),
               "failed to resolve font 'Gone' or any of the fallbacks: Missing, Gone");
}

TEST_F(Text, RemembersBoundsUnlessTheyFailed) {
  RenderGlyphParams glyph{.glyph_id = {'a'}, .font_size = 10};
  platform->fails = true;
  EXPECT_FALSE(shared->raster_bounds(glyph));
  EXPECT_FALSE(shared->raster_bounds(glyph));
  platform->fails = false;
  EXPECT_TRUE(shared->raster_bounds(glyph));
  EXPECT_TRUE(shared->raster_bounds(glyph));
  // Two failures and one success; the fourth call found the stored bounds.
  EXPECT_EQ(platform->bounds_lookups, 3);
  // The subpixel variant is part of the key, so this is another glyph to the map.
  glyph.subpixel_variant_x = 1;
  EXPECT_TRUE(shared->raster_bounds(glyph));
  EXPECT_EQ(platform->bounds_lookups, 4);

  FontId font = shared->resolve_font({});
  EXPECT_EQ(shared->bounding_box(font, 10), (Bounds{{0, -2}, {10, 10}}));
  // At size 0 the scale is 0, and the box shrinks to nothing.
  EXPECT_EQ(shared->bounding_box(font, 0), Bounds{});
}

// ---- Frames ----

TEST_F(Text, ShapesALineAgainOnlyAfterAFrameWithoutIt) {
  const LineLayout* first = line("a");
  EXPECT_EQ(line("a"), first);
  // A line that is asked for twice in a frame takes one place in its order.
  EXPECT_EQ(window.layout_index().lines_index, 1u);
  window.finish_frame();
  EXPECT_EQ(line("a"), first);
  window.finish_frame();
  // The frame that ends here never asked for "a", so the line is dropped and has to be shaped a
  // second time.
  window.finish_frame();
  line("a");
  EXPECT_EQ(platform->fake.layouts, 2);
}

TEST_F(Text, KeepsTheLinesOfAPartThatIsNotDrawnAgain) {
  line("before");
  // The places are 1 and 3: "before" lies in front of them, "a" and "b" between them.
  LineLayoutIndex start = window.layout_index();
  line("a");
  line("b");
  LineLayoutIndex end = window.layout_index();
  window.finish_frame();

  // Another part has asked for one of these lines, too: this part stays as long as it was.
  line("a");
  LineLayoutIndex new_start = window.layout_index();
  // The frame now holds "a", "a", "b". Reuse adds "a" again although it is there already;
  // otherwise the part would shrink to one line and its places would no longer match.
  window.reuse_layouts(start, end);
  LineLayoutIndex new_end = window.layout_index();
  EXPECT_EQ(new_end.lines_index - new_start.lines_index, 2u);
  window.finish_frame();
  // Uses the places of the second frame, 1 to 3, which shows that a part can be kept for many
  // frames in a row.
  window.reuse_layouts(new_start, new_end);
  line("a");
  line("b");
  // One each for "before", "a" and "b": nothing was shaped after the first frame.
  EXPECT_EQ(platform->fake.layouts, 3);

  window.truncate_layouts({});
  EXPECT_EQ(window.layout_index().lines_index, 0u);
  // The range is checked against the last frame, which had 3 lines, and not against the truncated
  // one.
  EXPECT_DEATH(window.reuse_layouts({}, {.lines_index = 4}), "lines 0 to 4 of a frame that had 3");
}

TEST_F(Text, DoesNotRememberAFailure) {
  platform->fails = true;
  EXPECT_EQ(line("a")->width, 0);
  std::vector<WrappedLine> lines;
  TextRun run{.len = 1};
  // Wrapped lines have a cache of their own, so the failure is tried there as well.
  window.shape_text("a", 10, {&run, 1}, 100, {}, lines);
  EXPECT_EQ(lines[0].layout->width(), 0);
  // No frame ends in between: a failure that was kept would still be found below.
  platform->fails = false;
  EXPECT_EQ(line("a")->width, 5);
  window.shape_text("a", 10, {&run, 1}, 100, {}, lines);
  EXPECT_EQ(lines[0].layout->width(), 5);
}

// ---- Lines ----

TEST_F(Text, TellsLinesApartByAllThatTheyDependOn) {
  const LineLayout* plain = line("ab");
  TextRun whole{.len = 2};
  // The second colour splits the glyph runs, though the font is the same. The key then has two
  // runs of 1 instead of one of 2.
  TextRun halves[] = {{.len = 1}, {.len = 1, .color = white}};
  EXPECT_NE(window.layout_line("ab", 11, {&whole, 1}).get(), plain);
  EXPECT_NE(window.layout_line("ab", 10, halves).get(), plain);
  EXPECT_NE(window.layout_line("ab", 10, {&whole, 1}, 5.0f).get(), plain);
  EXPECT_NE(line("ab", {.font = {.weight = 700}}), plain);
  // The colour of a single run isn't part of the key, so recolouring a line shapes nothing.
  EXPECT_EQ(line("ab", {.color = white}), plain);
}

TEST_F(Text, JoinsRunsThatLookAlike) {
  constexpr UnderlineStyle thin{.thickness = 1};
  constexpr UnderlineStyle thick{.thickness = 2};
  TextRun runs[] = {{.len = 1},
                    {.len = 1},
                    {.len = 1, .background_color = white},
                    {.len = 1, .underline = thin},
                    {.len = 1, .underline = thick}};
  ShapedLine line = window.shape_line("abcde", 10, runs);
  std::vector<uint32_t> decorations;
  for (const DecorationRun& run : line.decoration_runs) decorations.push_back(run.len);
  // The first two runs are joined to 2. The background, the thin and the thick underline each
  // start a new one.
  EXPECT_THAT(decorations, ElementsAre(2, 1, 1, 1));
  std::vector<size_t> fonts;
  for (const ShapedRun& run : line.layout->runs) fonts.push_back(run.glyphs.size());
  EXPECT_THAT(fonts, ElementsAre(3, 1, 1));  // a background doesn't part glyphs
}

TEST_F(Text, PutsCharactersIntoColumns) {
  platform->has_accents = true;
  // The Cyrillic letters take two bytes each in UTF-8, so columns that were counted in bytes would
  // come out wrong.
  for (std::string_view text : {"abc", "ябв"}) {
    TextRun run{.len = text.size()};
    std::vector<float> places;
    for (const ShapedGlyph& glyph : window.layout_line(text, 10, {&run, 1}, 10.0f)->runs[0].glyphs)
      places.push_back(glyph.position.x);
    // Letters stand at 0, 10 and 20, and each second glyph keeps its distance of 2 from its
    // letter.
    EXPECT_THAT(places, ElementsAre(0, 2, 10, 12, 20, 22)) << text;
  }
}

}  // namespace
}  // namespace vantor
