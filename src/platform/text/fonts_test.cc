/*
 * Checks font lookup and glyph drawing from end to end, on the embedded fonts, on the machine's
 * installed fonts and on fonts patched in memory. Tests on the Fonts fixture start from a catalog
 * filled with the embedded fonts, so their exact numbers don't depend on the machine.
 * InstalledFonts gives the system tests a known set of fonts by pointing fontconfig at a temporary
 * folder. Where a special trait is wanted, single OpenType tables are written out by hand and put
 * into an embedded font.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <optional>

#include "platform/text/draw_glyph.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "platform/text/font_catalog.h"
#include "platform/text/system_fonts.h"
#include "platform/text/testing/font_tables.h"
#include "testing/temp_folder.h"

namespace platform::text {
namespace {

using testing::ElementsAre;

struct Fonts : testing::Test {
  FontCatalog embedded;
  Fonts() {
    for (std::span<const uint8_t> font : embedded_fonts())
      EXPECT_TRUE(embedded.add(borrow_font(font)));
  }
  // Dereferences the result of find(), so the family must be in the catalog. Tests compare the
  // addresses to tell whether two styles lead to one face.
  FontFace& hack(FaceStyle style = {}) { return *embedded.find("Corvel Embedded Mono H", style); }
};

// ---- Finding ----

TEST_F(Fonts, CarryNamesOfOurOwn) {
  EXPECT_THAT(embedded.families(), ElementsAre("Corvel Embedded Mono H", "Corvel Embedded Mono F"));
  EXPECT_EQ(embedded.find("corvel embedded mono h", {}), &hack());
  EXPECT_EQ(embedded.find("Hack", {}), nullptr);
  EXPECT_FALSE(embedded.add(keep_font({'n', 'o', ' ', 'f', 'o', 'n', 't'})));
  EXPECT_FALSE(embedded.add(keep_font({})));
}

TEST_F(Fonts, ImitateOnlyTheStylesThatAFamilyLacks) {
  EXPECT_EQ(hack().imitation(), Imitation{});
  // Bold is a face of its own, so nothing is imitated and the address differs. A missing light
  // weight isn't imitated either: 300 gives the regular face itself. Bold italic imitates the
  // slant alone.
  EXPECT_EQ(hack({.weight = 700}).imitation(), Imitation{});
  EXPECT_NE(&hack({.weight = 700}), &hack());
  EXPECT_EQ(&hack({.weight = 300}), &hack());
  EXPECT_EQ(hack({.weight = 700, .italic = true}).imitation(), (Imitation{.italic = true}));
}

TEST_F(Fonts, MeasureInTheirOwnUnits) {
  const FontFace& face = hack();
  EXPECT_TRUE(face.is_fixed_pitch());
  EXPECT_EQ(face.metrics().units_per_em, 2048u);
  EXPECT_EQ(face.advance(face.glyph_for_char('i')), 1233);
  EXPECT_GT(face.metrics().ascent, face.metrics().cap_height);
  EXPECT_GT(face.metrics().cap_height, face.metrics().x_height);
  EXPECT_LT(face.metrics().descent, 0);
  EXPECT_EQ(face.ink_box(face.glyph_for_char(' ')).width, 0);
  EXPECT_LT(face.ink_box(face.glyph_for_char('g')).bottom, 0);
  EXPECT_EQ(face.glyph_for_char(U'漢'), 0u);
}

TEST(SystemFonts, HaveNoSubstituteForAnUnknownFamily) {
  SystemFonts system;
  EXPECT_EQ(system.find("No Such Family", {}), nullptr);
  EXPECT_FALSE(system.refresh());
  // Ends the test on a machine without fonts, as the next line takes the first family.
  ASSERT_FALSE(system.families().empty());
  EXPECT_NE(system.find(system.families()[0], {}), nullptr);
}

TEST(SystemFonts, HaveAFaceForCharactersThatAFontLacks) {
  SystemFonts system;
  FontFace* han = system.find_for_char(U'漢', {}, true, false);
  FontFace* smile = system.find_for_char(U'😀', {}, true, true);
  ASSERT_TRUE(han && smile);
  EXPECT_NE(han->glyph_for_char(U'漢'), 0u);
  EXPECT_TRUE(smile->is_color());
  EXPECT_TRUE(smile->has_color(smile->glyph_for_char(U'😀')));
  // No character is assigned to this code point, so the answer has to be null and not a face that
  // could only draw glyph 0.
  EXPECT_EQ(system.find_for_char(0xE5555, {}, true, false), nullptr);
}

TEST(SystemFonts, HaveOtherFacesForCharactersThatAreTooWideInAFont) {
  SystemFonts system;
  constexpr float most_ems = 0.9f;
  FontFace* arrow = system.find_narrow(U'⇒', {}, most_ems);
  ASSERT_TRUE(arrow);
  EXPECT_NE(arrow->glyph_for_char(U'⇒'), 0u);
  // The limit is in ems and the advance in font units: at 1000 units per em, 0.9 allows 900.
  EXPECT_LE(arrow->advance(arrow->glyph_for_char(U'⇒')),
            most_ems * static_cast<float>(arrow->metrics().units_per_em));
  EXPECT_EQ(system.find_narrow(U'漢', {}, 0.1f), nullptr);
}

/// The system's fonts as if only these were installed, or these and the machine's own.
struct InstalledFonts {
  // Declared before the fonts and so destroyed after them: the files outlast their reader.
  testing::TempFolder folder;
  std::optional<SystemFonts> system;

  explicit InstalledFonts(const std::vector<std::vector<uint8_t>>& files, const char* others = "") {
    for (const auto& file : files) {
      testing::write_file(folder / fmt::format("{}.ttf", &file - files.data()),
                          {reinterpret_cast<const char*>(file.data()), file.size()});
    }
    // The cache lies in the temporary folder too, which keeps it apart from the machine's own.
    testing::write_file(folder / "fonts.conf",
                        fmt::format("<fontconfig><dir>{0}</dir>{1}<cachedir>{0}/cache</cachedir>"
                                    "</fontconfig>",
                                    folder.path(), others));
    // fontconfig reads this variable when it loads its configuration, so it must be set before
    // SystemFonts is made and stay until the families have been listed. It is removed afterwards
    // so that later tests see the machine's fonts again.
    setenv("FONTCONFIG_FILE", (folder / "fonts.conf").c_str(), 1);
    system.emplace();
    (void)system->families();  // the list is there
    unsetenv("FONTCONFIG_FILE");
  }
  FontFace* find(char32_t character, bool emoji) {
    return system->find_for_char(character, {}, true, emoji);
  }
};

/// Every character is glyph 40.
FontTable emoji_characters() {
  // A cmap table with one subtable, at byte 12 after the 4 byte header and one 8 byte record.
  // Format 13 gives a whole range one glyph. Its length is 16 bytes of header and 4 groups of 12,
  // which makes 64; the groups must be in ascending order.
  FontTable characters;
  append(characters, 2, {0, 1, 3, 10});
  append(characters, 4, {12});
  append(characters, 2, {13, 0});
  append(characters, 4, {64, 0, 4});
  append(characters, 4, {0x20, 0xFFFF, 40, 0x1F000, 0x1FFFF, 40});
  append(characters, 4, {0xE0000, 0xE0FFF, 40, 0xFE000, 0xFEFFF, 40});
  return characters;
}

TEST(SystemFonts, PreferColoursForEmojiAlthoughAnotherFontHasThemAll) {
  InstalledFonts fonts({with_tables(embedded_fonts()[0], {{'cmap', emoji_characters()}})},
                       "<dir>/usr/share/fonts</dir>");
  // Both fonts have the character. Glyph 40 below shows that the patched one was taken when no
  // emoji was asked for.
  FontFace* smile = fonts.find(U'😀', true);
  FontFace* black = fonts.find(U'😀', false);
  ASSERT_TRUE(smile && black);
  EXPECT_TRUE(smile->is_color());
  EXPECT_EQ(black->glyph_for_char(U'😀'), 40u);
}

TEST(SystemFonts, TakeNoColoursThatCannotBeDrawn) {
  FontTable colr;  // of the second version: glyph 40 is a surface filled with one colour
  // The version 1 header takes 34 bytes, which is where the list of base glyphs starts. Its paint
  // comes 10 bytes further on, after the count (4), the glyph (2) and the offset (4). Paint format
  // 2 is a solid fill: palette entry 0, with 0x4000 for an alpha of 1.
  append(colr, 2, {1, 0});
  append(colr, 4, {0, 0});
  append(colr, 2, {0});
  append(colr, 4, {34, 0, 0, 0, 0});
  append(colr, 4, {1});
  append(colr, 2, {40});
  append(colr, 4, {10});
  append(colr, 1, {2, 0, 0, 0x40, 0});
  FontTable cpal;
  // One palette with one colour, stored after 14 bytes as blue, green, red, alpha: opaque blue.
  append(cpal, 2, {0, 1, 1, 1});
  append(cpal, 4, {14});
  append(cpal, 2, {0});
  append(cpal, 4, {0xFF0000FF});
  FontTable characters = emoji_characters();
  std::vector<uint8_t> colored =
      with_tables(embedded_fonts()[2], {{'cmap', characters}, {'COLR', colr}, {'CPAL', cpal}});
  std::vector<uint8_t> black = with_tables(embedded_fonts()[0], {{'cmap', characters}});
  // The face does count as coloured, so the refusal below isn't for want of a colour table.
  ASSERT_TRUE(FontFace::open(keep_font(colored), 0)->is_color());

  InstalledFonts alone({colored});
  // Shows that the font is installed and found, so that the null for the emoji means a refusal and
  // not a missing file.
  EXPECT_TRUE(alone.find('a', false));
  EXPECT_EQ(alone.find(U'😀', true), nullptr);
  InstalledFonts both({colored, black});
  FontFace* smile = both.find(U'😀', true);
  ASSERT_TRUE(smile);
  EXPECT_FALSE(smile->is_color());
}

// ---- Drawing ----

/// The middle of a glyph's darkness, from its place on the base line.
float middle(const GlyphImage& image) {
  float sum = 0;
  float weight = 0;
  for (size_t i = 0; i < image.pixels.size(); ++i) {
    // Rows follow each other without gaps, one byte a pixel, so the remainder is the column. The
    // half aims at the pixel's centre: a single dark pixel in column 2 with left at 1 gives 3.5.
    // The image must have some ink, as the sum is divided by its weight.
    auto column = static_cast<float>(i % static_cast<size_t>(image.width));
    sum += image.pixels[i] * (static_cast<float>(image.left) + column + 0.5f);
    weight += image.pixels[i];
  }
  return sum / weight;
}
int darkness(const GlyphImage& image) {
  return std::accumulate(image.pixels.begin(), image.pixels.end(), 0);
}

TEST_F(Fonts, DrawGlyphsBetweenThePixels) {
  const FontFace& face = hack();
  uint32_t glyph = face.glyph_for_char('i');
  float at_zero = middle(draw_glyph(face, glyph, {.size = 13}).value());
  for (float x : {0.25f, 0.5f, 0.75f})
    EXPECT_NEAR(middle(draw_glyph(face, glyph, {.size = 13, .x = x}).value()), at_zero + x, 0.05f);

  // Half a pixel down, a line that was on one row is on two.
  auto rows = [&](float y) {
    // Fitting is off because it would pull the line back onto whole rows and hide the shift.
    GlyphPlace place{.size = 13, .y = y, .fit_to_rows = false};
    return draw_glyph(face, face.glyph_for_char('_'), place)->height;
  };
  EXPECT_EQ(rows(0) + rows(0.5f), 3);
}

TEST_F(Fonts, PutFlatStrokesOntoWholeRows) {
  const FontFace& face = hack();
  uint32_t glyph = face.glyph_for_char('z');
  // Pixels of the top row: the bar of the letter is full where it is fitted.
  auto top_row = [&](bool fit) {
    GlyphImage image = draw_glyph(face, glyph, {.size = 13, .fit_to_rows = fit}).value();
    return *std::max_element(image.pixels.begin(), image.pixels.begin() + image.width);
  };
  // Full coverage is 255. Unfitted, the bar's edge falls inside a row and leaves it paler.
  EXPECT_GT(top_row(true), 240);
  EXPECT_LT(top_row(false), 200);
}

TEST_F(Fonts, DrawImitatedStyles) {
  uint32_t glyph = hack().glyph_for_char('|');
  GlyphPlace place{.size = 32};
  GlyphImage upright = draw_glyph(hack(), glyph, place).value();
  GlyphImage leaning = draw_glyph(hack({.italic = true}), glyph, place).value();
  // Leaning makes the bar's image wider but moves its rows only sideways, so the ink stays the
  // same within 2%.
  EXPECT_GT(leaning.width, upright.width + 2);
  EXPECT_NEAR(darkness(leaning), darkness(upright), darkness(upright) * 0.02);

  // Opened directly, since the catalog has a real bold face and would not imitate one.
  std::unique_ptr<FontFace> bold =
      FontFace::open(borrow_font(embedded_fonts()[0]), 0, {.bold = true});
  EXPECT_GT(darkness(draw_glyph(*bold, glyph, place).value()), darkness(upright) * 1.1);
}

TEST_F(Fonts, DrawAFileThatWasWrittenOver) {
  testing::TempFolder folder;
  std::span<const uint8_t> font = embedded_fonts()[0];
  testing::write_file(folder / "font.ttf",
                      {reinterpret_cast<const char*>(font.data()), font.size()});
  FontCatalog catalog;
  catalog.add({"Own"}, {.path = folder / "font.ttf"});
  FontFace& face = *catalog.find("Own", {});
  // Must come after find(): the face is already open and has to keep the old content. The file
  // held the same font as hack(), which therefore serves as the reference.
  testing::write_file(folder / "font.ttf", "shorter");
  uint32_t glyph = hack().glyph_for_char('g');
  EXPECT_EQ(face.glyph_for_char('g'), glyph);
  EXPECT_EQ(draw_glyph(face, glyph, {.size = 13})->pixels,
            draw_glyph(hack(), glyph, {.size = 13})->pixels);
}

TEST_F(Fonts, DrawASlantedInstanceAsItIsShaped) {
  // A variable font with an instance in which the four points of a bar have moved.
  uint32_t bar = hack().glyph_for_char('|');
  // Must equal the embedded font's own number of glyphs, as gvar repeats it.
  constexpr uint32_t glyph_count = 1573;
  // Minus 10 degrees as a 16.16 fixed-point number, in two's complement: 0xFFF60000.
  constexpr uint32_t slant = 0x10000 * -10u;
  constexpr uint32_t moved = 512;
  FontTable axes;
  // The axis record starts at byte 16 and takes 20 bytes: tag, lowest, default and highest value,
  // flags and name. The one instance takes 8: name, flags and its coordinate, the lowest slant.
  append(axes, 2, {1, 0, 16, 2, 1, 20, 1, 8});
  append(axes, 4, {'slnt', slant, 0, 0});
  append(axes, 2, {0, 256, 257, 0});
  append(axes, 4, {slant});
  FontTable move;
  // The tuple's data starts at byte 10 and is 12 bytes long. 0xA000 says that the peak and the
  // point numbers are given right here; 0xC000 is the peak, -1 in 2.14 fixed point.
  append(move, 2, {1, 10, 12, 0xA000, 0xC000});  // for all points, fully at the axis' lower end
  // Point count 0 stands for all points. 0x43 announces four deltas of two bytes, the x of the
  // bar's corners. Then 0x83 gives four zeros for the x of the phantom points, and 0x87 eight
  // zeros for every y.
  append(move, 1, {0, 0x43});
  append(move, 2, {moved, moved, moved, moved});
  append(move, 1, {0x83, 0x87});
  FontTable moves;
  append(moves, 2, {1, 0, 1, 0});
  // The header is 20 bytes, followed by one 4 byte offset more than there are glyphs. No tuples
  // are shared, so both offsets point to the same place.
  append(moves, 4, {20 + 4 * (glyph_count + 1)});
  append(moves, 2, {glyph_count, 1});
  append(moves, 4, {20 + 4 * (glyph_count + 1)});
  // A glyph's data lies between its own offset and the next. Offsets up to the bar are 0 and later
  // ones the full size, so only the bar has any.
  for (uint32_t glyph = 0; glyph <= glyph_count; ++glyph)
    append(moves, 4, {glyph > bar ? static_cast<uint32_t>(move.size()) : 0});
  moves.insert(moves.end(), move.begin(), move.end());
  FontBytes font = keep_font(with_tables(embedded_fonts()[0], {{'fvar', axes}, {'gvar', moves}}));

  auto upright = FontFace::open(font, 0);
  // The upper 16 bits of the index choose a named instance, counted from 1.
  auto slanted = FontFace::open(font, 1 << 16);
  // Measuring and drawing must agree on the shift: 512 of 2048 units at size 128 are 32 pixels.
  EXPECT_EQ(slanted->ink_box(bar).left, upright->ink_box(bar).left + moved);
  EXPECT_EQ(draw_glyph(*slanted, bar, {.size = 128})->left,
            draw_glyph(*upright, bar, {.size = 128})->left + 32);
}

TEST_F(Fonts, DrawNothingForBlanksAndUnknownGlyphs) {
  GlyphImage blank = draw_glyph(hack(), hack().glyph_for_char(' '), {.size = 13}).value();
  EXPECT_EQ(blank.width, 0);
  EXPECT_TRUE(blank.pixels.empty());
  // A glyph that doesn't exist gives no image, unlike a blank, which gives an empty one. Size 0
  // still counts as drawable; negative, huge and NaN sizes don't.
  EXPECT_FALSE(draw_glyph(hack(), 60000, {.size = 13}));
  EXPECT_TRUE(draw_glyph(hack(), 40, {.size = 0}));
  for (float size : {-1.0f, 1e9f, NAN}) EXPECT_FALSE(draw_glyph(hack(), 40, {.size = size}));
}

TEST(ColorPictures, KeepTheirColoursWhenTheyGetSmaller) {
  SystemFonts system;
  FontFace* face = system.find_for_char(U'😀', {}, true, true);
  ASSERT_TRUE(face);
  uint32_t glyph = face->glyph_for_char(U'😀');
  GlyphImage image = draw_color_picture(*face, glyph, 13).value();
  EXPECT_NEAR(image.width, 16, 2);
  EXPECT_NEAR(image.height, 16, 2);
  // A fifth of the way down and in the middle: for 16 by 16 pixels that is 3 * 16 + 8 = 56, at
  // byte 224. Each pixel has four bytes, blue first and alpha last.
  int forehead = image.height / 5 * image.width + image.width / 2;
  const uint8_t* pixel = &image.pixels[static_cast<size_t>(forehead) * 4];
  EXPECT_LT(pixel[0], 120);  // yellow has little blue
  EXPECT_GT(pixel[1], 150);
  EXPECT_GT(pixel[2], 200);
  EXPECT_EQ(pixel[3], 255);
  // Edges are the same yellow, seen through.
  for (size_t i = 0; i < image.pixels.size(); i += 4) {
    // Nearly invisible pixels are left out, since their few steps of colour say little.
    if (image.pixels[i + 3] > 8) EXPECT_LE(image.pixels[i], image.pixels[i + 2]) << i / 4;
  }
}

}  // namespace
}  // namespace platform::text
