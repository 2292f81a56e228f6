/*
 * Builds the centred column for a message and the buttons in it, both coloured by the window's
 * appearance or material, so that callers add only their buttons and handlers.
 */
#include "corvel/terminal_view/message_screen.h"

#include "base/control_chars.h"
#include "corvel/controls/controls.h"
#include "corvel/screen/screen_colors.h"

namespace corvel {

// Control characters in `text` are sanitized on the way in, so callers may pass it as it came.
vantor::Div& message_screen(std::string_view text, const vantor::Window& window) {
  return vantor::div()
      .size_full()
      .column()
      .center()
      .gap(16)
      .p(24)
      .bg(to_color(screen_colors(window.appearance()).background))
      .text_color(Material::of_window(window).text())
      .text_size(14)
      .text_align(vantor::TextAlign::Center)
      .child(base::sanitize_control_chars(text));
}

vantor::Div& message_button(vantor::ElementId id, vantor::SharedText label,
                            const vantor::Window& window) {
  return button(Material::of_window(window), std::move(id), std::move(label));
}

}  // namespace corvel
