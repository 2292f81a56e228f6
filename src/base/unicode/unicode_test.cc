/*
 * Checks character borders, case mapping and letter classes on texts from several scripts. The
 * samples are picked for the places where a rule by code point or by language would give another
 * answer.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/unicode/graphemes.h"
#include "base/unicode/letter_case.h"
#include "base/unicode/letters.h"

namespace base {
namespace {

TEST(Graphemes, AreWhatAPersonSeesAsOneCharacter) {
  // The two flags stand side by side because they are four code points of one kind, which have to
  // be split in pairs.
  const std::vector<std::string> characters = {"a",           "e\u0301", "ж",    "🇩🇪", "🇫🇷",
                                               "👩‍👧", "👍🏽",    "\r\n", "한"};
  std::string text;
  std::vector<size_t> edges = {0};
  // Each edge is the length so far: "a" ends at 1, "e" with its accent at 4.
  for (const std::string& character : characters) edges.push_back((text += character).size());
  for (size_t i = 1; i < edges.size(); ++i) {
    EXPECT_EQ(next_grapheme(text, edges[i - 1]), edges[i]) << characters[i - 1];
    EXPECT_EQ(previous_grapheme(text, edges[i]), edges[i - 1]) << characters[i - 1];
  }
  EXPECT_EQ(grapheme_edges(text), edges);
  EXPECT_EQ(grapheme_edges(""), std::vector<size_t>{0});
  EXPECT_EQ(next_grapheme(text, text.size()), text.size());
  EXPECT_EQ(previous_grapheme(text, 0), 0u);
  EXPECT_EQ(next_grapheme("", 0), 0u);
}

TEST(LetterCase, IsFullAndTheSameInAllLanguages) {
  EXPECT_EQ(to_upper("straße, проект ŉ i"), "STRASSE, ПРОЕКТ ʼN I");
  // "Σ" at the end of a word becomes "ς", and "I" gets its dot, unlike in Turkish.
  EXPECT_EQ(to_lower("ПРОЕ İ ΑΣ I"), "прое i̇ ας i");
  EXPECT_EQ(to_upper(""), "");
  // The signs are the neighbours of the ASCII letters, where a range that is off by one would
  // show.
  EXPECT_EQ(to_upper("[make -C Az@`{1"), "[MAKE -C AZ@`{1");
  EXPECT_EQ(to_lower("[Make -C aZ@`{1"), "[make -c az@`{1");
}

TEST(Letters, AreThoseOfAllLanguages) {
  using namespace std::string_view_literals;
  // U+093E is a vowel sign that counts as alphabetic; the accent U+0301 below doesn't.
  EXPECT_TRUE(std::ranges::all_of(U"aZ7жß中₂½Ⅷ\u093E"sv, is_letter_or_digit));
  EXPECT_TRUE(std::ranges::none_of(U" _-€→\u0301\u2028"sv, is_letter_or_digit));
}

}  // namespace
}  // namespace base
