// Keys of keyboards that aren't like most, with what xterm (metaSendsEscape) sends for them. Tests
// hold our own keyboard and the whole client against it.
#pragma once
#include <string>
#include <vector>

#include "platform/desktop/keyboard.h"
#include "platform/desktop/robot/robot.h"

namespace platform::robot {

// X key codes.
inline constexpr int control = 37, shift = 50, alt = 64, alt_gr = 108;

struct SpecialKey {
  const char* name;
  /// What setxkbmap is given.
  std::vector<std::string> layout;
  std::vector<int> held;
  int place;
  std::string xterm;
  int virtual_key;
  /// What the user has changed with xmodmap.
  std::string change = "";

  void set_layout() const {
    run("setxkbmap", layout);
    if (!change.empty()) run("xmodmap", {"-e", change});
  }
  void press() const {
    std::vector<std::string> presses;
    for (int key : held) presses.insert(presses.end(), {"keydown", std::to_string(key)});
    presses.insert(presses.end(), {"key", std::to_string(place)});
    for (int key : held) presses.insert(presses.end(), {"keyup", std::to_string(key)});
    run("xdotool", presses);
  }
};

/// With arrows and the like on the letters.
inline const std::vector<std::string> neo{"de", "-variant", "neo"};

inline const SpecialKey special_keys[] = {
    {"left", neo, {alt_gr}, 39, "\x1b[D", VK_LEFT},
    {"down", neo, {alt_gr}, 40, "\x1b[B", VK_DOWN},
    {"home", neo, {alt_gr}, 38, "\x1b[H", VK_HOME},
    {"Backspace", neo, {alt_gr}, 25, "\x7f", VK_BACK},
    {"Enter", neo, {alt_gr}, 55, "\r", VK_RETURN},
    {"Escape", neo, {alt_gr}, 52, "\x1b", VK_ESCAPE},
    {"Tab", neo, {alt_gr}, 53, "\t", VK_TAB},
    {"a digit", neo, {alt_gr}, 30, "7", 'H'},
    {"a word to the left", neo, {control, alt_gr}, 39, "\x1b[1;5D", VK_LEFT},
    {"left with Shift", neo, {shift, alt_gr}, 39, "\x1b[1;2D", VK_LEFT},

    // It types also without Num Lock.
    {"the keypad", neo, {}, 79, "7", VK_NUMPAD0 + 7},

    {"left on H", {"de"}, {alt_gr}, 43, "\x1b[D", VK_LEFT, "keycode 43 = h H h H Left"},
    {"H itself", {"de"}, {}, 43, "h", 'H', "keycode 43 = h H h H Left"},
    {"F1 on 1", {"de"}, {alt_gr}, 10, "\x1bOP", VK_F1, "keycode 10 = 1 exclam 1 exclam F1"},
    {"Escape on `", {"us"}, {}, 49, "\x1b", VK_ESCAPE, "keycode 49 = Escape"},

    // Where the right Alt is no AltGr, it is like the left one.
    {"Ctrl+right Alt+F", {"us"}, {control, alt_gr}, 41, "\x1b\x06", 'F'},
    {"Ctrl+right Alt+left", {"ru"}, {control, alt_gr}, 113, "\x1b[1;7D", VK_LEFT},

    // AltGr adds nothing to some layouts, and is all that a key has in others.
    {"Javanese with AltGr", {"jv"}, {alt_gr}, 24, "ꦐ", 'Q'},
    {"a Cameroonian !", {"cm", "-variant", "azerty"}, {alt_gr}, 61, "!", VK_OEM_2},

    {"Russian Ctrl+A on a French keyboard", {"ru,fr"}, {control}, 24, "\x01", 'A'},
    {"Latin American Ctrl+{", {"latam"}, {control}, 48, "\x1b", VK_OEM_3},

    // One key for two letters.
    {"lam with alef", {"ara"}, {}, 56, "لا", 'B'},
    {"Khmer am", {"kh"}, {shift}, 38, "ាំ", 'A'},

    // Beside the right Shift.
    {"Brazilian /", {"br"}, {}, 97, "/", VK_OEM_2},
    {"Brazilian ?", {"br"}, {shift}, 97, "?", VK_OEM_2},
    {"Brazilian Ctrl+/", {"br"}, {control}, 97, "\x1f", VK_OEM_2},
    {"Brazilian Alt+/", {"br"}, {alt}, 97, "\x1b/", VK_OEM_2},
    {"Japanese _", {"jp"}, {shift}, 97, "_", VK_ABNT_C1},
    {"Japanese Ctrl+\\", {"jp"}, {control}, 97, "\x1c", VK_ABNT_C1},
    // Beside Backspace.
    {"Ctrl+yen", {"jp"}, {control}, 132, "\x1c", VK_OEM_5},
    {"Alt+yen", {"jp"}, {alt}, 132, "\x1b\\", VK_OEM_5},
};

}  // namespace platform::robot
