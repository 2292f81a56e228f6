#include "platform/desktop/key_map.h"

#include <gtest/gtest.h>

#include <map>

namespace platform {
namespace {

TEST(KeyMap, GivesEachKeyThatTypesACodeOfItsOwn) {
  XkbContext context(xkb_context_new(XKB_CONTEXT_NO_FLAGS));
  // The left-handed one has letters in the row of the digits.
  for (auto [layout, variant] : {std::pair{"us", ""}, {"us", "dvorak-l"}, {"jp", ""}, {"br", ""}}) {
    const xkb_rule_names names{"evdev", "pc105", layout, variant, ""};
    const KeyMap keys(
        XkbKeymap(xkb_keymap_new_from_names(context.get(), &names, XKB_KEYMAP_COMPILE_NO_FLAGS)));
    std::map<WORD, xkb_keycode_t> places;
    for (auto [first, last] : {std::pair{10u, 21u}, {24u, 35u}, {38u, 49u}, {51u, 61u}}) {
      for (xkb_keycode_t key = first; key <= last; ++key) {
        const WORD code = keys.virtual_key(key, 0, 0);
        auto [place, is_new] = places.emplace(code, key);
        EXPECT_TRUE(code != 0 && is_new)
            << layout << " " << variant << ": " << place->second << " and " << key;
      }
    }
  }
}

}  // namespace
}  // namespace platform
