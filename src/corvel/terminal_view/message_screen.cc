#include "corvel/terminal_view/message_screen.h"

#include "base/utf8.h"
#include "corvel/controls/controls.h"
#include "corvel/screen/screen_colors.h"

namespace corvel {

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
      .child(sanitize_control_chars(text));
}

vantor::Div& message_button(vantor::ElementId id, vantor::SharedText label,
                            const vantor::Window& window) {
  return button(Material::of_window(window), std::move(id), std::move(label));
}

std::string sanitize_control_chars(std::string_view text) {
  std::string clean;
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    text.remove_prefix(next.length);
    bool is_control = next.code < 0x20 || (next.code >= 0x7F && next.code <= 0x9F);
    base::append_char(clean, is_control ? U' ' : next.code);
  }
  return clean;
}

}  // namespace corvel
