// The keyboard as the platform sees it: its layout, how key bindings are fitted
// to it, and the key whose message is being handled.
#pragma once
#include <cstdint>
#include <string>

#include "vantor/values/keystroke.h"

namespace vantor {

struct KeyboardLayout {
  std::string id = "unknown";
  std::string name = "unknown";
  friend bool operator==(const KeyboardLayout&, const KeyboardLayout&) = default;
};

/// One keystroke of a key binding.
struct BindingKeystroke {
  /// What a press is compared with.
  Keystroke keystroke;
  /// What menus show.
  Modifiers display_modifiers;
  std::string display_key;

  friend bool operator==(const BindingKeystroke&, const BindingKeystroke&) = default;
};

/// Fits key bindings, which are written for one layout, to the active one.
class KeyboardMapper {
 public:
  virtual ~KeyboardMapper() = default;
  /// With `use_key_equivalents` the binding follows the place of the key, not its character.
  virtual BindingKeystroke map(Keystroke keystroke, bool use_key_equivalents) const {
    BindingKeystroke mapped{std::move(keystroke), {}, {}};
    mapped.display_modifiers = mapped.keystroke.modifiers;
    mapped.display_key = mapped.keystroke.key;
    (void)use_key_equivalents;
    return mapped;
  }
};

/// The key behind the message that is being handled, for shortcuts that don't
/// depend on the layout.
struct PlatformKey {
  enum class Kind : uint16_t { MacKeyCode, VirtualKey, X11KeyCode, None };
  Kind kind = Kind::None;
  uint32_t code = 0;
  Modifiers modifiers;
  /// What the key types while no other is held, in the active layout; 0 for nothing.
  char32_t character = 0;
  /// Alone it types nothing, but changes the next character.
  bool is_dead = false;
};

/// The record of this thread; of kind `None` outside of key messages.
PlatformKey last_platform_key();

/// Sets the record while a key message is handled.
class PlatformKeyScope {
 public:
  explicit PlatformKeyScope(const PlatformKey& key);
  ~PlatformKeyScope();
  PlatformKeyScope(const PlatformKeyScope&) = delete;
  PlatformKeyScope& operator=(const PlatformKeyScope&) = delete;

 private:
  PlatformKey before_;
};

}  // namespace vantor
