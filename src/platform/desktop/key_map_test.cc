/*
 * Checks the virtual-key codes that KeyMap gives for layouts compiled by name, without an X
 * server. One test walks the four rows of typing keys and wants distinct, nonzero codes; the other
 * wants a particular letter or digit for chosen keys.
 */
#include "platform/desktop/key_map.h"

#include <gtest/gtest.h>

#include <map>

namespace platform {
namespace {

// The keymap holds its own reference to the context, which may therefore end with this function.
KeyMap key_map_of(const char* layout, const char* variant = "") {
  XkbContext context(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
  const xkb_rule_names names{"evdev", "pc105", layout, variant, ""};
  return KeyMap(
      XkbKeymap(xkb_keymap_new_from_names(context.get(), &names, XKB_KEYMAP_COMPILE_NO_FLAGS)));
}

TEST(KeyMap, GivesEachKeyThatTypesACodeOfItsOwn) {
  // The left-handed one has letters in the row of the digits.
  for (auto [layout, variant] : {std::pair{"us", ""}, {"us", "dvorak-l"}, {"jp", ""}, {"br", ""}}) {
    const KeyMap keys = key_map_of(layout, variant);
    std::map<WORD, xkb_keycode_t> places;
    // X key codes, row by row. The gaps are keys such as 22 and 36, Backspace and Enter.
    for (auto [first, last] : {std::pair{10u, 21u}, {24u, 35u}, {38u, 49u}, {51u, 61u}}) {
      for (xkb_keycode_t key = first; key <= last; ++key) {
        const WORD code = keys.virtual_key(key, 0, 0);
        // Where the code is taken, place is the earlier key, so the message can name both.
        auto [place, is_new] = places.emplace(code, key);
        EXPECT_TRUE(code != 0 && is_new)
            << layout << " " << variant << ": " << place->second << " and " << key;
      }
    }
  }
}

TEST(KeyMap, GivesKeysTheCodesOfTheirLatinLetters) {
  struct Case {
    const char* layouts;
    const char* variants;
    xkb_layout_index_t active;
    xkb_keycode_t key;
    int code;
  };
  constexpr xkb_keycode_t four_in_us = 13, q_in_us = 24, z_in_us = 52, r_in_us = 27,
                          slash_in_us = 61;
  // At 52 a German keyboard has Y, so Greek with German beside it gives 'Y' there.
  const Case cases[] = {
      {"ru", "", 0, q_in_us, 'Q'},
      // Another script goes by what the user's keyboard has in Latin.
      {"fr,ru", "", 1, q_in_us, 'A'},
      {"gr,de", "", 0, z_in_us, 'Y'},
      {"us,ru", "dvorak,", 1, r_in_us, 'P'},
      // A layout for the left hand alone.
      {"us", "dvorak-l", 0, four_in_us, 'P'},
      {"us", "dvorak-l", 0, slash_in_us, '9'},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(key_map_of(c.layouts, c.variants).virtual_key(c.key, 0, c.active), c.code)
        << c.layouts << " " << c.variants << " " << c.key;
  }
}

}  // namespace
}  // namespace platform
