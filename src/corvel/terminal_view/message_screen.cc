#include "corvel/terminal_view/message_screen.h"

#include "base/utf8.h"
#include "corvel/screen/screen_colors.h"

namespace corvel {

using vantor::color_from_rgb_hex;
using vantor::Hsla;

namespace {

struct Colors {
  Hsla text;
  Hsla button;
  Hsla button_text;
  Hsla hovered_button;
};
const Colors& colors(const vantor::Window& window) {
  static const Colors dark{color_from_rgb_hex(0xF2F5F6), color_from_rgb_hex(0x1B2026),
                           color_from_rgb_hex(0x89CDD6), color_from_rgb_hex(0x263844)};
  static const Colors light{color_from_rgb_hex(0x17242B), color_from_rgb_hex(0xF4F5F6),
                            color_from_rgb_hex(0x1D5F72), color_from_rgb_hex(0xDEECEF)};
  return is_dark(window.appearance()) ? dark : light;
}

}  // namespace

vantor::Div& message_screen(std::string_view text, const vantor::Window& window) {
  return vantor::div()
      .size_full()
      .column()
      .center()
      .gap(16)
      .p(24)
      .bg(to_color(screen_colors(window.appearance()).background))
      .text_color(colors(window).text)
      .text_size(14)
      .text_align(vantor::TextAlign::Center)
      .child(sanitize_control_chars(text));
}

vantor::Div& message_button(vantor::ElementId id, vantor::SharedText label,
                            const vantor::Window& window) {
  const Colors& look = colors(window);
  return vantor::div()
      .id(std::move(id))
      .px(14)
      .py(6)
      .rounded(6)
      .border()
      .border_color(look.button_text)
      .bg(look.button)
      .text_color(look.button_text)
      .cursor(vantor::CursorStyle::PointingHand)
      .hover(vantor::style().bg(look.hovered_button))
      .child(std::move(label));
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
