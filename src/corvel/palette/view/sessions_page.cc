/*
 * Builds the page that lists sessions, from top to bottom: the filter with its buttons, a banner
 * while tabs are paused, the scrolling list and a bar of commands. sessions_page puts these
 * together anew from the frame it gets, and the widths and flags in the frame's metrics decide
 * which buttons appear, where they stand and how long their labels are. What has to outlast a
 * frame, such as the scroll position and the layout of the text field, lives in frame->memory. The
 * list makes its rows through a callback, so the scroll state has to be brought up to date before
 * the list is built.
 */
#include <fmt/format.h>

#include <utility>

#include "corvel/controls/controls.h"
#include "corvel/palette/view/pages.h"
#include "corvel/palette/view/rows.h"
#include "vantor/elements/canvas.h"
#include "vantor/elements/list.h"

namespace corvel {

using vantor::App;
using vantor::Div;
using vantor::div;
using vantor::style;
using vantor::Window;

// ---- The filter ----

vantor::AnyElement filter_field(const FrameRef& frame) {
  // One field serves two purposes: while the open form is a name entry it shows the name being
  // typed, otherwise the filter. With no form, or one of another kind, name is null and the
  // filter's text is used. The focus is looked up under Button::Filter in both cases.
  const Palette& palette = *frame->palette;
  const PaletteForm* form = palette.form();
  const auto* name = form ? form->as<PaletteForm::NameEntry>() : nullptr;
  const bool has_focus = palette.has_focus(Button::Filter);
  vantor::TextEntry entry(shown_name(name ? name->text : palette.sessions().filter()));
  entry.set_marked(shown_name(frame->composition));
  const vantor::SharedText hint =
      name ? "Имя…" : either(palette.sessions().session(), "Поиск…", "Найти сессию…");
  return div()
      .id("session-filter")
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .w(vantor::part(1))
      .h(frame->metrics.is_short ? 30 : 38)
      .px(12)
      .rounded(8)
      .border(2)
      .border_color(has_focus ? frame->material.accent() : frame->material.divider())
      .bg(frame->material.card())
      .cursor(vantor::CursorStyle::IBeam)
      .on_click(presses(frame, {PaletteAction::Focus{Button::Filter}}))
      .child(input_line(frame->material, "text", entry)
                 .placeholder(hint)
                 .shows_caret(has_focus)
                 .track_layout(frame->memory.field())
                 .flex_1()
                 .min_w(0));
}

namespace {

// The limit is exclusive: a content width of 527 counts as narrow, 528 doesn't. filter_row uses
// the same limit to decide whether the buttons go below the field.
constexpr float narrow_filter = 528;  // below that the buttons beside it have short names

Div& tree_button(const FrameRef& frame, vantor::ElementId id, Button button,
                 vantor::SharedText label) {
  Div& box = control_button(frame, std::move(id), button);
  return box.flex_none()
      .h(30)
      .px(5)
      .nowrap()
      .text_size(12)
      .line_height(16)
      .font_weight(vantor::FontWeight::semibold)
      .text_color(frame->material.accent())
      .hover(style().bg(frame->material.wash_fill()))
      .child(std::move(label));
}

/// Wakes all tabs that are paused.
Div& resume_button(const FrameRef& frame, std::string label) {
  const Material& material = frame->material;
  const bool has_focus = frame->palette->has_focus(Button::ResumeAll);
  // With the focus the border is accent at full strength. Without it the border is amber, thinned
  // to 0.34 unless the material is solid.
  vantor::Hsla border = has_focus ? material.accent() : material.amber();
  if (!has_focus && !material.solid) border.alpha = 0.34f;
  Div& button = div()
                    .id("sessions-resume-all")
                    .flex_none()
                    .px(9)
                    .py(3)
                    .rounded(5)
                    .border()
                    .border_color(border)
                    .bg(has_focus ? material.selected_fill() : material.card_fill())
                    .text_color(has_focus ? material.selected_text() : material.amber())
                    .text_size(12)
                    .line_height(16)
                    .font_weight(vantor::FontWeight::medium)
                    .nowrap()
                    .on_click(presses(frame, {PaletteEffect::Command::ResumeAll}))
                    .child(std::move(label));
  // Only the pointer and the hover colour depend on readiness here; the click handler is attached
  // either way.
  if (frame->palette->is_ready()) {
    button.cursor(vantor::CursorStyle::PointingHand)
        .hover(style().bg(has_focus ? material.selected_fill() : material.bar_fill()));
  }
  return button;
}

Div& paused_banner(const FrameRef& frame) {
  const Material& material = frame->material;
  vantor::Hsla border = material.amber();
  if (!material.solid) border.alpha = 0.34f;
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .justify_content(vantor::AlignContent::SpaceBetween)
      .flex_none()
      .gap(8)
      .px(8)
      .py(4)
      .rounded(6)
      .border()
      .border_color(border)
      .bg(material.wash_fill())
      .child(
          line(fmt::format("‖ На паузе: {}", frame->palette->paused_tabs), 12, 16, material.amber())
              .flex_1()
              .font_weight(vantor::FontWeight::medium))
      .child(resume_button(frame, frame->metrics.is_narrow ? "Возобновить" : "Возобновить все"));
}

// While the palette isn't ready the button gets no action, but it is still told whether it has the
// focus.
CreateButton creates(const Palette& palette, Creates what) {
  const Button button = what == Creates::Space ? Button::NewSpace : Button::NewTab;
  return {.what = what,
          .action = palette.is_ready() ? palette.action_of(button) : std::nullopt,
          .has_focus = palette.has_focus(button)};
}

/// What is done with the whole list.
Div& list_buttons(const FrameRef& frame) {
  const Palette& palette = *frame->palette;
  const ShellMetrics& metrics = frame->metrics;
  // Expanding and collapsing are offered only when there is a session and the list doesn't have
  // several.
  const bool is_tree = palette.sessions().session() && !palette.sessions().has_several();
  Div& buttons = div().row().align_items(vantor::AlignItems::Center).flex_none().gap(2);
  if (is_tree) {
    const bool is_brief = metrics.content < narrow_filter;
    // Tested before is_brief, so a short tile gets the bare arrow at any width.
    const bool is_bare = metrics.is_tile && metrics.is_short;  // the filter stands beside them
    buttons
        .child(tree_button(frame, "expand-all", Button::ExpandAll,
                           either(is_bare, "▾", either(is_brief, "▾ Все", "Развернуть всё"))))
        .child(tree_button(frame, "collapse-all", Button::CollapseAll,
                           either(is_bare, "▸", either(is_brief, "▸ Все", "Свернуть всё"))));
    // In compact layouts bottom_bar leaves out its create buttons, so the one for a space moves up
    // here.
    if (metrics.is_compact())
      buttons.child(create_button(frame, "new-space", creates(palette, Creates::Space)));
  }
  // Stands in for the banner, which sessions_page omits when the page is short. It is outside the
  // tree branch, so paused tabs can be resumed from here whatever the list holds.
  if (metrics.is_short && palette.paused_tabs > 0)
    buttons.child(resume_button(frame, fmt::format("‖ {}", palette.paused_tabs)));
  return buttons;
}

Div& filter_row(const FrameRef& frame) {
  // At a width of 500 the buttons go below the field, unless the page is short: then height
  // matters more and they share one line.
  const bool is_stacked = frame->metrics.content < narrow_filter && !frame->metrics.is_short;
  Div& row = div().flex_none().gap(4);
  if (is_stacked) {
    row.column().align_items(vantor::AlignItems::FlexEnd);
    return row.child(filter_field(frame)).child(list_buttons(frame));
  }
  // The field asks for the full width and doesn't shrink, so it is wrapped in a box that takes
  // what the buttons leave.
  return row.row()
      .align_items(vantor::AlignItems::Center)
      .child(div().flex_1().min_w(0).child(filter_field(frame)))
      .child(list_buttons(frame));
}

// ---- The list ----

vantor::AnyElement session_list(const FrameRef& frame) {
  // Not const, because follow also writes the place to come back to into palette.top.
  Palette& palette = *frame->palette;
  const std::optional<PaletteMessage> message = palette.message();
  const size_t lead = message ? 1 : 0;
  const size_t count = palette.sessions().rows().size();
  // Must come before the list is built: it sets the number of items to lead + rows + tail and
  // scrolls. The tail of 0 or 1 has to agree with the last item handled in make, which shows the
  // unavailable servers.
  const std::optional<size_t> wanted = frame->memory.follow(
      palette, lead, palette.unavailable.empty() ? 0 : 1, frame->metrics.height);
  // The callback moves into the returned list and outlives this call, so it captures by value.
  // Items map by position: with a message and 3 rows, item 0 is the message, items 1 to 3 are rows
  // 0 to 2, and item 4 is the servers. Without a message the rows start at item 0.
  auto make = [frame, message, lead, count, wanted](const vantor::ListRows& items, Window& window,
                                                    App&) {
    for (size_t item : items) {
      if (item < lead) {
        items.add(message_line(frame->material, *message));
      } else if (item == lead + count) {
        items.add(unavailable_servers(*frame));
      } else {
        const size_t row = item - lead;
        Div& element = session_row(frame, row, window);
        // wanted counts rows, not items, hence the comparison after lead is taken off. When it is
        // empty no row matches.
        if (row == wanted) {
          // An invisible canvas covers the row, so its bounds are the row's, and asks the window
          // to scroll them into sight. This finishes the way that follow couldn't measure
          // beforehand.
          auto ask = [](const vantor::Bounds& bounds, Window& window, App&) {
            window.request_autoscroll(bounds);
            return true;
          };
          auto paint = [](const vantor::Bounds&, bool, Window&, App&) {};
          element.relative().child(vantor::canvas(ask, paint).absolute().inset(0));
        }
        items.add(element);
      }
    }
  };
  // With a minimum height of 0 the list can shrink below its content and scroll, instead of
  // pushing the bottom bar out.
  return vantor::list(frame->memory.rows(), std::move(make)).flex_1().min_h(0).w(vantor::part(1));
}

// ---- Below it ----

Div& bottom_bar(const FrameRef& frame) {
  const Palette& palette = *frame->palette;
  const ShellMetrics& metrics = frame->metrics;
  const Material& material = frame->material;
  const float height = metrics.is_compact() ? 36 : 44;
  auto control = [&](vantor::ElementId id, Button button, vantor::SharedText label) -> Div& {
    Div& box = control_button(frame, std::move(id), button);
    return box.flex_none()
        .min_h(height)
        .px(12)
        .text_color(material.accent())
        .hover(style().bg(material.wash_fill()))
        .child(std::move(label));
  };
  Div& bar = div()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .justify_content(vantor::AlignContent::SpaceBetween)
                 .flex_none()
                 .gap(8)
                 .pt(metrics.is_compact() ? 1 : 6)
                 .border_t(metrics.hairline)
                 .border_color(material.divider())
                 .child(control("session-servers", Button::Servers, "Серверы"));
  // The key hint takes the place of the create buttons only where there is neither a session nor
  // several, and from a width of 780 up. Compact layouts get neither.
  if (!metrics.is_compact() && (palette.sessions().session() || palette.sessions().has_several())) {
    bar.child(div()
                  .row()
                  .align_items(vantor::AlignItems::Center)
                  .flex_none()
                  .gap(6)
                  .child(create_button(frame, "footer-new-space", creates(palette, Creates::Space)))
                  .child(create_button(frame, "footer-new-tab", creates(palette, Creates::Tab))));
  } else if (!metrics.is_compact() && metrics.content >= 780) {
    bar.child(line("↑↓ — выбор · Enter · Esc", 11, 15, material.muted_text()));
  }
  if (frame->around.has_window_commands)
    bar.child(control("session-window-commands", Button::Window, "Окно…"));
  return bar;
}

}  // namespace

vantor::AnyElement sessions_page(const FrameRef& frame, Window&) {
  Div& page = div().column().flex_1().min_h(0).gap(frame->metrics.is_short ? 2 : 8);
  page.child(filter_row(frame));
  // The opposite test to the one in list_buttons, so paused tabs show up in exactly one of the two
  // places.
  if (!frame->metrics.is_short && frame->palette->paused_tabs > 0) page.child(paused_banner(frame));
  return page.child(session_list(frame)).child(bottom_bar(frame));
}

}  // namespace corvel
