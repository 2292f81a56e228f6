/*
 * Drives a TextEntry with scripted keys and input method calls, and checks what becomes of its
 * text, caret and selection. `after` plays a script on a new entry, and `picture` draws the result
 * as a string that the tables can spell out. The later tests call the entry directly, for
 * cleaning, composing and secrets.
 */
#include "vantor/elements/text_entry.h"

#include <gtest/gtest.h>

#include <sstream>

namespace vantor {
namespace {

/// "ab|c" has its caret behind "b"; in "a[bc|d" the anchor is behind "a".
std::string picture(const TextEntry& entry) {
  std::string text = entry.text();
  bool selects = entry.cursor() != entry.anchor();
  text.insert(entry.cursor(), entry.marked().empty() ? "|" : "<" + entry.marked() + ">|");
  if (selects) {
    // The caret's mark goes in first and pushes a later anchor along. With the caret at 1 and the
    // anchor at 3 in "abcd", "|" adds one byte, so "[" goes in at 4: "a|bc[d".
    size_t moved = entry.anchor() > entry.cursor() ? text.size() - entry.text().size() : 0;
    text.insert(entry.anchor() + moved, "[");
  }
  return text;
}

/// Presses keys, and types what is in quotes.
TextEntry after(std::string_view text, const std::string& steps) {
  TextEntry entry(text);
  std::istringstream words(steps);
  for (std::string word; words >> word;) {
    // Steps are split at white space, so quoted text can't have a space in it.
    if (word.front() == '\'') {
      entry.insert_text(std::nullopt, std::string_view(word).substr(1, word.size() - 2));
    } else {
      bool taken = entry.press_key({.keystroke = Keystroke::parse(word).value()});
      // A key that changes nothing, such as left at the start, must still be taken.
      EXPECT_TRUE(taken) << word;
    }
  }
  return entry;
}

TEST(TextEntry, FollowsTheKeys) {
  struct Case {
    std::string text;
    std::string keys;
    std::string result;
  };
  const Case cases[] = {
      {"abc", "", "abc|"},
      {"abc", "left left right", "ab|c"},
      {"abc", "home left", "|abc"},
      {"abc", "home 'x' end 'y'", "xabcy|"},
      {"abc", "backspace home delete", "|b"},
      {"abc", "home backspace end delete", "abc|"},
      // Selected text is replaced, deleted, or left by the side that the arrow points to.
      {"abcd", "left shift-left shift-left", "a|bc[d"},
      {"abcd", "left shift-left shift-left left", "a|bcd"},
      {"abcd", "left shift-left shift-left right", "abc|d"},
      {"abcd", "left shift-left shift-left 'x'", "ax|d"},
      {"abcd", "left shift-left shift-left delete", "a|d"},
      {"abcd", "home right shift-end backspace", "a|"},
      {"abcd", "left shift-home shift-end", "abc[d|"},
      {"abc", "ctrl-a 'x'", "x|"},
      {"abc", "home ctrl-ф", "[abc|"},
      // One step for what is seen as one character.
      {"привет", "left backspace", "прив|т"},
      {"a🇩🇪b", "left backspace", "a|b"},
      {"a👩‍👩‍👧", "shift-left", "a|👩‍👩‍👧["},
      {"ne\u0301e", "left left delete", "n|e"},
  };
  for (const auto& [text, keys, result] : cases)
    EXPECT_EQ(picture(after(text, keys)), result) << text << ": " << keys;

  // These must be left to others: Ctrl+A allows no Shift, and a plain letter arrives through
  // insert_text, not as a key.
  TextEntry entry("abc");
  for (const char* key : {"enter", "up", "ctrl-left", "alt-backspace", "ctrl-shift-a", "x"})
    EXPECT_FALSE(entry.press_key({.keystroke = Keystroke::parse(key).value()})) << key;
}

TEST(TextEntry, StaysOneLine) {
  TextEntry entry("a\nb");
  entry.insert("\tc\u0085d\u2028");
  EXPECT_EQ(entry.text(), "a b c d ");
}

TEST(TextEntry, ComposesAtTheCaret) {
  TextEntry entry("a🙂bc");
  entry.press_key({.keystroke = Keystroke::parse("left").value()});
  entry.press_key({.keystroke = Keystroke::parse("shift-left").value()});
  // "a" is one unit and "🙂" two, so the caret is at unit 3, though at byte 5. It is the front end
  // of the selection, hence `true`.
  EXPECT_EQ(entry.utf16_selection(), (Utf16Selection{{3, 4}, true}));
  EXPECT_EQ(entry.utf16_composition(), std::nullopt);
  entry.set_marked("né");
  EXPECT_EQ(picture(entry), "a🙂<né>|b[c");
  EXPECT_EQ(entry.utf16_composition(), (Utf16Range{3, 5}));
  EXPECT_EQ(entry.text(), "a🙂bc");

  ShownEntry shown(entry);
  EXPECT_EQ(shown.text, "a🙂nébc");
  EXPECT_EQ(shown.selection, (TextEntry::Range{8, 9}));
  // A press on the composition leaves the caret where it is.
  size_t expected[] = {0, 1, 5, 5, 5, 6, 7};
  // The composition takes bytes 5 to 8 here. Places up to its end give 5 at most, and later ones
  // lose its 3 bytes: 9 becomes 6.
  size_t places[] = {0, 1, 5, 6, 8, 9, 10};
  for (size_t i = 0; i < std::size(places); ++i)
    EXPECT_EQ(offset_in_entry(entry, places[i]), expected[i]) << places[i];

  // In the entry's own text this range would be "bc". It is ignored while composing, so just the
  // selected "b" goes.
  entry.insert_text(Utf16Range{3, 5}, "né");  // the range of what was composed
  EXPECT_EQ(picture(entry), "a🙂né|c");
  // Nothing is composed any more, so now the range counts and takes out both units of "🙂".
  entry.insert_text(Utf16Range{1, 3}, "");
  EXPECT_EQ(picture(entry), "a|néc");
  EXPECT_EQ(entry.text_for_range({1, 99}), "néc");
  EXPECT_EQ(entry.text_for_range({2, 1}), "");
}

TEST(TextEntry, KeepsASecret) {
  TextEntry entry("пароль");
  entry.is_secret = true;
  entry.press_key({.keystroke = Keystroke::parse("shift-left").value()});
  ShownEntry shown(entry);
  EXPECT_EQ(shown.text, "••••••");
  // Five dots of 3 bytes each stand before the caret.
  EXPECT_EQ(shown.caret, 15u);
  EXPECT_EQ(shown.selection, (TextEntry::Range{15, 18}));
  EXPECT_EQ(offset_in_entry(entry, 9), 6u);
  EXPECT_EQ(entry.text_for_range({0, 6}), std::nullopt);
}

}  // namespace
}  // namespace vantor
