// The keyboard, as the X server tells of it.
#pragma once
#include <string>

#include "platform/desktop/x11.h"

namespace platform {

/// The number of the keyboard's events.
int open_keyboard();
void close_keyboard();

void key_event(const XKeyEvent& event);
/// The keys that are down, when a window gets the keyboard.
void keys_held(const char* bits);
/// Another layout is active, or the keys mean something else.
void keyboard_changed(const XEvent& event);
/// The modifiers that came with an event of the pointer.
void modifiers_seen(unsigned modifiers);

/// A time of the X server on GetTickCount()'s clock. `serial` is that of the event.
DWORD message_time(Time time, unsigned long serial);
/// Who presses a key from now on can have seen what is painted now.
void mark_time();

}  // namespace platform
