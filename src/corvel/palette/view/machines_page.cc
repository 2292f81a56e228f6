/*
 * Builds what the palette shows of machines: a strip with the machine that is selected now, and a
 * page with a list to choose from. Both read `frame->palette->machines`, and a click on a row
 * sends a PaletteAction through the frame's `on_action` instead of changing that state here. The
 * strip offers the way to the list only when there is a catalog. The list has a header as its item
 * 0, so its items and the catalog's places are off by one. Its rows are made while it is drawn,
 * for which they hold the frame.
 */
#include <fmt/format.h>

#include "corvel/palette/view/pages.h"
#include "vantor/elements/list.h"

namespace corvel {

using vantor::Div;
using vantor::div;
using vantor::style;

// The height is a minimum, 27 in a short window and 34 elsewhere. Callers add the width, the
// colour and the label to the box that is returned.
static Div& strip_button(const FrameRef& frame, vantor::ElementId id, Button button) {
  Div& box = control_button(frame, std::move(id), button);
  return box.min_h(frame->metrics.is_short ? 27 : 34)
      .rounded(5)
      .hover(style().bg(frame->material.wash_fill()));
}

// Shared by the strip and the header of the list. Both leave it out while the status is empty, as
// it would still take a line of 16 pixels.
static Div& status_line(const PaletteFrame& frame) {
  return div()
      .px(5)
      .text_size(12)
      .line_height(16)
      .text_color(frame.material.muted_text())
      .child(shown_name(frame.palette->machines.status));
}

vantor::AnyElement machine_strip(const FrameRef& frame) {
  const Machines& machines = frame->palette->machines;
  const Material& material = frame->material;
  Div& caption =
      line("Машина: " + shown_name(machines.selected_caption()), 13, 18, material.text());
  Div& row = div().row().align_items(vantor::AlignItems::Center).gap(5);
  // With a catalog the caption is inside the button that leads to the list, and `min_w(0)` lets a
  // long name get shorter there instead of pushing the arrow and the next button out. Without one
  // there is nothing to choose from, so the caption is plain text and the button after it offers
  // to read the list.
  if (machines.catalog()) {
    row.child(strip_button(frame, "fleet-selector", Button::Fleet)
                  .flex_1()
                  .min_w(0)
                  .px(5)
                  .justify_content(vantor::AlignContent::SpaceBetween)
                  .child(caption)
                  .child(div().flex_none().pl(3).text_color(material.accent()).child("▾")));
  } else {
    row.child(caption.flex_1().px(5));
  }
  row.child(strip_button(frame, "fleet-read", Button::FleetRead)
                .flex_none()
                .px(7)
                .text_color(material.accent())
                .child(either(machines.catalog() != nullptr, "Обновить", "Прочитать список")));
  // The strip doesn't shrink, but it gets no higher than 0.4 of the room, 240 pixels of 600. What
  // goes beyond that is scrolled, so a status leaves room for the page.
  Div& strip = div()
                   .id("fleet-summary")
                   .flex_none()
                   .column()
                   .max_h(vantor::part(0.4f))
                   .overflow_y(vantor::Overflow::Scroll)
                   .px(frame->metrics.gap)
                   .text_size(13)
                   .line_height(18)
                   .border_b(frame->metrics.hairline)
                   .border_color(material.divider())
                   .child(row);
  if (!machines.status.empty()) strip.child(status_line(*frame));
  return strip;
}

// ---- The list ----

static Div& machine_row(const FrameRef& frame, size_t index) {
  const Palette& palette = *frame->palette;
  const Material& material = frame->material;
  const Machines& machines = palette.machines;
  const Machines::Place& place = machines.catalog()->places[index];
  const std::string& id = place.route.id;
  const bool is_own = id == Machines::own;
  // Equal ids are not enough: the selected machine must also be found among the machines to be
  // marked.
  const bool is_selected = machines.find(id) && id == machines.selected();
  const vantor::Hsla ink = is_selected ? material.selected_text() : material.text();
  // On a solid material the second line of the selected row takes the colour of selected text,
  // like the first. Elsewhere it stays muted.
  const vantor::Hsla muted =
      is_selected && material.solid ? material.selected_text() : material.muted_text();
  Div& body = div()
                  .column()
                  .flex_1()
                  .min_w(0)
                  .px(8)
                  .py(4)
                  .rounded(4)
                  .child(line(is_own ? "Headless · локально" : shown_name(place.name), 14, 19, ink))
                  .child(line(is_selected ? fmt::format("✓ Выбрана · {}", id) : id, 12, 16, muted));
  if (is_selected) body.bg(material.selected_fill());
  // The action is asked for at the click, not when the row is made. If there is none for this
  // index, the click does nothing but stop here.
  auto choose = [frame, index](const auto&, vantor::Window& window, vantor::App& app) {
    app.stop_propagation();
    if (auto action = frame->palette->machine_action(index))
      frame->on_action(*std::move(action), window, app);
  };
  Div& row = div()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .gap(4)
                 .child(focus_frame(*frame, FleetRow{index})
                            .id("choose")
                            .row()
                            .flex_1()
                            .min_w(0)
                            .p(1)
                            .rounded(5)
                            .cursor(vantor::CursorStyle::PointingHand)
                            .hover(style().bg(material.wash_fill()))
                            .on_click(choose)
                            .child(body));
  // The own machine has no button for the pool, so its row ends here.
  if (is_own) return row;
  const bool is_pooled = machines.pooled.contains(id);
  return row.child(
      div()
          .id("fleet-pool")
          .flex_none()
          .px(8)
          .py(4)
          .rounded(4)
          .bg(material.wash_fill())
          .text_size(12)
          .line_height(16)
          .text_color(is_pooled ? material.green() : material.muted_text())
          .cursor(vantor::CursorStyle::PointingHand)
          .on_click(presses(frame, {PaletteEffect::FleetTogglePool{place.route, place.name}}))
          .child(either(is_pooled, "✓ В пуле", "В пуле")));
}

static Div& machines_header(const PaletteFrame& frame) {
  const Machines& machines = frame.palette->machines;
  Div& header = div().column().text_size(13).line_height(17).child(
      line("Сейчас: " + shown_name(machines.selected_caption()), 13, 17, frame.material.text()));
  if (!machines.status.empty()) header.child(status_line(frame));
  return header;
}

vantor::AnyElement machines_page(const FrameRef& frame) {
  const Palette& palette = *frame->palette;
  const ShellMetrics& metrics = frame->metrics;
  const auto* focused = std::get_if<FleetRow>(&palette.focus());
  // Both numbers count the header: three machines make four items, and a focus on row 2 is item 3.
  // Without a focused row it is item 0, the header.
  frame->memory.follow_machines(palette.machines.count() + 1, focused ? focused->index + 1 : 0);
  // Holds the frame by value, as it is called while the list is drawn, after this function has
  // returned. Item 0 must not reach `item - 1`, which is unsigned and would wrap around.
  auto make = [frame](const vantor::ListRows& items, vantor::Window&, vantor::App&) {
    for (size_t item : items)
      items.add(item == 0 ? machines_header(*frame) : machine_row(frame, item - 1));
  };
  return div()
      .column()
      .size_full()
      .min_h(0)
      .px(metrics.gap)
      .child(div()
                 .row()
                 .flex_none()
                 .align_items(vantor::AlignItems::Center)
                 .justify_content(vantor::AlignContent::SpaceBetween)
                 .child(line("Машины", 17, 24, frame->material.text())
                            .font_weight(vantor::FontWeight::semibold))
                 .child(strip_button(frame, "fleet-back", Button::FleetBack)
                            .flex_none()
                            .px(8)
                            .h(metrics.is_short ? 28 : 36)
                            .text_color(frame->material.accent())
                            .child("Назад")))
      .child(vantor::list(frame->memory.machines(), std::move(make)).flex_1().min_h(0));
}

}  // namespace corvel
