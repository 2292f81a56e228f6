/*
 * Tests the text helpers for UTF-8, control characters, search words and ASCII, and the SHA-256
 * functions. Several tests walk a table of inputs with their expected results, and one goes
 * through all of Unicode.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/search_words.h"
#include "base/sha256.h"
#include "base/utf8.h"

namespace base {

TEST(Utf8, RepairReplacesEachInvalidPieceOnce) {
  struct Case {
    const char* name;
    std::string bytes;
    std::string repaired;
  };
  // A valid beginning that is cut off counts as one piece, so E7 AB gives one replacement. In ED
  // A0 80 the second byte cannot follow the first, so each byte is replaced on its own.
  const Case cases[] = {
      {"plain and wide characters stay", "aж端😀", "aж端😀"},
      {"a lone continuation byte", "a\x80z", "a\uFFFDz"},
      {"an overlong slash is two invalid bytes", "\xC0\xAF", "\uFFFD\uFFFD"},
      {"a character cut off by another",
       "\xE7\xAB"
       "a",
       "\uFFFDa"},
      {"a character cut off by the end", "\xF0\x9F\x98", "\uFFFD"},
      {"a surrogate half", "\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
      {"beyond the last code point", "\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(repair_utf8(c.bytes), c.repaired) << c.name;
    // Repair changes nothing exactly when the text is valid, so the table needs no column for
    // validity.
    EXPECT_EQ(is_valid_utf8(c.bytes), c.bytes == c.repaired) << c.name;
  }
}

TEST(Utf8, EveryCodePointSurvivesBothWays) {
  for (char32_t code = 0; code <= 0x10FFFF; ++code) {
    // Surrogates, D800 to DFFF, have no valid UTF-8 form and are skipped.
    if (code == 0xD800) code = 0xE000;
    std::string text;
    append_char(text, code);
    DecodedChar back = decode_char(text);
    // Asserts, to stop at the first failure rather than report up to a million.
    ASSERT_TRUE(back.valid && back.code == code && back.length == text.size()) << unsigned(code);
  }
}

TEST(Utf8, CutSplitsNoCharacter) {
  // The character takes three bytes, so a limit of 5 leaves room for one and a limit of 2 for
  // none.
  EXPECT_EQ(cut_utf8("端端", 5), "端");
  EXPECT_EQ(cut_utf8("端端", 6), "端端");
  EXPECT_EQ(cut_utf8("端", 2), "");
}

TEST(ControlChars, BecomeSpacesOnASingleLine) {
  // Each character gives one space however many bytes it has: U+0085 has two, U+2028 three. U+00A0
  // and U+202A lie just outside the replaced ranges and stay.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"вкладка 1", "вкладка 1"},
      {"a\r\n\tb\x7F", "a   b "},
      {"a\u0085b\u009Fc\u00A0d", "a b c\u00A0d"},
      {"a\u2028b\u2029c\u202Ad", "a b c\u202Ad"},
      {std::string_view("\0x", 2), " x"},
  };
  for (auto [text, line] : cases) {
    EXPECT_EQ(sanitize_control_chars(text), line);
    std::string buffer;
    std::string_view drawn = sanitize_control_chars(text, buffer);
    EXPECT_EQ(drawn, line);
    // The same address means that the view still points into the input and the buffer was not
    // used.
    EXPECT_EQ(drawn.data() == text.data(), text == line) << "copied only where it must be";
  }
}

TEST(ControlChars, AreFoundAndRemoved) {
  EXPECT_TRUE(has_control("a\u0085"));
  // U+2028 is E2 80 A8; judged byte by byte, its 80 would pass for a control character.
  EXPECT_FALSE(has_control("端\u2028")) << "its bytes are no characters";
  // Only the control characters go; the printable rest of an escape sequence, "[1m", remains.
  EXPECT_EQ(without_controls("a\x1b[1m\u009B端\n"), "a[1m端");
}

TEST(ControlChars, CanBeShown) {
  // The length is explicit because of the zero byte: seven single bytes, two for U+0085 and three
  // for the last character make 12.
  EXPECT_EQ(escape_control_chars(std::string_view("a\0\t\n\r\x1b[\u0085端", 12)),
            R"(a\0\t\n\r\u{1b}[\u{85}端)");
}

TEST(SearchWords, ANumberAmongWordsIsTheBeginningOfOne) {
  struct Case {
    const char* typed;
    const char* text;
    bool is_found;
  };
  // The no-break space separates words too. A blank search has no words, and all_of over nothing
  // is true, so it matches even an empty text.
  const Case cases[] = {{"12", "a312", true},      {"x 12", "x 123", true},
                        {"x 12", "x 312", false},  {"x 12", "x 312 12", true},
                        {"x\u00A0y", "y x", true}, {" ", "", true}};
  for (const Case& c : cases) {
    bool is_found = std::ranges::all_of(
        search_words(c.typed), [&](const SearchWord& word) { return has_word(c.text, word); });
    EXPECT_EQ(is_found, c.is_found) << c.typed << " in " << c.text;
  }
}

TEST(Ascii, BytesOfOtherLettersAreNone) {
  for (char c : std::string_view("端ж é")) EXPECT_FALSE(is_ascii_letter_or_digit(c));
}

TEST(Sha256, IsLowerCaseHex) {
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  Sha256Stream pieces;
  // The empty piece must leave the digest unchanged.
  for (const char* piece : {"a", "", "bc"}) pieces.add(piece);
  EXPECT_EQ(pieces.finish(), sha256("abc"));
}

}  // namespace base
