// A whole window with one message, and what the user can do now:
//
//   message_screen("Не запущен", window)
//       .child(message_button("new-terminal", "Новый терминал · Enter", window).on_click(...))
#pragma once
#include <string_view>

#include "vantor/elements/div.h"

namespace corvel {

/// The buttons are added as its children.
vantor::Div& message_screen(std::string_view text, const vantor::Window& window);
vantor::Div& message_button(vantor::ElementId id, vantor::SharedText label,
                            const vantor::Window& window);

}  // namespace corvel
