/*
 * Builds the page on which the look of the terminal is chosen: a live preview on top, then a
 * scrolling list of settings with any notices behind them. The page reads the current values from
 * the app and hands each to a row, which shows the options of the same kind and ticks the one that
 * equals it. A press on an option goes out as an action, so nothing is changed here. The list
 * scrolls to the focused choice by its index in the variant, which ties the order of the rows to
 * the order of the variant's alternatives.
 */
#include <fmt/format.h>

#include <cmath>
#include <string>
#include <vector>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/palette/appearance_options.h"
#include "corvel/palette/view/pages.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/screen_canvas.h"
#include "corvel/settings/caret_settings.h"
#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::App;
using vantor::Div;
using vantor::div;

namespace {

/// What couldn't be read or kept.
std::vector<std::string> notices(const App& app) {
  // Each global is looked up only after a check that it has been set, so the page also works where
  // fonts, look or caret settings were never installed. The texts are copied, and the result
  // doesn't depend on the globals afterwards.
  std::vector<std::string> notices;
  auto add = [&](const std::optional<std::string>& text) {
    if (text) notices.push_back(*text);
  };
  if (app.has_global<EmbeddedFontsNotice>())
    notices.push_back(app.global<EmbeddedFontsNotice>().text);
  if (app.has_global<appearance_menu::Settings>()) {
    const auto& settings = app.global<appearance_menu::Settings>();
    add(settings.look.appearance_error);
    add(settings.look.font_error);
  }
  if (app.has_global<CaretSettings>()) add(app.global<CaretSettings>().notice());
  return notices;
}

/// All choices of that kind. A step of the zoom is none that lasts.
Div& options(const FrameRef& frame, const AppearanceChoice& chosen) {
  Div& row = div().row().w(vantor::part(1)).min_w(0).max_w(480).flex_wrap().gap(4);
  // The zoom row passes a step only to name its kind. Without this check the reset step would
  // equal itself and be ticked as if it were a setting.
  const bool lasts = !std::holds_alternative<ZoomStep>(chosen);
  for (const AppearanceOption& option : appearance_options) {
    // One table holds the options of all kinds. The index of the variant tells the kind, so
    // passing any tone picks out just the tones.
    if (option.choice.index() != chosen.index()) continue;
    row.child(
        option_chip(frame, option.id, option.choice, option.label, lasts && option.choice == chosen)
            .h(frame->metrics.is_short ? 36 : 44));
  }
  return row;
}

Div& setting(const PaletteFrame& frame, vantor::SharedText title, std::string note, Div& content) {
  const ShellMetrics& metrics = frame.metrics;
  // From 570 on, the label's 190 and the gap of 12 leave at least 368 for the options beside it.
  // Below that the options go under the label.
  const bool is_wide = metrics.content >= 570;
  Div& label = div()
                   .row()
                   .align_items(vantor::AlignItems::Center)
                   .gap(8)
                   .child(div().font_weight(vantor::FontWeight::semibold).child(std::move(title)));
  if (!note.empty()) label.child(line(std::move(note), 13, 18, frame.material.muted_text()));
  Div& row = div()
                 .flex_none()
                 .py(metrics.is_short    ? 4
                     : metrics.is_narrow ? 2
                                         : 12)
                 .border_b(metrics.hairline)
                 .border_color(frame.material.divider());
  if (is_wide) {
    label.w(190).flex_none();
    row.row().align_items(vantor::AlignItems::Center).gap(12);
  } else {
    row.column().gap(4);
  }
  return row.child(label).child(content);
}

/// A line of a terminal as it looks now.
vantor::AnyElement preview(const FrameRef& frame, App& app) {
  const vantor::Entity<ScreenPreview>& shown = frame->memory.preview(app);
  // The closure holds its own copy of the entity, because it runs when the canvas is painted and
  // not while the page is built. Font size, face and caret motion are read again at that time.
  auto paint = [shown](const vantor::Bounds& bounds, vantor::Window& window, App& app) {
    const CellMetrics metrics =
        cell_metrics(window, appearance_font_size(app), 0, 0, terminal_face_setting(app));
    const bool is_smooth = caret_motion(app) == Motion::Smooth;
    shown.update(app, [&](ScreenPreview& self, auto& cx) {
      paint_terminal_preview(self.view, metrics, is_smooth, bounds, window, cx.app());
    });
  };
  return vantor::canvas(paint)
      .flex_none()
      .w(vantor::part(1))
      .h(frame->metrics.is_compact() ? 42 : 52);
}

Div& notice(const PaletteFrame& frame, const std::string& text) {
  return div()
      .flex_none()
      .py(4)
      .text_size(12)
      .line_height(16)
      .text_color(frame.material.error())
      .child(text);
}

}  // namespace

vantor::AnyElement appearance_page(const FrameRef& frame, App& app) {
  const TerminalFace face = terminal_face_setting(app);
  // The zoom is the font size in whole percent of the default: a size 1.1 times the default reads
  // as 110.
  const long zoom = std::lround(appearance_font_size(app) * 100 / default_font_size);
  // Stands in for the ligature options when another face is chosen, so the row itself remains and
  // the rows keep their places.
  Div& only_fira = line("Доступны только в Fira Code", 13, 18, frame->material.muted_text());
  Div& rows =
      div()
          .id("appearance-settings")
          .column()
          .flex_1()
          .min_h(0)
          .overflow_y(vantor::Overflow::Scroll)
          .track_scroll(frame->memory.appearance())
          .child(setting(*frame, "Тема", "", options(frame, appearance_tone(app))))
          .child(setting(*frame, "Масштаб", fmt::format("{} %", zoom),
                         options(frame, ZoomStep::Reset)))
          .child(setting(*frame, "Движение курсора", "", options(frame, caret_motion(app))))
          .child(setting(*frame, "Шрифт терминала", "", options(frame, face.face)))
          .child(setting(
              *frame, "Лигатуры", "",
              face.face == Face::FiraCode ? options(frame, Ligatures{face.ligatures}) : only_fira));
  // Notices come after the settings; put before them, they would shift the rows that are found by
  // index.
  for (const std::string& text : notices(app)) rows.child(notice(*frame, text));
  // The rows of the page stand in the order of the choices.
  if (const auto* choice = std::get_if<AppearanceChoice>(&frame->palette->focus()))
    frame->memory.reveal_setting(choice->index());
  Div& page = div().column().flex_1().min_h(0);
  // The preview goes only where the window is both a tile and short. It stands outside the
  // scrolling list, so it stays in view while the settings move.
  if (!frame->metrics.is_tile || !frame->metrics.is_short) page.child(preview(frame, app));
  return page.child(rows);
}

}  // namespace corvel
