/*
 * Builds the parts of a sheet as styled divs, sized from one SheetContext that sheet_context
 * derives from the window and the shelf. Options and buttons are built on sheet_row, which brings
 * the border, the hover style and the click; they add a label and colours, and fill_primary
 * recolours a filled button last, since later style calls replace earlier ones. Focus comes in as
 * flags of SheetControl and is only drawn, except that a focused sheet_field ties its text line to
 * a focus handle. High contrast (material.solid) has branches of its own where shades or the
 * accent would be lost.
 */
#include "corvel/server_pages/view/sheet.h"

#include <algorithm>
#include <utility>

#include "corvel/controls/controls.h"
#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::App;
using vantor::ButtonPress;
using vantor::div;
using vantor::Div;
using vantor::MouseButton;
using vantor::style;
using vantor::Window;

SheetContext sheet_context(const Shelf& shelf, const Window& window, bool has_notice) {
  constexpr float notice_height = 54;  // of two lines, with their gap
  const SheetInsets insets = shelf.insets(window);
  const vantor::Size size = window.viewport_size();
  // The notice counts before the flags below are set, so it can change the layout: 400 free pixels
  // are neither short nor tall, but with a notice 346 remain and the sheet is short.
  const float height = size.height - insets.top - insets.bottom - (has_notice ? notice_height : 0);
  SheetContext sheet{.material = Material::of_window(window),
                     .height = height,
                     .is_short = height < 360,
                     .is_tall = height >= 480,
                     .is_narrow = size.width < 560,
                     .is_covered = shelf.is_shown()};
  sheet.margin = insets.side + (sheet.is_narrow ? 10 : 32);
  // With no side inset, a window 500 wide is narrow and gets 500 - 20 = 480; one 900 wide has 836
  // left and is cut to 740. Under 220 the content is wider than the room between the margins.
  sheet.width = std::clamp(size.width - 2 * sheet.margin, 220.0f, 740.0f);
  return sheet;
}

// ---- The sheet ----

Div& sheet_column(const SheetContext& sheet) {
  // The maximum of 740 is the upper limit of sheet.width in sheet_context as well; change both
  // together.
  return div()
      .size_full()
      .column()
      .max_w(740)
      .py(sheet.size(4, 26))
      .gap(sheet.size(3, 12))
      .text_color(sheet.material.text())
      .font_family(".SystemUIFont")
      .text_size(sheet.size(13, 15))
      .line_height(sheet.size(18, 22));
}

Div& sheet_header(const SheetContext& sheet, vantor::SharedText title) {
  // min_w(0) lets the title shrink below the width of its text, which truncation depends on.
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .h(sheet.size(36, 56))
      .gap(10)
      .child(div()
                 .min_w(0)
                 .truncate()
                 .font_weight(vantor::FontWeight::semibold)
                 .text_size(sheet.size(18, 26))
                 .line_height(sheet.size(24, 34))
                 .child(std::move(title)));
}

Div& sheet_footer(const SheetContext& sheet) {
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .gap(6)
      .pt(sheet.size(2, 10))
      .border_t(1)
      .border_color(sheet.material.divider());
}

Div& spacer() {
  return div().flex_1();
}

Div& centered_column(const SheetContext& sheet) {
  return div().flex_1().min_h(0).column().center().gap(sheet.size(4, 16));
}

Div& scrolled_column(vantor::ElementId id, const vantor::ScrollHandle& scroll) {
  // min_h(0) lets the column become smaller than its children; otherwise it would grow with them
  // and have nothing to scroll.
  return div()
      .id(std::move(id))
      .column()
      .min_h(0)
      .overflow_y(vantor::Overflow::Scroll)
      .track_scroll(scroll);
}

// ---- On it ----

Div& sheet_row(const SheetContext& sheet, SheetControl control) {
  const Material& material = sheet.material;
  // While the title panel is in front the ring is hidden, though the control stays focused.
  const bool shows_focus = control.is_focused && !sheet.is_covered;
  const vantor::Hsla ring = control.ring.value_or(material.accent());
  // An unfocused row keeps its border of 2 in a transparent colour, so nothing moves when the
  // focus arrives.
  vantor::Hsla clear = ring;
  clear.alpha = 0;
  auto hovered = style();
  // High contrast has no shades. The ring around a filled row has the colour of the text.
  if (!material.solid && !(control.is_primary && shows_focus))
    hovered.bg(control.is_primary ? material.text() : material.wash_fill());
  // Tests is_focused and not shows_focus, so the focused row gets no hover border even while the
  // sheet is covered.
  if (!control.is_primary && !control.is_focused)
    hovered.border_color(material.solid ? material.selected_fill() : material.divider());
  Div& row = div();
  if (control.is_sought) asks_to_be_seen(row);
  return row.id(std::move(control.id))
      .row()
      .center()
      .nowrap()
      .cursor(vantor::CursorStyle::PointingHand)
      .rounded(sheet.size(7, 10))
      .border(2)
      .border_color(shows_focus ? ring : clear)
      .hover(hovered)
      // The sheet keeps the focus.
      .on_mouse_down(MouseButton::Left,
                     [](const ButtonPress&, Window& window, App&) { window.prevent_default(); })
      .on_click([press = std::move(control.press)](const vantor::ClickEvent& click, Window& window,
                                                   App& app) {
        // The second click of a double click is dropped, so that an action doesn't run twice. A
        // control without `press` does nothing.
        if (press && click.click_count() == 1) press(window, app);
      });
}

Div& sheet_option(const SheetContext& sheet, SheetControl control, vantor::SharedText label,
                  bool is_chosen) {
  const Material& material = sheet.material;
  // In high contrast the accent can't be seen on it.
  if (is_chosen && material.solid) control.ring = material.selected_text();
  Div& row = sheet_row(sheet, std::move(control)).child(std::move(label));
  if (!is_chosen) return row;
  return row.bg(material.selected_fill())
      .text_color(material.selected_text())
      .font_weight(vantor::FontWeight::semibold);
}

Div& sheet_button(const SheetContext& sheet, SheetControl control, vantor::SharedText label,
                  SheetButton kind) {
  const Material& material = sheet.material;
  // Both flags are read here because `control` is moved into sheet_row next.
  const bool is_primary = control.is_primary;
  const bool is_focused = control.is_focused;
  Div& button = sheet_row(sheet, std::move(control))
                    .flex_none()
                    .min_w(52)
                    .h(sheet.size(32, 42))
                    .px(sheet.size(8, 14))
                    .text_color(material.muted_text())
                    .child(std::move(label));
  // A filled button goes on to fill_primary, which replaces the muted text colour set above.
  if (!is_primary) return button;
  return fill_primary(sheet, button, is_focused, kind);
}

Div& fill_primary(const SheetContext& sheet, Div& row, bool is_focused, SheetButton kind) {
  const Material& material = sheet.material;
  row.bg(kind == SheetButton::Danger ? material.error() : material.accent())
      .text_color(material.surface())
      .font_weight(vantor::FontWeight::semibold);
  if (!is_focused) return row;
  // Replaces the ring from sheet_row, which in the accent colour would vanish on an accent fill.
  // This has to come after sheet_row has set its border.
  row.border_color(material.text());
  // In high contrast that is the colour of the fill.
  if (material.solid) row.bg(material.surface()).text_color(material.text());
  return row;
}

Div& hint_text(const SheetContext& sheet, vantor::SharedText text) {
  return div()
      .text_size(sheet.size(12, 14))
      .line_height(sheet.size(16, 21))
      .text_color(sheet.material.muted_text())
      .child(std::move(text));
}

Div& asks_to_be_seen(Div& part) {
  // The bounds are known only once the part has been laid out, so a canvas asks for the scrolling
  // then. It is absolute with inset 0 inside a relative part: it covers the part exactly and takes
  // no room from its other children.
  auto ask = [](const vantor::Bounds& bounds, Window& window, App&) {
    window.request_autoscroll(bounds);
    return true;
  };
  auto paint = [](const vantor::Bounds&, bool, Window&, App&) {};
  return part.relative().child(vantor::canvas(ask, paint).absolute().inset(0));
}

Div& notice_text(const SheetContext& sheet, vantor::SharedText text) {
  // The second text_color overrides the muted one from hint_text; flex_none keeps a long page from
  // squeezing the notice.
  return hint_text(sheet, std::move(text)).flex_none().text_color(sheet.material.error());
}

Div& sheet_field(const SheetContext& sheet, SheetField field, const vantor::TextEntry& entry) {
  const Material& material = sheet.material;
  vantor::TextField& line = text_field(material, std::move(field.control.id), entry)
                                .placeholder(std::move(field.placeholder))
                                .edits(std::move(field.edit))
                                .h(sheet.size(32, 40))
                                .text_size(sheet.size(14, 16));
  if (field.is_fixed_width) line.font_family("Consolas");
  // Only the focused field tracks the handle, so the keys go to one line at a time. The others
  // report a press and leave it to the view to move the focus. They need a `press`: it is called
  // without the check that sheet_row makes.
  if (field.control.is_focused) {
    line.track_focus(field.focus);
  } else {
    line.on_mouse_down(MouseButton::Left, [press = std::move(field.control.press)](
                                              const ButtonPress&, Window& window, App& app) {
      window.prevent_default();
      press(window, app);
    });
  }
  Div& column = div()
                    .column()
                    .flex_none()
                    .gap(2)
                    .child(div()
                               .text_size(sheet.size(12, 13))
                               .text_color(material.muted_text())
                               .child(std::move(field.label)))
                    .child(line);
  // This goes by height alone: a narrow sheet that isn't short still shows the hint.
  if (!field.hint.empty() && !sheet.is_short) {
    column.child(
        div().text_size(11).text_color(material.muted_text()).child(std::move(field.hint)));
  }
  return column;
}

}  // namespace corvel
