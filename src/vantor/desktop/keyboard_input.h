// Keys, from the system's codes to the framework's names.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "platform/desktop/types.h"
#include "vantor/platform/keyboard.h"
#include "vantor/values/keystroke.h"

namespace vantor {

/// The modifiers as of the message that is being handled. AltGr is none where it types characters.
Modifiers current_modifiers();
bool caps_lock_is_on();

/// What shortcuts and the terminal read of a key: see PlatformKey.
PlatformKey platform_key(platform::UINT key, platform::UINT scan_code, const Modifiers& modifiers);

/// None for a key that has no name and types nothing.
std::optional<Keystroke> keystroke_for_key(platform::UINT key, platform::UINT scan_code,
                                           const Modifiers& modifiers);

/// The text that a key types; none where that can't be printed.
std::optional<std::string> char_for_key(platform::UINT key, platform::UINT scan_code, bool control,
                                        bool shift, bool alt, bool caps_lock = false);
/// What the key is called: its character without Shift.
std::optional<std::string> key_char_for_virtual_key(platform::UINT key);

base::Result<KeyboardLayout> active_keyboard_layout();

/// A mapper for the layout that is active now.
std::shared_ptr<const KeyboardMapper> make_keyboard_mapper();

}  // namespace vantor
