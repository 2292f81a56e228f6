// The input method, as the X server's events reach it.
#pragma once
#include <optional>

#include "base/channel.h"
#include "platform/desktop/x11.h"

namespace platform {

/// Whenever the input method runs that the environment names, it gets the keys of the windows.
/// Without one they come unchanged.
void open_input_method();
void close_input_method();
/// One may have started.
void find_input_method();
/// It may have been the input method's.
void foreign_window_destroyed(XWindow window);
/// False when the message isn't the input method's.
bool input_method_tells(const XClientMessageEvent& message);

/// The window has the keyboard, or lost it.
void set_input_context_focus(XWindow window, bool focused);
void forget_input_context(XWindow window);
/// True when the key is the input method's now. It comes again, as key_event(), if it isn't wanted.
bool give_to_input_method(const XKeyEvent& key);

/// What fcitx5 gets while it asks the X server something it reads only when the next message comes.
/// So after we have told it something it gets a few that ask for nothing, at growing distances.
void remind_input_method();
std::optional<base::Instant> next_reminder();

}  // namespace platform
