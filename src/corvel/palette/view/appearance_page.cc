#include <fmt/format.h>

#include <cmath>
#include <span>
#include <string>
#include <vector>

#include "corvel/appearance/appearance_menu.h"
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

struct Option {
  vantor::ElementId id;
  std::string_view label;
  AppearanceChoice choice;
};
const Option tones[] = {{"tone-system", "Системная", Tone::System},
                        {"tone-white", "Светлая", Tone::White},
                        {"tone-black", "Тёмная", Tone::Black}};
const Option zoom_steps[] = {{"zoom-out", "−", ZoomStep::Out},
                             {"zoom-in", "+", ZoomStep::In},
                             {"zoom-reset", "Сбросить", ZoomStep::Reset}};
const Option motions[] = {{"caret-smooth", "Плавно", Motion::Smooth},
                          {"caret-instant", "Мгновенно", Motion::Instant}};
const Option faces[] = {{"font-system", "Системный", Face::System},
                        {"font-hack", "Hack", Face::Hack},
                        {"font-fira-code", "Fira Code", Face::FiraCode}};
const Option ligatures[] = {{"ligatures-off", "Выключены", Ligatures{false}},
                            {"ligatures-on", "Включены", Ligatures{true}}};

/// What couldn't be read or kept.
std::vector<std::string> notices(const App& app) {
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

/// One that is none of them, such as a step of the zoom, marks nothing.
Div& options(const FrameRef& frame, std::span<const Option> options,
             const std::optional<AppearanceChoice>& chosen) {
  Div& row = div()
                 .row()
                 .w(vantor::part(1))
                 .min_w(0)
                 .max_w(480)
                 .h(frame->metrics.is_short ? 36 : 44)
                 .gap(4);
  for (const Option& option : options)
    row.child(option_chip(frame, option.id, option.choice, option.label, chosen == option.choice));
  return row;
}

Div& setting(const PaletteFrame& frame, vantor::SharedText title, std::string note, Div& content) {
  const ShellMetrics& metrics = frame.metrics;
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
  const long zoom = std::lround(appearance_font_size(app) * 100 / default_font_size);
  Div& only_fira = line("Доступны только в Fira Code", 13, 18, frame->material.muted_text());
  Div& rows = div()
                  .id("appearance-settings")
                  .column()
                  .flex_1()
                  .min_h(0)
                  .overflow_y(vantor::Overflow::Scroll)
                  .track_scroll(frame->memory.appearance())
                  .child(setting(*frame, "Тема", "",
                                 options(frame, tones, AppearanceChoice(appearance_tone(app)))))
                  .child(setting(*frame, "Масштаб", fmt::format("{} %", zoom),
                                 options(frame, zoom_steps, std::nullopt)))
                  .child(setting(*frame, "Движение курсора", "",
                                 options(frame, motions, AppearanceChoice(caret_motion(app)))))
                  .child(setting(*frame, "Шрифт терминала", "",
                                 options(frame, faces, AppearanceChoice(face.face))))
                  .child(setting(
                      *frame, "Лигатуры", "",
                      face.face == Face::FiraCode
                          ? options(frame, ligatures, AppearanceChoice(Ligatures{face.ligatures}))
                          : only_fira));
  for (const std::string& text : notices(app)) rows.child(notice(*frame, text));
  // Its rows stand in the order of the choices.
  if (const auto* choice = std::get_if<AppearanceChoice>(&frame->palette->focus()))
    frame->memory.reveal_setting(choice->index());
  return div().column().flex_1().min_h(0).child(preview(frame, app)).child(rows);
}

}  // namespace corvel
