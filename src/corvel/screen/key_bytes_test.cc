/*
 * Tables of keystrokes in text form are turned into bytes and compared with what a program should
 * receive. A row's keystroke is parsed, passed to key_bytes with an event, modes and a key record,
 * and the answer is made readable before it is compared. The first tests leave the keyboard
 * protocol off, the next ones switch on sets of its flags, and the last one gets its modes by
 * feeding output to a headless terminal.
 */
#include "corvel/screen/key_bytes.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "headless/terminal/terminal.h"

namespace corvel {
namespace {

using vantor::Keystroke;
using vantor::PlatformKey;

/// ESC is shown as "^[", another control character likewise.
std::string seen(std::string_view bytes) {
  // A control character is shown 64 places higher: ESC is 27, and 27 + 64 = 91 is "[". DEL is 127
  // and so not below the space, which is why it has a case of its own. The cast matters for UTF-8:
  // where char is signed, the bytes of "ю" are negative and would pass for control characters.
  std::string text;
  for (char c : bytes) {
    if (c == '\x7f')
      text += "^?";
    else if (static_cast<unsigned char>(c) < ' ')
      text += {'^', static_cast<char>(c + '@')};
    else
      text += c;
  }
  return text;
}

// A record as on Windows with nothing but the code: neither a character nor modifiers are filled
// in.
PlatformKey code(uint32_t code) {
  return {.kind = PlatformKey::Kind::VirtualKey, .code = code};
}

/// "ctrl-shift-a"; "a->b" types b.
std::string press(std::string_view keystroke, const KeyModes& modes = {},
                  KeyEvent event = KeyEvent::Press, PlatformKey key = {}) {
  // Without a key the record is empty, and key_bytes has only the keystroke to go by.
  return seen(key_bytes(Keystroke::parse(keystroke).value(), event, key, modes));
}

TEST(KeyBytes, AreThoseOfXterm) {
  // A null `application` means that both cursor modes give the same bytes, so most rows can leave
  // it out.
  struct Case {
    const char* key;
    const char* bytes;
    /// While the program wants application cursor keys, where that differs.
    const char* application = nullptr;
  };
  // The number after the semicolon is 1, plus 1 for Shift, 2 for Alt and 4 for Control: ctrl-right
  // has 1 + 4 = 5, shift-alt-up 1 + 1 + 2 = 4. Alt otherwise puts an ESC in front. Control keeps
  // the low five bits of a letter, so "c", 0x63, becomes 3, and Shift changes nothing about that.
  const Case cases[] = {
      {"up", "^[[A", "^[OA"},
      {"left", "^[[D", "^[OD"},
      {"home", "^[[H", "^[OH"},
      {"end", "^[[F", "^[OF"},
      {"ctrl-right", "^[[1;5C"},
      {"shift-alt-up", "^[[1;4A"},
      {"insert", "^[[2~"},
      {"delete", "^[[3~"},
      {"pageup", "^[[5~"},
      {"ctrl-shift-pagedown", "^[[6;6~"},
      {"f1", "^[OP"},
      {"shift-f3", "^[[1;2R"},
      {"f5", "^[[15~"},
      {"ctrl-f12", "^[[24;5~"},
      {"f20", "^[[34~"},
      {"enter", "^M"},
      {"alt-enter", "^[^M"},
      {"escape", "^["},
      {"tab", "^I"},
      {"shift-tab", "^[[Z"},
      {"backspace", "^?"},
      {"ctrl-backspace", "^H"},
      {"alt-backspace", "^[^?"},
      {"ctrl-c", "^C"},
      {"ctrl-shift-z", "^Z"},
      {"ctrl-alt-x", "^[^X"},
      {"ctrl-space", "^@"},
      {"ctrl-[", "^["},
      {"ctrl-\\", "^\\"},
      {"ctrl-]", "^]"},
      {"ctrl-/", "^_"},
      {"ctrl-shift-{", "^["},
      {"ctrl-|", "^\\"},
      {"ctrl-shift-_", "^_"},
      {"ctrl-6", "^^"},
      {"ctrl-8", "^?"},
      {"ctrl-1", "1"},
      {"alt-f", "^[f"},
      {"alt-shift-f", "^[F"},
      {"alt-.", "^[."},
      {"alt-shift-space", "^[ "},
      // What types text arrives as text.
      {"a", ""},
      {"shift-a->A", ""},
      {"space", ""},
      {"ф->ф", ""},
      // The system's own, and keys that no program knows.
      {"alt-space", ""},
      {"win-a", ""},
      {"win-up", ""},
      {"back", ""},
      {"shift", ""},
  };
  // Each row is tried four times. Without the protocol a repeat can't be told from a press, and a
  // release sends nothing.
  for (const Case& c : cases) {
    EXPECT_EQ(press(c.key), c.bytes) << c.key;
    EXPECT_EQ(press(c.key, {.application_cursor = true}), c.application ? c.application : c.bytes)
        << c.key;
    EXPECT_EQ(press(c.key, {}, KeyEvent::Repeat), c.bytes) << c.key;
    EXPECT_EQ(press(c.key, {}, KeyEvent::Release), "") << c.key;
  }
}

// With a code, Control and Alt go by the place of the key where the typed letter is of no use: "х"
// counts as "[", 0x5B, whose low five bits are 27, which is ESC.
TEST(KeyBytes, AreTheSameInEveryLayout) {
  // The key that has "х" in the Russian layout has "[" on a US keyboard.
  EXPECT_EQ(press("ctrl-х", {}, KeyEvent::Press, code(0xDB)), "^[");
  EXPECT_EQ(press("alt-ю", {}, KeyEvent::Press, code(0xBE)), "^[.");
  // The same keystroke as above without its record: the letter itself follows the ESC, as there is
  // no code to find the US key by.
  EXPECT_EQ(press("alt-ю"), "^[ю") << "nobody knows where the key is";
  // A German keyboard's own letters are as good as any, but Control makes nothing of them.
  EXPECT_EQ(press("alt-ö", {}, KeyEvent::Press, code(0xBA)), "^[ö");
  EXPECT_EQ(press("ctrl-ü", {}, KeyEvent::Press, code(0xDB)), "^[");
  EXPECT_EQ(press("ctrl-3", {}, KeyEvent::Press, code(0x63)), "3") << "on the keypad";
}

// Numbers in a sequence are, in order, the key with its alternates, the modifiers with the event,
// and the text. Colons divide the parts of one number, semicolons the numbers.
TEST(KeyBytes, FollowTheKeyboardProtocol) {
  const KeyModes one{.disambiguate = true};
  const KeyModes events{.disambiguate = true, .report_events = true};
  const KeyModes all{.disambiguate = true,
                     .report_events = true,
                     .report_alternates = true,
                     .report_all_keys = true,
                     .report_text = true};
  // Caps Lock is no flag of the protocol but a state of the keyboard, so it is set on a copy of
  // the same flags.
  KeyModes all_with_caps_lock = all;
  all_with_caps_lock.caps_lock = true;
  // A code of 0 means that the key has no record.
  struct Case {
    const char* key;
    KeyModes modes;
    KeyEvent event;
    const char* bytes;
    uint32_t code = 0;
  };
  using enum KeyEvent;
  // In "^[[97:65;2;65u", 97 is "a", 65 its shifted form, 2 is 1 + 1 for Shift, and the last 65 is
  // the text. Caps Lock adds 64, so it alone gives 1 + 64 = 65. For "ф" the shifted form is left
  // empty, hence two colons before the 97 of the US key. An event of 2 is a repeat and 3 a
  // release. Enter reports its release only when all keys are reported.
  const Case cases[] = {
      // Only what was ambiguous changes.
      {"escape", one, Press, "^[[27u"},
      {"enter", one, Press, "^M"},
      {"shift-enter", one, Press, "^[[13;2u"},
      {"ctrl-i", one, Press, "^[[105;5u"},
      {"tab", one, Press, "^I"},
      {"alt-a", one, Press, "^[[97;3u"},
      {"a", one, Press, ""},
      {"up", one, Press, "^[[A"},
      {"f1", one, Press, "^[[P"},
      {"f3", one, Press, "^[[13~"},
      {"f13", one, Press, "^[[57376u"},
      {"ctrl-c->с", one, Press, "^[[99;5u", 'C'},
      // Holding a key, and letting it go.
      {"up", events, Repeat, "^[[1;1:2A"},
      {"ctrl-up", events, Release, "^[[1;5:3A"},
      {"a", events, Repeat, ""},
      {"a", events, Release, "^[[97;1:3u"},
      {"enter", events, Release, ""},
      // Every key, with its text and its other names.
      {"a", all, Press, "^[[97;1;97u", 'A'},
      {"shift-a->A", all, Press, "^[[97:65;2;65u", 'A'},
      {"a->A", all_with_caps_lock, Press, "^[[97;65;65u", 'A'},
      {"shift-!->!", all, Press, "^[[49:33;2;33u", '1'},
      {"a->ф", all, Press, "^[[1092::97;1;1092u", 'A'},
      {"shift-a->Ф", all, Press, "^[[1092:1060:97;2;1060u", 'A'},
      {"5->5", all, Press, "^[[57404;1;53u", 0x65},
      {"enter", all, Press, "^[[13u"},
      {"enter", all, Release, "^[[13;1:3u"},
      {"space", all, Press, "^[[32;1;32u"},
  };
  for (const Case& c : cases) {
    PlatformKey key = c.code ? code(c.code) : PlatformKey();
    EXPECT_EQ(press(c.key, c.modes, c.event, key), c.bytes)
        << c.key << ", event " << static_cast<int>(c.event);
  }
}

// A program pairs a release with its press by the first number, so that must stay the same even
// when Shift or AltGr goes up first and the key types something else by then.
TEST(KeyBytes, NumberAKeyTheSameUntilItIsLetGo) {
  // Reporting all keys is enough to switch the protocol on without `disambiguate`. Text is not
  // asked for, so no row has a third number.
  const KeyModes all{.report_events = true, .report_alternates = true, .report_all_keys = true};
  // The record's character is what the key has without modifiers, and the number comes from it:
  // "?" on the "ß" key is sent as 223, not as 63.
  auto key = [](uint32_t code, char32_t character) {
    return PlatformKey{.kind = PlatformKey::Kind::VirtualKey, .code = code, .character = character};
  };
  struct Case {
    const char* pressed;
    const char* released;  // Shift or AltGr before the key
    PlatformKey key;
    const char* press;
    const char* release;
  };
  // On German keyboards.
  const Case cases[] = {
      {"shift-?->?", "ß->ß", key(0xDF, U'ß'), "^[[223:63;2u", "^[[223;1:3u"},
      {"shift-*->*", "+->+", key(0xBB, '+'), "^[[43:42:61;2u", "^[[43::61;1:3u"},
      {"q->@", "q->q", key('Q', 'q'), "^[[113u", "^[[113;1:3u"},
      {"ctrl-ü", "ü->ü", key(0xDB, U'ü'), "^[[252::91;5u", "^[[252::91;1:3u"},
  };
  // Press and release get the same record but different keystrokes. For "*" the press has
  // 43:42:61, with the shifted 42 in the middle. At the release Shift is up, so that place is
  // empty, while 43 and the 61 of the US key remain.
  for (const Case& c : cases) {
    EXPECT_EQ(press(c.pressed, all, KeyEvent::Press, c.key), c.press) << c.pressed;
    EXPECT_EQ(press(c.released, all, KeyEvent::Release, c.key), c.release) << c.pressed;
  }
}

// A dead key sends nothing when pressed or repeated, even if every key is wanted, because it goes
// into the text. Its release types nothing and is reported. With Control it composes no letter, so
// the press is sent as well.
TEST(KeyBytes, LeaveDeadKeysToTheText) {
  const KeyModes all{.disambiguate = true, .report_events = true, .report_all_keys = true};
  const PlatformKey dead{
      .kind = PlatformKey::Kind::VirtualKey, .code = 0xC0, .character = '^', .is_dead = true};
  EXPECT_EQ(press("^->^", all, KeyEvent::Press, dead), "");
  EXPECT_EQ(press("^->^", all, KeyEvent::Repeat, dead), "");
  EXPECT_EQ(press("^->^", all, KeyEvent::Release, dead), "^[[94;1:3u");
  EXPECT_EQ(press("ctrl-^", all, KeyEvent::Press, dead), "^[[94;5u") << "a command";
}

// One terminal takes all the output, so each line starts from the modes that the line before has
// left. The order can't be changed freely.
TEST(KeyBytes, FollowWhatTheProgramSwitchesOn) {
  auto terminal = headless::Terminal::create(80, 24).value();
  auto modes = [&](std::string_view output) {
    terminal->lock()->feed_bytes(output, {});
    return key_modes(terminal->lock()->term());
  };
  EXPECT_EQ(modes(""), KeyModes());
  EXPECT_EQ(modes("\x1b[?1h"), KeyModes{.application_cursor = true});
  // The 9 is 1 + 8: `disambiguate` and `report_all_keys`. Cursor keys are set back first, or
  // `application_cursor` would still be on.
  EXPECT_EQ(modes("\x1b[?1l\x1b[>9u"), (KeyModes{.disambiguate = true, .report_all_keys = true}));
  // This takes back the flags that were pushed above, which leaves the defaults.
  EXPECT_EQ(modes("\x1b[<u"), KeyModes());
}

}  // namespace
}  // namespace corvel
