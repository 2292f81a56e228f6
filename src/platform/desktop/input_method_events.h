// The input method, as the X server's events reach it.
#pragma once
#include "platform/desktop/x11.h"

namespace platform {

/// Finds the input method that the environment names. Without one keys come unchanged.
void open_input_method();
void close_input_method();
/// The window has the keyboard, or lost it.
void set_input_context_focus(XWindow window, bool focused);
void forget_input_context(XWindow window);
/// The input method has a key: a composition may begin, and wants to know where.
void key_taken(XWindow window);
void input_method_answered();
/// A "key press" that carries finished text.
void text_committed(const XKeyEvent& event);

}  // namespace platform
