/*
 * Builds the element tree of the settings sheet for one frame. palette_view works out the
 * surroundings, lets the palette mend its focus, packs what the view needs into one shared
 * constant PaletteFrame and then picks a layout: a form, the page of machines, headless settings
 * alone, or header, navigation and content together. The smaller builders read palette, metrics
 * and material from that frame. Sizes follow from ShellMetrics, so the same window and insets have
 * to go into it wherever it is made.
 */
#include "corvel/palette/view/palette_view.h"

#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/palette/settings_pages.h"
#include "corvel/palette/view/pages.h"
#include "corvel/status_bar/fit_text.h"
#include "vantor/window/on_demand_caption.h"

namespace corvel {

using vantor::App;
using vantor::Div;
using vantor::div;
using vantor::style;
using vantor::Window;

Palette::Surroundings palette_surroundings(const Window& window, const App& app,
                                           const SheetInsets& insets) {
  // The metrics of the frame in palette_view are made from the same three inputs, so the focus is
  // judged by the layout that is drawn. Whoever asks on behalf of keys has to pass the insets it
  // draws with, or is_compact may differ from what is seen.
  const ShellMetrics metrics(window.viewport_size(), window.scale_factor(), insets);
  return {.is_compact = metrics.is_compact(),
          .has_window_commands = vantor::caption_mode(window) == vantor::CaptionMode::Drawn,
          .face = terminal_face_setting(app).face,
          .key_source = read_voice_prefs(app).transform(
              [](const VoicePrefs& prefs) { return prefs.source; })};
}

namespace {

/// The server that is listed, with both ends of its name.
std::string server_caption(const PaletteFrame& frame, float room, float size, float weight,
                           Window& window) {
  // The text is measured with the given size and weight, so these must be the ones the caption is
  // drawn with: header passes semibold, content_header normal. shown_name is applied before the
  // cut, because it is the shown text that has to fit.
  return fit_text_to_width(
      shown_name(frame.palette->server_caption()), room, CutMode::BothEnds,
      [&](std::string_view text) { return text_width(window, text, size, weight); });
}

Div& header(const FrameRef& frame, Window& window) {
  const ShellMetrics& metrics = frame->metrics;
  const Material& material = frame->material;
  // In a short window content leaves content_header out, so the name of the server moves up here
  // in place of the title. Both show it on the page of sessions alone.
  const bool names_server = metrics.is_short && frame->palette->page() == Page::Sessions;
  const float size = names_server ? 14 : metrics.is_short ? 18 : 22;
  // A window 940 wide with side insets of 12 leaves 940 - 24 - 158 = 758 for the caption. The
  // fixed title is not cut to this.
  const float room = window.viewport_size().width - 2 * metrics.insets.side - 158;
  std::string title = names_server
                          ? server_caption(*frame, room, size, vantor::FontWeight::semibold, window)
                          : "Настройки";
  return div()
      .row()
      .flex_none()
      .align_items(vantor::AlignItems::Center)
      .justify_content(vantor::AlignContent::SpaceBetween)
      .h(metrics.is_short ? 32 : 54)
      .pl(metrics.gap)
      // The window's own buttons may stand there.
      .pr(frame->around.has_window_commands ? 38 : metrics.gap)
      .border_b(metrics.hairline)
      .border_color(material.divider())
      .child(line(std::move(title), size, size * 1.4f, material.text())
                 .font_weight(vantor::FontWeight::semibold))
      .child(control_button(frame, "settings-resume", Button::Back)
                 .flex_none()
                 .h(metrics.is_short ? 28 : 38)
                 .px(9)
                 .line_height(18)
                 .text_color(material.accent())
                 .nowrap()
                 .hover(style().bg(material.wash_fill()))
                 .child("В терминал"));
}

/// Opens a page.
Div& page_tab(const FrameRef& frame, const SettingsPage& page) {
  const ShellMetrics& metrics = frame->metrics;
  const Material& material = frame->material;
  const bool is_open = frame->palette->page() == page.page;
  Div& label = div()
                   .size_full()
                   .row()
                   .align_items(vantor::AlignItems::Center)
                   .rounded(4)
                   .line_height(18)
                   .nowrap()
                   .text_color(is_open ? material.selected_text() : material.text())
                   .child(page.label);
  // The open tab has a fill of its own and needs no hover; in a solid material the others get none
  // either.
  if (is_open) {
    label.bg(material.selected_fill()).font_weight(vantor::FontWeight::semibold);
  } else if (!material.solid) {
    label.hover(style().bg(material.wash_fill()));
  }
  Div& tab =
      control_button(frame, page.id, page.page).h(metrics.is_short ? 28 : 40).p(1).child(label);
  // Beside the content the tabs stand in a column and keep their own height. In a bar above it
  // they share the width, and their labels are centred.
  if (metrics.navigation > 0) {
    label.px(8);
    return tab.flex_none();
  }
  label.justify_content(vantor::AlignContent::Center);
  // Two bases of 0.4 make 0.8 and fit into a line, a third would make 1.2 and goes to the next
  // one. This needs the flex_wrap that navigation sets for a tile; the tabs then grow to fill
  // their line.
  if (metrics.is_tile) return tab.flex_1().flex_basis(vantor::part(0.4f));  // two in a line
  return tab.flex_1().min_w(0);
}

Div& navigation(const FrameRef& frame) {
  const ShellMetrics& metrics = frame->metrics;
  const Material& material = frame->material;
  const bool is_beside = metrics.navigation > 0;
  Div& bar = div()
                 .id("settings-navigation")
                 .flex_none()
                 .gap(metrics.is_short ? 2 : 6)
                 .bg(material.card())
                 .border_color(material.divider());
  if (is_beside) {
    bar.column().w(metrics.navigation).h(vantor::part(1)).py(10).px(8).border_r(metrics.hairline);
    if (!metrics.is_short) {
      bar.child(div().py(4).px(8).text_size(12).text_color(material.muted_text()).child("Разделы"));
    }
  } else {
    bar.row().px(metrics.gap).py(metrics.is_short ? 1 : 4).border_b(metrics.hairline);
  }
  if (metrics.is_tile) bar.flex_wrap();
  // Asked with the same surroundings that palette_view gave to repair_focus, so the tabs and the
  // focus go by one answer.
  const auto is_offered = [&](Page page) { return frame->palette->offers(page, frame->around); };
  const bool has_all = is_offered(Page::Dictation) && is_offered(Page::Headless);
  if (!is_beside && is_offered(Page::Headless)) bar.text_size(12);
  for (const SettingsPage& each : settings_pages()) {
    if (!is_offered(each.page)) continue;
    Div& tab = page_tab(frame, each);
    const bool is_longest = has_all && each.page == Page::Appearance;
    // This has to come after page_tab, whose basis it replaces: the tab starts 24 wide before the
    // rest of the row is shared out. In a column no width is shared, and in a tile the basis is
    // what puts two tabs in a line, so both are left as they are.
    if (is_longest && !is_beside && !metrics.is_tile) tab.flex_basis(24);
    bar.child(tab);
  }
  return bar;
}

vantor::AnyElement headless_page(const PaletteFrame& frame) {
  Div& place = div().column().flex_1().w(vantor::part(1)).min_h(0);
  // Without a function for it the page is an empty area that still takes up its room.
  return frame.headless ? place.child(frame.headless()) : place;
}

vantor::AnyElement page_of(const FrameRef& frame, Window& window, App& app) {
  switch (frame->palette->page()) {
    case Page::Sessions: return sessions_page(frame, window);
    case Page::Appearance: return appearance_page(frame, app);
    case Page::Dictation: return dictation_page(frame, app);
    case Page::Headless: return headless_page(*frame);
  }
  // Reached just by a value that names none of the pages. The switch has no default, so that a
  // compiler can warn when a page is added without a case.
  return div();
}

Div& content_header(const PaletteFrame& frame, Window& window) {
  const bool has_sessions = frame.palette->page() == Page::Sessions;
  Div& row = div()
                 .row()
                 .flex_none()
                 .align_items(vantor::AlignItems::Center)
                 .gap(10)
                 .child(div()
                            .flex_none()
                            .text_size(18)
                            .line_height(24)
                            .font_weight(vantor::FontWeight::semibold)
                            .child(settings_page(frame.palette->page()).label));
  if (!has_sessions) return row;
  return row.child(line(
      server_caption(frame, frame.metrics.content - 74, 12, vantor::FontWeight::normal, window), 12,
      16, frame.material.muted_text()));
}

Div& content(const FrameRef& frame, Window& window, App& app) {
  const ShellMetrics& metrics = frame->metrics;
  Div& column = div()
                    .column()
                    .flex_1()
                    .min_w(0)
                    .min_h(0)
                    .overflow_hidden()
                    .px(metrics.gap)
                    .pt(metrics.is_short ? 2 : 14)
                    .pb(metrics.is_short ? 1 : 10)
                    .gap(metrics.is_short ? 2 : 8);
  const bool has_own_title = frame->palette->page() == Page::Headless;
  // The headless page brings its own title, and a short window has no height to spare; there the
  // header names the server instead.
  if (!metrics.is_short && !has_own_title) column.child(content_header(*frame, window));
  return column.child(page_of(frame, window, app));
}

}  // namespace

vantor::AnyElement palette_view(PaletteView view, Window& window, App& app) {
  // Taken before anything is moved out of `view`, and used for the focus as well as for the frame.
  const Palette::Surroundings around = palette_surroundings(window, app, view.insets);
  // Comes before the frame is made, since the builders read focus and page from the palette while
  // they run, and `view.palette` is moved away just below.
  view.palette->repair_focus(around);
  // Shared, because handlers made by the builders may be called after this function has returned.
  // The insets and headless_fills are not moved, so they can still be read from `view` afterwards.
  auto frame = std::make_shared<const PaletteFrame>(PaletteFrame{
      .palette = std::move(view.palette),
      .memory = std::move(view.memory),
      .voice = std::move(view.voice),
      .headless = std::move(view.headless),
      .composition = std::move(view.composition),
      .on_action = std::move(view.on_action),
      .material = Material::of_window(window),
      .metrics = ShellMetrics(window.viewport_size(), window.scale_factor(), view.insets),
      .around = around});
  const Palette& palette = *frame->palette;
  const ShellMetrics& metrics = frame->metrics;
  Div& shell = div()
                   .id("settings-shell")
                   .column()
                   .size_full()
                   .min_h(0)
                   .overflow_hidden()
                   .bg(frame->material.surface());
  // The order matters: a form hides everything else, even the choice of a machine, and both of
  // them do without header and navigation.
  if (palette.form()) {
    shell.child(form_page(frame));
  } else if (palette.chooses_machine()) {
    shell.child(machines_page(frame));
  } else if (palette.page() == Page::Headless && metrics.is_short && view.headless_fills) {
    shell.child(content(frame, window, app));
  } else {
    Div& body = div().flex_1().min_h(0).w(vantor::part(1));
    metrics.navigation > 0 ? body.row() : body.column();
    shell.child(header(frame, window));
    if (palette.offers_machines()) shell.child(machine_strip(frame));
    shell.child(body.child(navigation(frame)).child(content(frame, window, app)));
  }
  return div()
      .size_full()
      .occlude()
      .pt(metrics.insets.top)
      .px(metrics.insets.side)
      .pb(metrics.insets.bottom)
      .font_family(".SystemUIFont")
      .text_size(14)
      .line_height(20)
      .text_color(frame->material.text())
      // The keys go on to whoever shows the palette.
      .on_mouse_down(vantor::MouseButton::Left,
                     [](const auto&, Window& window, App&) { window.prevent_default(); })
      .child(shell);
}

}  // namespace corvel
