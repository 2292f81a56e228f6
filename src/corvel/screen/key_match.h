// The client's own shortcuts, whatever keyboard layout is active: a Russian one types "м"
// where V is. The key's code decides; without one the text does, and the letters of both
// layouts count.
#pragma once
#include <cstdint>
#include <string_view>

#include "vantor/platform/keyboard.h"
#include "vantor/values/input_event.h"

namespace corvel {

// `key` is the record of the key message that is being handled.

/// Ctrl+comma.
bool is_comma_key(const vantor::Keystroke& keystroke,
                  const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_ctrl_shift_c(const vantor::Keystroke& keystroke,
                     const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_ctrl_shift_o(const vantor::Keystroke& keystroke,
                     const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_ctrl_shift_s(const vantor::Keystroke& keystroke,
                     const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_ctrl_shift_n(const vantor::Keystroke& keystroke,
                     const vantor::PlatformKey& key = vantor::last_platform_key());
/// `with_shift` tells whether Shift has to be held, too.
bool is_ctrl_space(const vantor::Keystroke& keystroke, bool with_shift,
                   const vantor::PlatformKey& key = vantor::last_platform_key());

// The key alone, whatever is held with it: for its release.
bool is_key_c(std::string_view text, const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_key_space(std::string_view text,
                  const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_key_n(std::string_view text, const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_key_o(std::string_view text, const vantor::PlatformKey& key = vantor::last_platform_key());
bool is_key_s(std::string_view text, const vantor::PlatformKey& key = vantor::last_platform_key());

enum class PasteMatch : uint8_t {
  Paste,
  PasteAlternate,  // Alt+V
  Held,            // the key is still down: neither paste again nor pass it on
  NoMatch,
};

/// The paste keys, once for each time that they are pressed down.
class PasteLatch {
 public:
  /// Alt+V or Ctrl+V, with or without Shift.
  PasteMatch match_paste(const vantor::KeyPress& press,
                         const vantor::PlatformKey& key = vantor::last_platform_key());
  /// Ctrl+V alone.
  PasteMatch match_ctrl_v(const vantor::KeyPress& press,
                          const vantor::PlatformKey& key = vantor::last_platform_key());
  /// A key was let go. True when it was the one that had pasted.
  bool release(std::string_view text, const vantor::PlatformKey& key = vantor::last_platform_key());
  /// The window has lost the focus, and won't hear of the release.
  void clear() { held_ = {}; }

 private:
  PasteMatch hold(const vantor::PlatformKey& key, bool is_repeat, PasteMatch match);

  vantor::PlatformKey held_;
};

}  // namespace corvel
