// Dead keys, the Compose key and keys that stand for several letters, as the user's locale has
// them.
#pragma once
#include <xkbcommon/xkbcommon-compose.h>

#include <initializer_list>
#include <memory>
#include <string>

#include "platform/desktop/key_map.h"

namespace platform {

using XkbComposeTable = std::unique_ptr<xkb_compose_table, XkbFree<xkb_compose_table_unref>>;
using XkbComposeState = std::unique_ptr<xkb_compose_state, XkbFree<xkb_compose_state_unref>>;

/// What a press adds to the text.
struct Typed {
  std::string text;
  /// The key waits for the next one; `text` is its own character.
  bool is_dead = false;
};

class Compose {
 public:
  explicit Compose(xkb_context* context) : context_(context) {}

  Typed type(xkb_keysym_t symbol);
  /// Ends what was begun. Returns the accent that waited for the next key.
  std::string end();
  /// The accent of a dead key; empty for any other key.
  std::string dead_character(xkb_keysym_t symbol);
  /// What any other key types by itself.
  std::string plain_text(xkb_keysym_t symbol);

 private:
  bool load();
  /// What these make, one after the other; empty where that is nothing.
  std::string join(std::initializer_list<xkb_keysym_t> symbols);

  xkb_context* context_;
  XkbComposeTable table_;
  XkbComposeState state_;
  XkbComposeState trial_;
  bool tried_ = false;
  std::string pending_;
};

}  // namespace platform
