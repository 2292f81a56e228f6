/*
 * Presses are built from text and an optional Windows code, then given to the shortcut functions
 * and to a PasteLatch. Cases with a code test that the code decides, those without it that the
 * letters of both layouts do. The latch tests are sequences, in which each step depends on the key
 * that the earlier ones left held.
 */
#include "corvel/screen/key_match.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

using vantor::KeyPress;
using vantor::Keystroke;
using vantor::PlatformKey;

/// A press as Windows reports it: the key's code, and the letter that the layout has there.
struct Pressed {
  KeyPress press;
  PlatformKey key;
};
// The record copies the keystroke's modifiers, so the two agree in every press made here. A code
// of 0 gives an empty record instead, which makes the text decide.
Pressed pressed(std::string_view keystroke, uint32_t code = 0, bool is_held = false) {
  Keystroke stroke = Keystroke::parse(keystroke).value();
  PlatformKey key{PlatformKey::Kind::VirtualKey, code, stroke.modifiers};
  return {{stroke, is_held}, code ? key : PlatformKey()};
}

TEST(KeyMatch, KnowsShortcutsInEveryLayout) {
  using Match = bool (*)(const Keystroke&, const PlatformKey&);
  struct Case {
    Match match;
    const char* keystroke;
    uint32_t code;
    bool matches;
  };
  // The same shortcut appears with a code and without. In the row with "P" the text says "o", but
  // the code is that of another key, so it must not match.
  const Case cases[] = {
      {is_ctrl_shift_c, "ctrl-shift-c", 'C', true},
      {is_ctrl_shift_c, "ctrl-shift-с", 'C', true},
      {is_ctrl_shift_c, "ctrl-shift-с", 0, true},
      {is_ctrl_shift_c, "ctrl-c", 'C', false},
      {is_ctrl_shift_o, "ctrl-shift-щ", 0, true},
      {is_ctrl_shift_o, "ctrl-shift-o", 'P', false},  // a layout with another order
      {is_ctrl_shift_s, "ctrl-shift-alt-s", 'S', false},
      {is_ctrl_shift_n, "ctrl-shift-т", 0, true},
      {is_comma_key, "ctrl-б", 0, true},
      {is_comma_key, "ctrl-б", 188, true},
      {is_comma_key, "ctrl-shift-,", 188, false},
      {is_comma_key, ",", 188, false},
  };
  for (const Case& c : cases) {
    auto [press, key] = pressed(c.keystroke, c.code);
    EXPECT_EQ(c.match(press.keystroke, key), c.matches) << c.keystroke << ' ' << c.code;
  }
  // Code 0 finds the space by its text, 32 by its code. Each combination may match only the form
  // with exactly its modifiers, so the one with Alt matches neither.
  for (std::string_view held : {"ctrl-space", "ctrl-shift-space", "ctrl-alt-space", "space"}) {
    for (uint32_t code : {0, 32}) {
      auto [press, key] = pressed(held, code);
      EXPECT_EQ(is_ctrl_space(press.keystroke, false, key), held == "ctrl-space") << held;
      EXPECT_EQ(is_ctrl_space(press.keystroke, true, key), held == "ctrl-shift-space") << held;
    }
  }
  EXPECT_TRUE(is_key_s("ы", {}));
  // The text is ignored once there is a record: 32 is the O key among the X11 codes.
  EXPECT_TRUE(is_key_o("anything", {.kind = PlatformKey::Kind::X11KeyCode, .code = 32}));
  EXPECT_FALSE(is_key_n("o", {}));
}

// Each test gets a new latch, with nothing held.
class PasteLatchTest : public testing::Test {
 protected:
  PasteMatch press(std::string_view keystroke, uint32_t code = 0, bool is_held = false) {
    auto [press, key] = pressed(keystroke, code, is_held);
    return latch.match_paste(press, key);
  }
  PasteLatch latch;
};

// The order matters. The plain "м" is held only because the first press latched V. Letting go of
// "a" leaves the latch alone, the first "v" empties it, and the second finds nothing to release.
TEST_F(PasteLatchTest, PastesOnceForEachPress) {
  EXPECT_EQ(press("ctrl-м", 'V'), PasteMatch::Paste);
  EXPECT_EQ(press("ctrl-м", 'V', true), PasteMatch::Held);
  EXPECT_EQ(press("м", 'V'), PasteMatch::Held) << "Control was let go first";
  EXPECT_FALSE(latch.release("a", {}));
  EXPECT_TRUE(latch.release("v", {}));
  EXPECT_FALSE(latch.release("v", {}));
  EXPECT_EQ(press("ctrl-shift-v", 'V'), PasteMatch::Paste);
  latch.clear();  // the window lost the focus
  EXPECT_EQ(press("alt-v", 'V'), PasteMatch::PasteAlternate);
  EXPECT_EQ(press("alt-v", 'V'), PasteMatch::Held);
}

// Without a record nothing can be latched, so a second press pastes again unless it is marked as a
// repeat.
TEST_F(PasteLatchTest, KnowsTheKeyByItsTextAlone) {
  EXPECT_EQ(press("ctrl-shift-М"), PasteMatch::Paste);
  EXPECT_EQ(press("ctrl-м"), PasteMatch::Paste) << "it can't know that the key is still down";
  EXPECT_EQ(press("ctrl-v", 0, true), PasteMatch::Held);
  EXPECT_EQ(press("alt-м"), PasteMatch::PasteAlternate);
}

// None of these reaches the latch: a press that doesn't match returns before anything is stored,
// so the later ones still start with nothing held.
TEST_F(PasteLatchTest, LeavesOtherKeysAlone) {
  EXPECT_EQ(press("ctrl-alt-v", 'V'), PasteMatch::NoMatch);
  EXPECT_EQ(press("ctrl-b", 'B'), PasteMatch::NoMatch);
  EXPECT_EQ(press("v", 'V'), PasteMatch::NoMatch);
  EXPECT_EQ(press("win-v", 'V'), PasteMatch::NoMatch);
}

}  // namespace
}  // namespace corvel
