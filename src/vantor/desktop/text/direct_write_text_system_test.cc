/*
 * Takes text through the platform's text system from font data to pixels and compares ids,
 * messages, positions and bytes on the way. The fixture adds the embedded fonts and collects what
 * is logged. Two more tests build systems of their own: one with no installed fonts, and one with
 * a font that gets colour layers in memory and has to survive the loss of its graphics device.
 * Glyphs go through two calls in a fixed order, since the bounds from the first are handed to the
 * second, which draws.
 */
#include "vantor/desktop/text/direct_write_text_system.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "platform/text/testing/font_tables.h"
#include "testing/temp_folder.h"
#include "vantor/text/text_system.h"

namespace vantor {
namespace {

using testing::Contains;
using testing::ElementsAre;

const Font hack{.family = "Corvel Embedded Mono H"};

struct TextOnPlatform : testing::Test {
  DirectWriteTextSystem text_system;
  std::vector<std::string> errors;

  TextOnPlatform() {
    base::set_log_sink([this](base::LogLevel, std::string_view, std::string_view text) {
      errors.emplace_back(text);
    });
    std::vector<FontData> fonts;
    for (std::span<const uint8_t> font : platform::text::embedded_fonts()) fonts.emplace_back(font);
    EXPECT_TRUE(text_system.add_fonts(std::move(fonts)));
  }
  // The sink holds `this`, so it has to go before the members do: `errors` is destroyed before
  // `text_system`, and a late message would be written to a dead vector.
  ~TextOnPlatform() override { base::set_log_sink({}); }

  FontId id(const Font& font) { return text_system.font_id(font).value(); }
  LineLayout layout(std::string_view text, const Font& font, float size = 10) {
    FontRun run{text.size(), id(font)};
    return text_system.layout_line(text, size, {&run, 1});
  }
  // Advances are in font units. Divided by the units per em they give a width for any size: 1229
  // units of 2048 are about 0.6, so 6 at size 10.
  float em_width(const Font& font, char32_t character) {
    GlyphId glyph = text_system.glyph_for_char(id(font), character).value();
    return text_system.advance(id(font), glyph)->width /
           static_cast<float>(text_system.font_metrics(id(font)).units_per_em);
  }
};

TEST_F(TextOnPlatform, GivesFontsThatNeverChange) {
  EXPECT_EQ(id(hack), id(hack));
  Font bold = hack;
  bold.weight = 700;
  EXPECT_NE(id(bold), id(hack));
  EXPECT_THAT(text_system.all_font_names(), Contains("Corvel Embedded Mono F"));
  EXPECT_FALSE(text_system.add_fonts({std::vector<uint8_t>{1, 2, 3}}));
  // An unknown id ends the program, while broken font data is an error the caller can handle. The
  // statement runs in a child process, so this one goes on.
  EXPECT_DEATH(text_system.font_metrics({12345}), "there is no font 12345");
  EXPECT_DEATH(id({.family = "Corvel Embedded Mono H", .features = {{"ss", 1}}}),
               "'ss' is no font feature");
}

TEST_F(TextOnPlatform, TakesTheInterfaceFontForAnUnknownOne) {
  errors.clear();
  GlyphId glyph = text_system.glyph_for_char(id({.family = "No Such Font"}), 'a').value();
  EXPECT_EQ(glyph, text_system.glyph_for_char(id({}), 'a'));
  EXPECT_THAT(errors, ElementsAre(testing::StartsWith("No Such Font not found, use ")));
  id({.family = "No Such Font"});
  EXPECT_EQ(errors.size(), 1u);

  errors.clear();
  id({.family = "Corvel Embedded Mono H", .fallbacks = {"No Such Font"}});
  EXPECT_THAT(errors, ElementsAre("No matching font found for No Such Font"));
}

TEST_F(TextOnPlatform, HasATerminalFontOnEveryMachine) {
  Font consolas{.family = "Consolas"};
  EXPECT_EQ(em_width(consolas, 'i'), em_width(consolas, 'W'));
}

TEST_F(TextOnPlatform, PlacesTheGlyphsOfALine) {
  LineLayout line = layout("abc", hack);
  float cell = 10 * em_width(hack, 'a');
  ASSERT_EQ(line.runs.size(), 1u);
  std::vector<float> places;
  for (const ShapedGlyph& glyph : line.runs[0].glyphs) places.push_back(glyph.position.x);
  EXPECT_THAT(places, ElementsAre(0, cell, 2 * cell));
  EXPECT_FLOAT_EQ(line.width, 3 * cell);
  EXPECT_EQ(line.len, 3u);
  FontMetrics metrics = text_system.font_metrics(id(hack));
  EXPECT_FLOAT_EQ(line.ascent, 10 * metrics.ascent / static_cast<float>(metrics.units_per_em));
  EXPECT_GT(line.descent, 0);

  // Neither an emoji nor a tab moves the base line; a tab ends 4 sizes further at most.
  LineLayout mixed = layout("a😀\tb", hack);
  EXPECT_EQ(mixed.ascent, line.ascent);
  ASSERT_EQ(mixed.runs.size(), 3u);
  EXPECT_TRUE(mixed.runs[1].glyphs[0].is_emoji);
  EXPECT_EQ(mixed.runs[2].glyphs[1].position.x, 40);
  // Indexes are byte offsets: `a` takes 1 byte, the emoji 4 and the tab 1, so `b` is at 6.
  EXPECT_EQ(mixed.runs[2].glyphs[1].index, 6u);

  EXPECT_EQ(text_system.layout_line("abc", 12, {}).font_size, 12);
  EXPECT_TRUE(text_system.layout_line("abc", 12, {}).runs.empty());
  // An empty text still has a run here, and the font of that run gives the line its height.
  EXPECT_GT(layout("", hack).ascent, 0);
}

TEST_F(TextOnPlatform, DrawsWhatItsBoundsPromise) {
  RenderGlyphParams glyph{.font_id = id(hack),
                          .glyph_id = text_system.glyph_for_char(id(hack), 'g').value(),
                          .font_size = 13,
                          .scale_factor = 1.5f};
  DeviceBounds bounds = text_system.glyph_raster_bounds(glyph).value();
  // Bounds are relative to the base line with y going down, so the top of `g` is negative and its
  // tail positive.
  EXPECT_LT(bounds.origin.y, 0);
  EXPECT_GT(bounds.bottom(), 0);
  GlyphPicture picture = text_system.rasterize_glyph(glyph, bounds).value();
  EXPECT_EQ(picture.bytes.size(), size_t(bounds.size.width) * size_t(bounds.size.height));
  // Asked again, and after another glyph.
  EXPECT_EQ(text_system.rasterize_glyph(glyph, bounds)->bytes, picture.bytes);

  // A glyph that the font has no colours for is drawn black.
  RenderGlyphParams emoji = glyph;
  emoji.is_emoji = true;
  GlyphPicture black =
      text_system.rasterize_glyph(emoji, text_system.glyph_raster_bounds(emoji).value()).value();
  // Colour pictures have four bytes a pixel. The first stays 0 for black, and the fourth, alpha,
  // equals the coverage byte of the plain picture.
  ASSERT_EQ(black.bytes.size(), picture.bytes.size() * 4);
  for (size_t i = 0; i < picture.bytes.size(); ++i) {
    EXPECT_EQ(black.bytes[i * 4], 0);
    EXPECT_EQ(black.bytes[i * 4 + 3], picture.bytes[i]);
  }

  glyph.glyph_id = text_system.glyph_for_char(id(hack), ' ').value();
  bounds = text_system.glyph_raster_bounds(glyph).value();
  // A space has nothing to draw. Drawing it anyway gives an error, so callers have to test for
  // empty bounds first.
  EXPECT_TRUE(bounds.is_empty());
  EXPECT_EQ(text_system.rasterize_glyph(glyph, bounds).error().text, "glyph bounds are empty");
}

TEST(TextWithoutInstalledFonts, IsShownInTheEmbeddedOne) {
  testing::TempFolder folder;
  testing::write_file(folder / "fonts.conf", "<fontconfig></fontconfig>");
  // Has to be set before the text system is made, so that it starts with a configuration that
  // lists no font folders.
  setenv("FONTCONFIG_FILE", (folder / "fonts.conf").c_str(), 1);
  auto platform = std::make_shared<DirectWriteTextSystem>();
  ASSERT_TRUE(platform->add_fonts({platform::text::embedded_fonts()[0]}));
  TextSystem text_system(platform, {{.family = "Segoe UI"}, {.family = "Corvel Embedded Mono"}});
  EXPECT_EQ(text_system.resolve_font({}),
            platform->font_id({.family = "Corvel Embedded Mono"}).value());
  // The variable belongs to the whole process, and tests that run later in it would otherwise miss
  // the installed fonts too.
  unsetenv("FONTCONFIG_FILE");

  FontId consolas = platform->font_id({.family = "Consolas"}).value();
  FontRun run{8, consolas};
  LineLayout line = platform->layout_line("a漢бв", 10, {&run, 1});
  ASSERT_EQ(line.runs.size(), 1u);  // boxes for what there is no glyph for
  EXPECT_EQ(line.runs[0].glyphs[1].id, GlyphId{0});
}

// ---- Fonts with glyphs in several colours ----

/// The font with a glyph made of others: from the bottom up, each in red, green, blue, alpha.
std::vector<uint8_t> with_colors(std::span<const uint8_t> font, uint32_t glyph,
                                 const std::vector<std::pair<uint32_t, uint32_t>>& layers) {
  using platform::text::append;
  auto count = static_cast<uint32_t>(layers.size());
  // The COLR header takes 14 bytes: version, number of base glyphs, two offsets, number of layers.
  // The one base glyph takes 6 more, so the layers begin at 20.
  platform::text::FontTable colr;
  append(colr, 2, {0, 1});
  append(colr, 4, {14, 20});
  append(colr, 2, {count, glyph, 0, count});
  platform::text::FontTable cpal;
  append(cpal, 2, {0, count, 1, count});
  append(cpal, 4, {14});
  append(cpal, 2, {0});
  for (uint32_t i = 0; i < count; ++i) {
    append(colr, 2, {layers[i].first, i});
    uint32_t rgba = layers[i].second;
    // CPAL stores blue, green, red, alpha. Swapping the bytes of `rgba >> 8` reverses the colour
    // and leaves the lowest byte free for alpha: 0x0000FF80 becomes 0xFF000080.
    append(cpal, 4, {__builtin_bswap32(rgba >> 8) | (rgba & 0xFF)});
  }
  return platform::text::with_tables(font, {{'COLR', colr}, {'CPAL', cpal}});
}

TEST(ColorGlyphs, ArePaintedLayerByLayer) {
  // A red block with a half transparent blue one over its lower half.
  DirectWriteTextSystem plain;
  ASSERT_TRUE(plain.add_fonts({platform::text::embedded_fonts()[0]}));
  FontId plain_font = plain.font_id(hack).value();
  auto glyph_of = [&](char32_t c) { return plain.glyph_for_char(plain_font, c)->value; };
  std::vector<uint8_t> font =
      with_colors(platform::text::embedded_fonts()[0], glyph_of('@'),
                  {{glyph_of(U'█'), 0xFF0000FF}, {glyph_of(U'▄'), 0x0000FF80}});

  GpuDevices device = create_gpu_devices().value();
  DirectWriteTextSystem text_system(device);
  ASSERT_TRUE(text_system.add_fonts({font}));
  FontId id = text_system.font_id(hack).value();
  FontRun run{1, id};
  EXPECT_TRUE(text_system.layout_line("@", 20, {&run, 1}).runs[0].glyphs[0].is_emoji);
  EXPECT_FALSE(text_system.layout_line("a", 20, {&run, 1}).runs[0].glyphs[0].is_emoji);

  RenderGlyphParams glyph{
      .font_id = id, .glyph_id = {glyph_of('@')}, .font_size = 20, .is_emoji = true};
  DeviceBounds bounds = text_system.glyph_raster_bounds(glyph).value();
  GlyphPicture picture = text_system.rasterize_glyph(glyph, bounds).value();
  // Reads the middle of row y: with a width of 12, row 2 gives (24 + 6) * 4 = 120. `bounds` and
  // `picture` are captured by reference, so later calls see the newest picture.
  auto pixel = [&](int y) {
    size_t at = size_t(y * bounds.size.width + bounds.size.width / 2) * 4;
    return std::vector<int>(&picture.bytes[at], &picture.bytes[at] + 4);
  };
  EXPECT_THAT(pixel(2), ElementsAre(0, 0, 255, 255));
  // Blue with an alpha of 128 in 255 over red leaves about 128 blue and 127 red, in the byte order
  // blue, green, red, alpha. The ranges allow for rounding.
  EXPECT_THAT(pixel(bounds.size.height - 3),
              ElementsAre(testing::Ge(125), 0, testing::Le(130), 255));

  // Without a device they are black, and no smaller: their colours come back.
  glyph.font_size = 30;
  device->lose();
  bounds = text_system.glyph_raster_bounds(glyph).value();
  picture = text_system.rasterize_glyph(glyph, bounds).value();
  EXPECT_THAT(pixel(2), ElementsAre(0, 0, 0, 255));
  text_system.recover(create_gpu_devices().value());
  // Glyph and bounds are the same as in the call before, so this fails if the black picture is
  // kept after the recovery.
  picture = text_system.rasterize_glyph(glyph, bounds).value();
  EXPECT_THAT(pixel(2), ElementsAre(0, 0, 255, 255));
}

}  // namespace
}  // namespace vantor
