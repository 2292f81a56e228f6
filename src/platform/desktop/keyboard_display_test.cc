/*
 * Presses keys on a real X server with xdotool and checks which messages a test window gets and
 * what text they type. The fixture translates each WM_KEYDOWN, notes its code and gathers the
 * WM_CHAR units; tests switch layouts with setxkbmap and compare both lists. Since input passes
 * through the server and the queue, a test has to settle or wait before it looks. Further tests
 * cover repeats, the clock, and a focus that moves elsewhere.
 */
#include <gmock/gmock.h>

#include "base/utf16.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/special_keys.h"
#include "platform/desktop/robot/test_window.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using robot::run;
using robot::settle;
using robot::wait;

/// Translates what is pressed and joins what that types.
class Typing : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(window.wait_for_keyboard());
    settle();
    window.seen.clear();
    window.answers[WM_KEYDOWN] = [&](const MSG& message) {
      keys.push_back(static_cast<int>(message.wParam));
      // Control without Alt, so AltGr doesn't count.
      if (GetKeyState(VK_CONTROL) < 0 && GetKeyState(VK_MENU) >= 0) held_control = true;
      TranslateMessage(&message);
      return 0;
    };
    // Units are gathered as UTF-16 and decoded only in typed(), because a character may come as
    // two.
    window.answers[WM_CHAR] = [&](const MSG& message) {
      units += static_cast<char16_t>(message.wParam);
      return 0;
    };
  }
  // The layout belongs to the server and would outlast the test. The empty option clears such as
  // compose:ralt.
  void TearDown() override {
    run("setxkbmap", {"us", "-option", ""});
    settle();
  }

  void use_layout(std::vector<std::string> names) {
    run("setxkbmap", std::move(names));
    // Settling first lets messages of the old layout arrive before the lists are cleared.
    settle();
    keys.clear();
    units.clear();
  }
  // Empties units, so that the next call gives only what is typed after this one.
  std::string typed() {
    settle();
    return base::from_utf16(std::exchange(units, {}));
  }

  TestWindow window;
  std::vector<int> keys;
  std::u16string units;
  bool held_control = false;
};

TEST_F(Typing, FollowsTheLayoutAndKeepsLatinKeyCodes) {
  struct Case {
    const char* name;
    std::vector<std::string> layout;
    std::vector<std::string> presses;  // X key codes
    std::string text;
    std::vector<int> keys;
  };
  constexpr int v = 'V', q = 'Q', z = 'Z', y = 'Y';
  // Key 55 is V on a US keyboard, 50 the left Shift and 108 the right Alt. German has z at 29 and
  // y at 52, so the codes follow the letters there. French types é at 11 without Shift, yet the
  // code remains '2'.
  const Case cases[] = {
      {"US", {"us"}, {"key", "55", "key", "59"}, "v,", {v, VK_OEM_COMMA}},
      {"Russian", {"ru"}, {"key", "55", "key", "59"}, "мб", {v, VK_OEM_COMMA}},
      {"Greek", {"gr"}, {"key", "55"}, "ω", {v}},
      {"German swaps letters", {"de"}, {"key", "29", "key", "52"}, "zy", {z, y}},
      {"German AltGr", {"de"}, {"keydown", "108", "key", "24", "keyup", "108"}, "@", {q}},
      {"Danish AltGr", {"dk"}, {"keydown", "108", "key", "11", "keyup", "108"}, "@", {'2'}},
      {"French digits",
       {"fr"},
       {"key", "11", "keydown", "50", "key", "11", "keyup", "50"},
       "é2",
       {'2', '2'}},
      {"a dead key", {"fr"}, {"key", "34", "key", "26"}, "ê", {VK_OEM_4, 'E'}},
      {"a dead key without a partner", {"fr"}, {"key", "34", "key", "53"}, "^x", {VK_OEM_4, 'X'}},
      {"the Compose key",
       {"us", "-option", "compose:ralt"},
       {"key", "108", "key", "39", "key", "39"},
       "ß",
       {'S', 'S'}},
      {"Linefeed is Enter", {"us"}, {"key", "109"}, "\n", {VK_RETURN}},
  };
  for (const Case& c : cases) {
    use_layout(c.layout);
    std::vector<std::string> presses = c.presses;
    run("xdotool", presses);
    EXPECT_EQ(typed(), c.text) << c.name;
    // Shift and AltGr send a WM_KEYDOWN as well; AltGr does because it also holds Control, which
    // keeps it from being a system key.
    std::erase_if(keys, [](int key) { return key == VK_SHIFT || key == VK_MENU; });
    EXPECT_EQ(keys, c.keys) << c.name;
  }
}

TEST_F(Typing, KnowsKeysThatMostKeyboardsLack) {
  // With Alt they come another way.
  window.answers[WM_SYSKEYDOWN] = window.answers[WM_KEYDOWN];
  std::vector<int> released;
  auto note_release = [&](const MSG& message) {
    released.push_back(static_cast<int>(message.wParam));
    return 0;
  };
  window.answers[WM_KEYUP] = window.answers[WM_SYSKEYUP] = note_release;
  for (const robot::SpecialKey& key : robot::special_keys) {
    key.set_layout();
    settle();
    keys.clear();
    released.clear();
    key.press();
    settle();
    // Contains, because a press may bring modifiers along.
    EXPECT_THAT(keys, testing::Contains(key.virtual_key)) << key.name;
    // What went down has to come up under the same code, in whatever order.
    EXPECT_THAT(released, testing::UnorderedElementsAreArray(keys)) << key.name;
  }
}

TEST_F(Typing, EndsWhatADeadKeyBeganWithACommand) {
  // A command leaves '!' in the text instead of being translated, so one string shows whether the
  // accent came before it.
  window.answers[WM_KEYDOWN] = [&](const MSG& message) {
    bool is_ours = message.wParam == VK_RETURN || message.wParam == VK_ESCAPE ||
                   (message.wParam == 'C' && GetKeyState(VK_CONTROL) < 0);
    if (is_ours) {
      units += u'!';
    } else {
      TranslateMessage(&message);
    }
    return 0;
  };
  use_layout({"de"});
  run("xdotool", {"key", "49", "key", "36", "key", "38"});  // ^ Enter a
  EXPECT_EQ(typed(), "^!a");
  run("xdotool", {"key", "49", "keydown", "37", "key", "54", "keyup", "37"});  // ^ Ctrl+C
  EXPECT_EQ(typed(), "^!");
  // Shift is no command, so the accent outlives it and joins the E.
  run("xdotool", {"key", "49", "keydown", "50", "key", "26", "keyup", "50"});  // ^ Shift+E
  EXPECT_EQ(typed(), "Ê");
  use_layout({"us", "-option", "compose:ralt"});
  // Escape ends the sequence, which has no accent to leave behind. The letters then come out
  // singly, where Compose a a would have made one character.
  run("xdotool", {"key", "108", "key", "Escape", "key", "38", "key", "38"});  // Compose Escape a a
  EXPECT_EQ(typed(), "!aa");
}

TEST_F(Typing, AnswersControlVInAnyLayout) {
  use_layout({"ru"});
  run("xdotool", {"keydown", "37", "key", "55", "keyup", "37"});
  // The key types м here, for which there is no control character.
  EXPECT_EQ(typed(), "");
  EXPECT_THAT(keys, testing::ElementsAre(VK_CONTROL, 'V'));
  EXPECT_TRUE(held_control);
  EXPECT_GE(GetKeyState(VK_CONTROL), 0);
  EXPECT_EQ(MapVirtualKeyW('V', MAPVK_VK_TO_CHAR), 'V');
  // 0x431 is б, which this key types in Russian; only 'A' to 'Z' keep their Latin letter.
  EXPECT_EQ(MapVirtualKeyW(VK_OEM_COMMA, MAPVK_VK_TO_CHAR), 0x431u);
}

TEST_F(Typing, TellsOfAnotherLayoutAndItsName) {
  auto name = [] {
    // Eight digits and the NUL.
    char id[9] = "";
    GetKeyboardLayoutNameW(id);
    return std::string(id);
  };
  EXPECT_EQ(name(), "00000409");
  HKL before = GetKeyboardLayout(0);
  run("setxkbmap", {"ru"});
  // The new layout counts only once its notification has had its turn, so the name is asked for
  // after that.
  ASSERT_TRUE(wait([&] { return window.got(WM_INPUTLANGCHANGE); }));
  EXPECT_EQ(name(), "00000419");
  EXPECT_NE(GetKeyboardLayout(0), before);
}

TEST_F(Typing, TellsRepeatsAndSystemKeys) {
  run("xdotool", {"keydown", "55"});
  // The server repeats the key by itself while it is held.
  ASSERT_TRUE(wait([&] { return window.count(WM_KEYDOWN) >= 3; }));
  run("xdotool", {"keyup", "55"});
  ASSERT_TRUE(wait([&] { return window.got(WM_KEYUP); }));
  constexpr LPARAM held = 1 << 30;
  std::vector<bool> repeats;
  for (const MSG& message : window.seen) {
    if (message.message == WM_KEYDOWN) repeats.push_back(message.lParam & held);
  }
  EXPECT_FALSE(repeats[0]);
  EXPECT_TRUE(repeats[1] && repeats[2]);
  // One release in spite of the repeats, thanks to detectable auto-repeat.
  EXPECT_EQ(window.count(WM_KEYUP), 1);

  run("xdotool", {"keydown", "64", "key", "55", "keyup", "64"});  // Alt
  // V goes up while Alt is held, and Alt's own release is a system key too: that makes two.
  ASSERT_TRUE(wait([&] { return window.count(WM_SYSKEYUP) == 2; }));
  EXPECT_EQ(window.count(WM_SYSKEYDOWN), 2);
  // Comes last, since the window is gone afterwards.
  run("xdotool", {"keydown", "64", "key", "70", "keyup", "64"});  // Alt+F4
  EXPECT_TRUE(wait([&] { return !IsWindow(window.handle); }));
}

TEST_F(Typing, TellsWhenKeysWerePressedAfterTheServersMachineSlept) {
  std::vector<DWORD> ages;
  window.answers[WM_KEYDOWN] = [&](const MSG&) {
    // Unsigned, so the difference holds even when the tick count wraps.
    ages.push_back(GetTickCount() - static_cast<DWORD>(GetMessageTime()));
    return 0;
  };
  // Since then its clock has stood still.
  robot::tell_key(native_window(window.handle), 38, base::Instant::clock::now() + 600s);
  ASSERT_TRUE(wait([&] { return ages.size() == 1; }));
  InvalidateRect(window.handle, nullptr, false);  // the user gets to see something
  ASSERT_TRUE(wait([&] { return window.got(WM_PAINT); }));
  settle();
  run("xdotool", {"key", "39"});
  ASSERT_TRUE(wait([&] { return ages.size() == 2; }));
  // Judged by the first key's time alone, which lay 600 s ahead, this key would seem 600,000 ms
  // old. Half of that tells the two outcomes apart.
  EXPECT_LT(ages[1], 300'000u);
}

TEST_F(Typing, LetsGoOfKeysThatWentUpElsewhereWhenThePointerMoves) {
  run("xdotool", {"mousemove", "150", "100", "keydown", "64"});  // Alt
  ASSERT_TRUE(wait([&] { return GetKeyState(VK_MENU) < 0; }));
  OwnConnection other;
  // Takes the keyboard away from the window, so it never hears of Alt's release. Only the
  // modifiers that come with the pointer's move can tell.
  XSetInputFocus(other, no_xid, RevertToPointerRoot, CurrentTime);
  XSync(other, false);
  run("xdotool", {"keyup", "64", "mousemove", "160", "100"});
  EXPECT_TRUE(wait([&] { return GetKeyState(VK_MENU) >= 0; }));
}

TEST_F(Typing, ActivatesAWindowThatHasTheKeyboardOnlyBecauseThePointerIsThere) {
  TestWindow second;
  // The point 750, 600 used below lies inside this window, and 150, 100 outside it.
  SetWindowPos(second.handle, nullptr, 700, 500, 200, 200, 0);
  settle();
  OwnConnection other;
  // With PointerRoot the keys go to whichever window is under the pointer, though none is active.
  XSetInputFocus(other, PointerRoot, RevertToPointerRoot, CurrentTime);
  XSync(other, false);
  ASSERT_TRUE(wait([&] { return !GetActiveWindow(); }));
  run("xdotool", {"mousemove", "150", "100", "key", "a"});
  EXPECT_TRUE(wait([&] { return GetActiveWindow() == window.handle; }));
  run("xdotool", {"mousemove", "750", "600", "key", "a"});
  EXPECT_TRUE(wait([&] { return GetActiveWindow() == second.handle; }));
}

// Keyboards on the screen lend a spare key to each character.
TEST_F(Typing, TakesCharactersThatNoKeyHas) {
  // Such a key has no virtual code of its own, so it comes as VK_PACKET with the character in
  // lParam.
  run("xmodmap", {"-e", "keycode 97 = U7AEF"});
  run("xdotool", {"key", "97"});
  EXPECT_EQ(typed(), "端");
  EXPECT_THAT(keys, testing::Each(VK_PACKET));
}

}  // namespace
}  // namespace platform
