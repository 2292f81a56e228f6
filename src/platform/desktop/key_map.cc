/*
 * Translates between X key codes and Windows virtual-key codes. The constructor fills one table
 * for each of four layouts, in which no two typing keys share a code, so that lookups work both
 * ways. virtual_key() and key_of() consult that table first and judge other keys by the symbol
 * they have at the moment. Symbols that depend on modifiers go through the shared state_, which
 * each such lookup overwrites although the methods are const, so calls must not overlap.
 */
#include "platform/desktop/key_map.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <ranges>
#include <string_view>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "platform/desktop/keyboard.h"

namespace platform {
namespace {

/// The keys that type, row by row, with their codes on a US keyboard.
struct Row {
  xkb_keycode_t first;
  std::string_view signs;
};
// Codes run on within a row: in the last one the backslash is 51, z is 52 and c is 54.
constexpr Row rows[] = {
    {10, "1234567890-="}, {24, "qwertyuiop[]"}, {38, "asdfghjkl;'`"}, {51, "\\zxcvbnm,./"}};
constexpr xkb_keycode_t key_beside_left_shift = 94;
/// On Japanese and Brazilian keyboards they have a sign: beside Backspace, and beside the right
/// Shift. Elsewhere programs lend them to characters that no key has.
constexpr xkb_keycode_t further_keys[] = {132, 97};

/// 0 for characters that have no code of their own.
constexpr WORD code_of(char32_t character) {
  // Letters have their uppercase ASCII value as code, and clearing 0x20 turns 'c' (0x63) into 'C'
  // (0x43).
  if (base::is_ascii_letter(character)) return static_cast<WORD>(character & ~0x20u);
  if (base::is_digit(character)) return static_cast<WORD>(character);
  switch (character) {
    case ';': return VK_OEM_1;
    case '+':
    case '=': return VK_OEM_PLUS;
    case ',': return VK_OEM_COMMA;
    case '-': return VK_OEM_MINUS;
    case '.': return VK_OEM_PERIOD;
    case '/': return VK_OEM_2;
    case '`': return VK_OEM_3;
    case '[': return VK_OEM_4;
    case '\\': return VK_OEM_5;
    case ']': return VK_OEM_6;
    case '\'': return VK_OEM_7;
  }
  return 0;
}

/// What keys get whose own code another key has taken.
constexpr WORD spare_codes[] = {VK_OEM_8,     VK_OEM_3,     VK_OEM_1,      VK_OEM_7,  VK_OEM_4,
                                VK_OEM_6,     VK_OEM_5,     VK_OEM_102,    VK_OEM_2,  VK_OEM_PLUS,
                                VK_OEM_COMMA, VK_OEM_MINUS, VK_OEM_PERIOD, VK_ABNT_C1};

struct Named {
  xkb_keysym_t symbol;
  int code;
};
constexpr Named named_keys[] = {
    {XKB_KEY_BackSpace, VK_BACK},
    {XKB_KEY_Tab, VK_TAB},
    {XKB_KEY_ISO_Left_Tab, VK_TAB},
    {XKB_KEY_Return, VK_RETURN},
    {XKB_KEY_Linefeed, VK_RETURN},
    {XKB_KEY_KP_Enter, VK_RETURN},
    {XKB_KEY_Escape, VK_ESCAPE},
    {XKB_KEY_space, VK_SPACE},
    {XKB_KEY_Pause, VK_PAUSE},
    {XKB_KEY_Print, VK_SNAPSHOT},
    {XKB_KEY_Scroll_Lock, VK_SCROLL},
    {XKB_KEY_Num_Lock, VK_NUMLOCK},
    {XKB_KEY_Caps_Lock, VK_CAPITAL},
    {XKB_KEY_Menu, VK_APPS},
    {XKB_KEY_Prior, VK_PRIOR},
    {XKB_KEY_Next, VK_NEXT},
    {XKB_KEY_End, VK_END},
    {XKB_KEY_Home, VK_HOME},
    {XKB_KEY_Left, VK_LEFT},
    {XKB_KEY_Up, VK_UP},
    {XKB_KEY_Right, VK_RIGHT},
    {XKB_KEY_Down, VK_DOWN},
    {XKB_KEY_Insert, VK_INSERT},
    {XKB_KEY_Delete, VK_DELETE},
    {XKB_KEY_KP_Prior, VK_PRIOR},
    {XKB_KEY_KP_Next, VK_NEXT},
    {XKB_KEY_KP_End, VK_END},
    {XKB_KEY_KP_Home, VK_HOME},
    {XKB_KEY_KP_Left, VK_LEFT},
    {XKB_KEY_KP_Up, VK_UP},
    {XKB_KEY_KP_Right, VK_RIGHT},
    {XKB_KEY_KP_Down, VK_DOWN},
    {XKB_KEY_KP_Insert, VK_INSERT},
    {XKB_KEY_KP_Delete, VK_DELETE},
    {XKB_KEY_KP_Multiply, VK_MULTIPLY},
    {XKB_KEY_KP_Add, VK_ADD},
    {XKB_KEY_KP_Separator, VK_SEPARATOR},
    {XKB_KEY_KP_Subtract, VK_SUBTRACT},
    {XKB_KEY_KP_Decimal, VK_DECIMAL},
    {XKB_KEY_KP_Divide, VK_DIVIDE},
    {XKB_KEY_Shift_L, VK_LSHIFT},
    {XKB_KEY_Shift_R, VK_RSHIFT},
    {XKB_KEY_Control_L, VK_LCONTROL},
    {XKB_KEY_Control_R, VK_RCONTROL},
    {XKB_KEY_Alt_L, VK_LMENU},
    {XKB_KEY_Meta_L, VK_LMENU},
    // VK_RMENU is AltGr, which types together with Control.
    {XKB_KEY_Alt_R, VK_LMENU},
    {XKB_KEY_Meta_R, VK_LMENU},
    {XKB_KEY_ISO_Level3_Shift, VK_RMENU},
    {XKB_KEY_Super_L, VK_LWIN},
    {XKB_KEY_Super_R, VK_RWIN},
    {XKB_KEY_XF86Back, VK_BROWSER_BACK},
    {XKB_KEY_XF86Forward, VK_BROWSER_FORWARD},
};

// Return, Tab and Backspace translate to control characters, so they don't count as typing.
bool types_character(xkb_keysym_t symbol) {
  char32_t character = xkb_keysym_to_utf32(symbol);
  return character && !base::is_control(character);
}

// The order matters: keypad digits and signs translate to characters too, and without the earlier
// checks keypad 5 would become '5', and keypad plus VK_PACKET. The result is 0 for a symbol that
// is neither named nor types.
WORD code_of_symbol(xkb_keysym_t symbol) {
  if (symbol >= XKB_KEY_F1 && symbol <= XKB_KEY_F24)
    return static_cast<WORD>(VK_F1 + symbol - XKB_KEY_F1);
  if (symbol >= XKB_KEY_KP_0 && symbol <= XKB_KEY_KP_9)
    return static_cast<WORD>(VK_NUMPAD0 + symbol - XKB_KEY_KP_0);
  auto found = std::ranges::find(named_keys, symbol, &Named::symbol);
  if (found != std::end(named_keys)) return static_cast<WORD>(found->code);
  // A key that a program has lent to a character that it wants to type.
  char32_t character = xkb_keysym_to_utf32(symbol);
  if (base::is_ascii_letter_or_digit(character)) return code_of(character);
  return types_character(symbol) ? VK_PACKET : 0;
}

}  // namespace

KeyMap::KeyMap(XkbKeymap keymap)
    : keymap_(std::move(keymap)), state_(xkb_state_new(keymap_.get())) {
  // The X server has four at most; a key event may name any.
  const auto layouts = std::views::iota(xkb_layout_index_t{0}, xkb_layout_index_t{4});
  auto is_latin = [&](xkb_layout_index_t layout) { return has_latin_letters(layout); };
  // With Russian and US layouts, the Russian one gets the table of the US one. Without any Latin
  // layout each is described by itself.
  auto latin = std::ranges::find_if(layouts, is_latin);
  // Whoever types in another script finds Ctrl+C where their keyboard has the C.
  for (xkb_layout_index_t layout : layouts)
    layouts_.push_back(describe(latin == layouts.end() || is_latin(layout) ? layout : *latin));
}

// Counts keys that type an ASCII letter without modifiers. Twenty are enough, so a layout may put
// a few of the 26 elsewhere.
bool KeyMap::has_latin_letters(xkb_layout_index_t layout) const {
  int letters = 0;
  for (const Row& row : rows) {
    for (xkb_keycode_t key = row.first; key < row.first + row.signs.size(); ++key)
      letters += base::is_ascii_letter(xkb_keysym_to_utf32(symbol(key, false, false, layout)));
  }
  return letters >= 20;
}

KeyMap::Codes KeyMap::describe(xkb_layout_index_t layout) const {
  Codes codes{};
  struct Place {
    xkb_keycode_t key;
    WORD own;  // the code of what it types
    WORD us;
  };
  std::vector<Place> places;
  // On a French keyboard key 15 types '-' but keeps '6', its US code; otherwise it would claim
  // VK_OEM_MINUS.
  auto add = [&](xkb_keycode_t key, WORD us) {
    char32_t types = xkb_keysym_to_utf32(symbol(key, false, false, layout));
    // The French digits need Shift.
    places.push_back(
        {key, base::is_digit(us) && !base::is_ascii_letter_or_digit(types) ? us : code_of(types),
         us});
  };
  for (const Row& row : rows) {
    for (size_t i = 0; i < row.signs.size(); ++i)
      add(row.first + static_cast<xkb_keycode_t>(i), code_of(static_cast<char32_t>(row.signs[i])));
  }
  add(key_beside_left_shift, VK_OEM_102);
  // A key left out here keeps 0 in the table, so its code follows whatever symbol it has been
  // lent.
  for (xkb_keycode_t key : further_keys) {
    char32_t types = xkb_keysym_to_utf32(symbol(key, false, false, layout));
    if (code_of(types) && !base::is_ascii_letter_or_digit(types)) add(key, VK_ABNT_C1);
  }

  auto is_free = [&](WORD code) { return !std::ranges::count(codes, code); };
  const bool is_latin = has_latin_letters(layout);
  // Keys that type a character with a code choose first, and the earlier of two equal ones wins.
  // In a single pass, a key falling back to its US code could take what a later key types. Other
  // scripts skip this pass and get US codes.
  for (const Place& place : places) {
    if (is_latin && place.own && is_free(place.own)) codes[place.key] = place.own;
  }
  auto spare_code = [&] {
    auto found = std::ranges::find_if(spare_codes, is_free);
    if (found != std::end(spare_codes)) return *found;
    // The layout types some letter with AltGr only, if at all.
    WORD letter = 'A';
    while (!is_free(letter)) ++letter;
    return letter;
  };
  // The German ß has no code, and its US one, VK_OEM_MINUS, belongs to the '-' key by now, so it
  // gets VK_OEM_8, the first spare.
  for (const Place& place : places) {
    if (!codes[place.key]) codes[place.key] = is_free(place.us) ? place.us : spare_code();
  }
  return codes;
}

// `layout` indexes the tables unchecked and must be below 4. Key 54 in a Russian layout types a
// Cyrillic letter, yet yields 'C' from the table.
WORD KeyMap::virtual_key(xkb_keycode_t key, unsigned modifiers, xkb_layout_index_t layout) const {
  const xkb_keysym_t meaning = symbol(key, modifiers, layout);
  const WORD typing = key < 256 ? layouts_[layout][key] : 0;
  if (typing && types_character(meaning)) return typing;
  // Some layouts have arrows and the like on their letters, with AltGr.
  const WORD named = code_of_symbol(meaning);
  // A typing key without a symbol at this level, as with an unused AltGr combination, still yields
  // its table code.
  return named ? named : typing;
}

// Returns 0 when no key has the code; X key codes begin at 8.
xkb_keycode_t KeyMap::key_of(WORD virtual_key, unsigned modifiers,
                             xkb_layout_index_t layout) const {
  const auto& codes = layouts_[layout];
  auto found = std::ranges::find(codes, virtual_key);
  if (found != codes.end()) return static_cast<xkb_keycode_t>(found - codes.begin());
  for (xkb_keycode_t key = xkb_keymap_min_keycode(keymap_.get()); key < 256; ++key) {
    // Keys in the table are passed over, as virtual_key() would prefer their table code. The
    // lowest match wins, and modifiers count: keypad digits are found only while Num Lock is among
    // them.
    if (!codes[key] && code_of_symbol(symbol(key, modifiers, layout)) == virtual_key) return key;
  }
  return 0;
}

// Levels are taken as 0 plain, 1 Shift, 2 AltGr, 3 both. A key may have fewer layouts than the
// keymap, so the index wraps: layout 2 of a key with two is its layout 0. The check for zero must
// precede that division.
xkb_keysym_t KeyMap::symbol(xkb_keycode_t key, bool shift, bool alt_gr,
                            xkb_layout_index_t layout) const {
  xkb_layout_index_t count = xkb_keymap_num_layouts_for_key(keymap_.get(), key);
  if (count == 0) return XKB_KEY_NoSymbol;
  const xkb_keysym_t* symbols = nullptr;
  xkb_level_index_t level = (shift ? 1u : 0u) + (alt_gr ? 2u : 0u);
  int found = xkb_keymap_key_get_syms_by_level(keymap_.get(), key, layout % count, level, &symbols);
  return found == 1 ? symbols[0] : XKB_KEY_NoSymbol;
}

xkb_keysym_t KeyMap::symbol(xkb_keycode_t key, unsigned modifiers,
                            xkb_layout_index_t layout) const {
  // Everything is passed as held down, with nothing latched or locked, and the layout as the
  // locked one. This replaces the whole state, so nothing remains of earlier lookups.
  xkb_state_update_mask(state_.get(), modifiers, 0, 0, 0, 0, layout);
  return xkb_state_key_get_one_sym(state_.get(), key);
}

std::string KeyMap::layout_name(xkb_layout_index_t layout) const {
  const char* name = xkb_keymap_layout_get_name(keymap_.get(), layout);
  // xkbcommon gives null for a layout without a name or out of range, which a std::string can't be
  // made from.
  return name ? name : "";
}

}  // namespace platform
