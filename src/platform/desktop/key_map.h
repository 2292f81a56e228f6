// What the keys of the active keyboard are called and type. Built once for every
// layout that the user has.
#pragma once
#include <xkbcommon/xkbcommon.h>

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

template <auto free>
struct XkbFree {
  template <class T>
  void operator()(T* object) const {
    free(object);
  }
};
using XkbContext = std::unique_ptr<xkb_context, XkbFree<xkb_context_unref>>;
using XkbKeymap = std::unique_ptr<xkb_keymap, XkbFree<xkb_keymap_unref>>;
using XkbState = std::unique_ptr<xkb_state, XkbFree<xkb_state_unref>>;

class KeyMap {
 public:
  explicit KeyMap(XkbKeymap keymap);

  /// The virtual-key code, or 0. Modifiers matter for the keypad, and where one makes an arrow or
  /// the like of a key that types.
  WORD virtual_key(xkb_keycode_t key, unsigned modifiers, xkb_layout_index_t layout) const;
  /// The key that has that code with these modifiers; 0 where there is none.
  xkb_keycode_t key_of(WORD virtual_key, unsigned modifiers, xkb_layout_index_t layout) const;

  /// What the key means with exactly these.
  xkb_keysym_t symbol(xkb_keycode_t key, bool shift, bool alt_gr, xkb_layout_index_t layout) const;
  xkb_keysym_t symbol(xkb_keycode_t key, unsigned modifiers, xkb_layout_index_t layout) const;

  std::string layout_name(xkb_layout_index_t layout) const;

 private:
  /// The virtual-key codes of the keys that type.
  using Codes = std::array<WORD, 256>;
  bool has_latin_letters(xkb_layout_index_t layout) const;
  Codes describe(xkb_layout_index_t layout) const;

  XkbKeymap keymap_;
  XkbState state_;
  std::vector<Codes> layouts_;
};

}  // namespace platform
