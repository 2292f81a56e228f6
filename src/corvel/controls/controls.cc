/*
 * Builds pages, buttons and text fields from vantor elements and takes their colours from
 * Material, so they follow dark, light and high contrast without cases of their own. The functions
 * return the element by reference, and callers chain further settings onto it.
 */
#include "corvel/controls/controls.h"

namespace corvel {

using vantor::style;

vantor::Div& page(const Material& material) {
  return vantor::div()
      .size_full()
      .column()
      .gap(8)
      .p(16)
      .bg(material.surface())
      .text_color(material.text())
      .font_family(".SystemUIFont")
      .text_size(14)
      .line_height(20);
}

vantor::Div& button(const Material& material, vantor::ElementId id, vantor::SharedText label,
                    ButtonKind kind) {
  struct Look {
    vantor::Hsla fill;
    vantor::Hsla ink;
    vantor::Hsla border;
    vantor::Hsla focused_border;
    vantor::Hsla hovered_fill;
    vantor::Hsla hovered_ink;
  };
  Look look{.fill = material.card(),
            .ink = material.text(),
            .border = material.divider(),
            .focused_border = material.accent(),
            .hovered_fill = material.selected_fill(),
            .hovered_ink = material.selected_text()};
  // The hover colours stay those of a plain button, so the error ink gives way to `selected_text`
  // under the pointer.
  if (kind == ButtonKind::Danger) look.ink = look.border = material.error();
  if (kind == ButtonKind::Primary) {
    look.fill = look.border = material.accent();
    look.ink = material.surface();
    // Fill and border are the accent already, so focus needs another colour to be seen.
    look.focused_border = material.text();
    // In high contrast accent and text are both the window text colour, and a hover fill of
    // `text()` would change nothing. The highlight pair stays instead, which differs where the
    // system's colours do.
    if (!material.solid) {
      look.hovered_fill = material.text();
      look.hovered_ink = material.surface();
    }
  }
  // Focus must not move the label. At the sides 1 of border and 14 of padding make 15, as do 2 and
  // 13 with focus; above and below, 1 + 4 equals 2 + 3. Whoever changes one pair has to change the
  // other.
  return vantor::div()
      .id(std::move(id))
      .flex()
      .center()
      .flex_none()
      .min_h(32)
      .px(14)
      .py(4)
      .rounded(6)
      .border()
      .border_color(look.border)
      .bg(look.fill)
      .text_color(look.ink)
      .font_weight(kind == ButtonKind::Plain ? vantor::FontWeight::normal
                                             : vantor::FontWeight::semibold)
      .nowrap()
      .cursor(vantor::CursorStyle::PointingHand)
      .hover(style().bg(look.hovered_fill).text_color(look.hovered_ink))
      .active(style().opacity(0.8f))
      // Thicker inwards, because in high contrast the colour may be the same.
      .focus(style().border(2).px(13).py(3).border_color(look.focused_border))
      .child(std::move(label));
}

vantor::TextField& input_line(const Material& material, vantor::TextField& field) {
  return field.colors({.caret = material.accent(),
                       .placeholder = material.muted_text(),
                       .selection = material.selected_fill(),
                       .selected_text = material.selected_text()});
}

vantor::TextField& text_field(const Material& material, vantor::TextField& field) {
  // Caret and selection colours come from `input_line`, so both kinds of field stay alike; only
  // the box is added here.
  return input_line(material, field)
      .min_h(32)
      .px(8)
      .rounded(6)
      .bg(material.card())
      .border()
      .border_color(material.divider())
      .focus(style().border_color(material.accent()));
}

}  // namespace corvel
