/*
 * Runs the shaper on real fonts, the embedded ones and those of the machine, and compares glyphs
 * by face, byte place and advance. The `Shaping` fixture makes a font with its plain-text table
 * and can send the same text through either `shape` or `shape_fully`. The tests with fixed cases
 * check the choice of faces and the order of numbers. The one with random texts takes the slow way
 * as the measure for the fast one.
 */
#include "platform/text/shape.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/utf8.h"
#include "platform/text/embedded/embedded_fonts.h"

namespace platform::text {
namespace {

using testing::ElementsAre;

struct Shaping : testing::Test {
  // One for the whole process, so that the installed fonts are listed once and not for each test.
  static SystemFonts& system() {
    static SystemFonts fonts;
    return fonts;
  }
  FontCatalog embedded;
  Shaper shaper{system()};

  Shaping() {
    for (std::span<const uint8_t> font : embedded_fonts())
      EXPECT_TRUE(embedded.add(borrow_font(font)));
  }

  TextFont font(std::string_view family, std::vector<Feature> features = {}) {
    // The family must be in one of the two, since the face is dereferenced below.
    FontFace* face = embedded.find(family, {});
    if (!face) face = system().find(family, {});
    TextFont font{.face = face, .features = std::move(features)};
    // The argument has been moved from by now, so the features are taken from the font.
    font.plain = std::make_unique<PlainText>(*face, font.features);
    return font;
  }

  /// "glyph@index+advance" for each, with the face where it isn't the font's own.
  using Shape = void (Shaper::*)(std::string_view, size_t, size_t, const TextFont&,
                                 const Shaper::Use&);
  // The result is one flat list, so it doesn't matter over how many calls the glyphs are spread:
  // the fast way hands out plain stretches and words separately.
  std::vector<std::string> glyphs(std::string_view text, const TextFont& font, Shape shape) {
    std::vector<std::string> all;
    (shaper.*shape)(text, 0, text.size(), font, [&](FontFace& face, std::span<const Glyph> glyphs) {
      for (const Glyph& glyph : glyphs) {
        all.push_back(fmt::format("{}@{}+{}{}", glyph.id, glyph.index, glyph.advance,
                                  &face == font.face ? "" : " elsewhere"));
      }
    });
    return all;
  }
};

TEST_F(Shaping, KeepsClustersTogetherWhateverFontTheyComeFrom) {
  struct Case {
    const char* name;
    std::string_view text;
    std::vector<std::string> glyphs;  // "own", "color" or "other", and the place in the text
  };
  const Case cases[] = {
      {"letters", "ab", {"own 0", "own 1"}},
      {"an accent of its own", "x\u0301y", {"own 0", "own 0", "own 3"}},
      {"an ideograph", "a漢", {"own 0", "other 1"}},
      {"a flag is two letters", "🇫🇷", {"color 0"}},
      {"a family", "👩\u200D💻!", {"color 0", "own 11"}},
      {"a dingbat that asks for colour", "❤\uFE0F", {"color 0"}},
      {"an emoji that asks for none", "⚡\uFE0E", {"other 0"}},
      {"controls are blank", "a\tb", {"own 0", "own 1", "own 2"}},
      {"broken text", "a\xFF", {"own 0", "other 1"}},
      {"nothing", "", {}},
  };
  TextFont font = this->font("Corvel Embedded Mono H");
  for (const Case& c : cases) {
    std::vector<std::string> shaped;
    shaper.shape(
        c.text, 0, c.text.size(), font, [&](FontFace& face, std::span<const Glyph> glyphs) {
          const char* from = &face == font.face ? "own" : face.is_color() ? "color" : "other";
          for (const Glyph& glyph : glyphs) {
            // What stands for a character that can't be seen.
            if (glyph.advance == 0 && glyph.id == face.glyph_for_char(' ')) continue;
            shaped.push_back(fmt::format("{} {}", from, glyph.index));
          }
        });
    EXPECT_EQ(shaped, c.glyphs) << c.name;
  }
}

TEST_F(Shaping, ShowsNumbersInTextThatRunsToTheLeftAsTheyAreRead) {
  struct Case {
    const char* name;
    std::string_view text;
    std::string_view seen;  // without the letters that run to the left
  };
  // Left-out letters leave their blanks side by side: of "من 10 الى 25" remain 25, the blanks on
  // both sides of the middle word, 10 and a last blank. The date is three numbers in Arabic, which
  // follow each other to the left, and a single one in Hebrew.
  const Case cases[] = {
      {"a year at the end", "سعر 2024", "2024 "},
      {"a price before other text", "سعر 12.50 end", "12.50  end"},
      {"a number between words", "في 2024 عام", " 2024 "},
      {"two numbers", "من 10 الى 25", "25  10 "},
      {"digits of that script", "عام ٢٠٢٤", "٢٠٢٤ "},
      {"a date in Arabic", "عام 2026-01-02", "02-01-2026 "},
      {"a date in Hebrew", "תאריך 2026-01-02", "2026-01-02 "},
      {"a blank before other text", "عام end", " end"},
      {"signs at the end", "عام!? ", "!? "},
  };
  TextFont font = this->font("DejaVu Sans");
  for (const Case& c : cases) {
    std::string seen;
    shaper.shape(c.text, 0, c.text.size(), font, [&](FontFace&, std::span<const Glyph> glyphs) {
      for (const Glyph& glyph : glyphs) {
        base::DecodedChar character = base::decode_char(c.text.substr(glyph.index));
        // From the first Hebrew letter up to just before the Arabic digits, which begin at 0x660
        // and have to be seen.
        const bool is_letter = character.code >= 0x5D0 && character.code < 0x660;
        if (!is_letter) seen += c.text.substr(glyph.index, character.length);
      }
    });
    EXPECT_EQ(seen, c.seen) << c.name;
  }
}

TEST_F(Shaping, JoinsLigaturesUnlessTheyAreOff) {
  auto shaped = [&](std::vector<Feature> features) {
    return glyphs("=>", font("Corvel Embedded Mono F", std::move(features)), &Shaper::shape);
  };
  std::vector<std::string> joined = shaped({});
  std::vector<std::string> apart = shaped({{'calt', 0}});
  EXPECT_NE(joined, apart);
  // HarfBuzz applies this feature unless told otherwise, so asking for it changes nothing.
  EXPECT_EQ(shaped({{'calt', 1}}), joined);
}

TEST_F(Shaping, TheFastWayGivesWhatTheShaperGives) {
  // Each text is in one alphabet: fonts may do other things in other ones.
  std::vector<std::string> neutral = {"│", "漢字", "😀", "   ", " - ", "שלום", "\t", "←"};
  for (char c = ' '; c < 'A'; ++c) neutral.emplace_back(1, c);
  // Signs, digits and blanks go into all three, so each alphabet is also mixed with what has no
  // script of its own.
  std::vector<std::string> alphabets[] = {neutral, neutral, neutral};
  for (char c = 'A'; c <= '~'; ++c) alphabets[0].emplace_back(1, c);
  for (const char* part : {"www", "0xFF", "=>", "!==", "-->", "fi", "é", "e\u0301"})
    alphabets[0].emplace_back(part);
  for (const char* part : {"Привет", "е\u0301", "й", "ш"}) alphabets[1].emplace_back(part);
  for (const char* part : {"ς", "Ω", "αβγ"}) alphabets[2].emplace_back(part);
  // A fixed seed and a plain remainder give the same texts on every machine; the standard's
  // distributions may differ between libraries.
  std::mt19937 random(7);
  const std::vector<Feature> off = {{'liga', 0}, {'calt', 0}, {'clig', 0}};
  const TextFont fonts[] = {font("Corvel Embedded Mono H"), font("Corvel Embedded Mono F"),
                            font("Corvel Embedded Mono F", off), font("DejaVu Sans Mono")};
  for (const TextFont& font : fonts) {
    for (int round = 0; round < 3000; ++round) {
      // Each alphabet gets 1000 of the 3000 texts for each font.
      const std::vector<std::string>& parts = alphabets[round % 3];
      std::string text;
      for (int i = 0; i < 12; ++i) text += parts[random() % parts.size()];
      // The font keeps its words from round to round, so later texts also check words that are
      // remembered and moved to a new place.
      ASSERT_EQ(glyphs(text, font, &Shaper::shape), glyphs(text, font, &Shaper::shape_fully))
          << text << " in font " << &font - fonts;
    }
    std::string far_looking = "Ω Ά β";  // an accent that depends on the other words
    EXPECT_EQ(glyphs(far_looking, font, &Shaper::shape),
              glyphs(far_looking, font, &Shaper::shape_fully));
  }
}

}  // namespace
}  // namespace platform::text
