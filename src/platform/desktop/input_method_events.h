// The input method, as the X server's events reach it.
#pragma once
#include <functional>
#include <optional>

#include "base/channel.h"
#include "platform/desktop/queue.h"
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
/// Does it once the input method is done with the keys before it, and at once where it has none.
void after_keys(std::move_only_function<void()> what);
/// Puts what else the user does into the queue once the input method is done with the keys before
/// it: a click may lead to another terminal than the one for which they were typed, and a window
/// that is closed gets none.
void add_behind_keys(LateMessage message);

/// After the input method was told something it is asked a question that all of them answer, and so
/// shows that it has read that. fcitx5 also needs it to go on: what it gets at a bad moment it
/// reads only when the next event comes. One that is silent for three seconds loses the keyboard
/// until it answers again, and the window gets the keys that it hasn't read.
void ask_input_method();
std::optional<base::Instant> next_question_to_input_method();
void input_method_answers(const XSelectionEvent& answer);

}  // namespace platform
