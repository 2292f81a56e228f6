/*
 * Builds the overlay for choosing a pane: a dimmed layer over the whole place, with a box that
 * holds the query line, the rows and a footer. jump_panel measures the window first, since the
 * number of rows that fit decides the list's height and where the box stands. It then hands the
 * model to search_row, rows_of and jump_footer, which turn it into elements. Presses and clicks
 * leave through the callbacks in JumpPanel. The one thing written to the model here is
 * scroll_to_selection, which rows_of clears once it has acted on it.
 */
#include "corvel/jump/view/jump_panel.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/control_chars.h"
#include "corvel/controls/controls.h"
#include "corvel/jump/view/jump_row.h"

namespace corvel {

using vantor::App;
using vantor::Div;
using vantor::div;
using vantor::Window;

// In logical pixels.
static constexpr float rows_at_most = 8;
static constexpr float panel_extras = 84;  // its height without rows
static constexpr float window_extras = 40;
// Compared with the width of the panel, not of the window: with 32 taken off, windows below 462
// count as narrow.
static constexpr float narrow_below = 430;

size_t jump_rows_that_fit(float window_height) {
  // A height of 400 leaves 400 - 40 - 84 = 276, and 276 / 44 gives 6 rows. In a very low window
  // the room is negative; the clamp to 1 comes before the cast, because a negative float has no
  // defined value as size_t.
  float room = std::max(window_height - window_extras, 0.0f) - panel_extras;
  return static_cast<size_t>(std::clamp(std::floor(room / jump_row_height), 1.0f, rows_at_most));
}

static std::string unavailable_text(size_t count) {
  if (count == 1) return "1 сервер недоступен";
  // The last digit chooses the form, except from 11 to 14: 3 and 23 take "сервера", 13 takes
  // "серверов".
  bool is_few = count % 10 >= 2 && count % 10 <= 4 && (count % 100 < 11 || count % 100 > 14);
  return fmt::format("{} {} недоступны", count, is_few ? "сервера" : "серверов");
}

std::string jump_footer(const JumpModel& model, size_t unavailable_servers) {
  // Without rows, rows_of shows the status in place of the list, so the footer keeps to the key
  // hints and doesn't say it twice.
  bool has_news = !model.rows().empty() && !model.status().empty();
  std::string hint =
      has_news ? model.status() : "↑↓  Выбрать      Enter  Перейти      Esc  Закрыть";
  if (unavailable_servers == 0) return hint;
  return fmt::format("{}  ·  {}", hint, unavailable_text(unavailable_servers));
}

static std::string counter_text(const JumpModel& model) {
  size_t count = model.rows().size();
  // The selection counts from zero: index 2 of 10 rows reads "3 / 10", and without a selection
  // just "10".
  return model.selected() ? fmt::format("{} / {}", *model.selected() + 1, count)
                          : fmt::format("{}", count);
}

static Div& search_row(const JumpPanel& panel, bool is_narrow, const Material& material) {
  vantor::TextEntry query(panel.model->query());
  query.set_marked(base::sanitize_control_chars(panel.composition));
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .h(36)
      .px(10)
      .gap(10)
      .rounded(6)
      .border()
      .border_color(material.accent())
      .bg(material.card())
      .child(div()
                 .flex_none()
                 .text_color(material.accent())
                 .font_weight(vantor::FontWeight::semibold)
                 .child("Панели"))
      .child(div().w(1).h(17).flex_none().bg(material.divider()))
      .child(input_line(material, "jump-query", query)
                 .placeholder(std::string(is_narrow ? "Найти панель…"
                                                    : "Имя панели, пространство, путь или ID…"))
                 .shows_caret(true)
                 .track_layout(panel.query_layout)
                 .flex_1()
                 .min_w(0))
      .child(div()
                 .flex_none()
                 .text_size(12)
                 .text_color(material.muted_text())
                 .child(counter_text(*panel.model)));
}

/// No further than it has to, with so many rows in sight.
static void reveal(size_t row, size_t shown, vantor::ScrollHandle& scroll) {
  // Scrolled down, the offset is negative, hence the signs. With 8 shown, row 10 needs a scroll
  // between (11 - 8) * 44 = 132 and 10 * 44 = 440: 0 becomes 132, 200 stays, 500 becomes 440. The
  // max keeps the unsigned subtraction from wrapping for the first rows. `shown` must be at least
  // 1, or the lower bound would exceed the upper one.
  const float as_last = static_cast<float>(std::max(row + 1, shown) - shown) * jump_row_height;
  const float as_first = static_cast<float>(row) * jump_row_height;
  scroll.set_offset({0, -std::clamp(-scroll.offset().y, as_last, as_first)});
}

static vantor::AnyElement rows_of(const JumpPanel& panel, size_t shown, bool is_narrow,
                                  const Material& material) {
  JumpModel& model = *panel.model;
  const float height = static_cast<float>(shown) * jump_row_height;
  if (model.rows().empty()) {
    return div()
        .h(height)
        .flex_none()
        .flex()
        .center()
        .text_color(material.muted_text())
        .child(model.status());
  }
  vantor::ScrollHandle scroll = panel.scroll.base();
  const bool is_other_height = std::abs(scroll.bounds().size.height - height) >= 1;
  // The exchange stands first so that the flag is cleared even when the height differs too; behind
  // the || it could stay set and scroll again in a later frame. Without a selection, the first row
  // is brought into sight.
  if (std::exchange(model.scroll_to_selection, false) || is_other_height)
    reveal(model.selected().value_or(0), shown, scroll);
  // Captures by value, because this runs after jump_panel has returned and its `panel` is gone.
  // The shared pointer keeps the model alive until then.
  auto make_rows = [model = panel.model, is_paused = panel.is_paused, choose = panel.on_choose,
                    is_narrow, material](const vantor::ListRows& rows, Window&, App&) {
    for (size_t row : rows) {
      const JumpEntry& entry = model->entry(model->rows()[row]);
      // Holds the pane's key rather than its index, so a click chooses the pane that was drawn
      // there even if the rows have moved since.
      auto press = [choose, key = key_of(entry)](const auto&, Window& window, App& app) {
        choose(key, window, app);
      };
      // `is_paused` may be left empty, and calling an empty std::function throws, so it is tested
      // first.
      rows.add(jump_row(*model, row, is_paused && is_paused(entry), is_narrow, material)
                   .id(row_id(entry))
                   .on_click(std::move(press)));
    }
  };
  return vantor::uniform_list("pane-jump-list", model.rows().size(), make_rows)
      .track_scroll(panel.scroll)
      .h(height)
      .flex_none();
}

vantor::AnyElement jump_panel(JumpPanel panel, Window& window) {
  const Material material = Material::of_window(window);
  const vantor::Size size = window.viewport_size();
  // Leaves 16 on either side until the panel reaches 600: a window of 500 gives 468, one of 700
  // gives 600.
  const float width = std::clamp(size.width - 32, 1.0f, 600.0f);
  const bool is_narrow = width < narrow_below;
  // Both counts are needed: `fits` places the panel, `shown` sizes the list. At a height of 500, 8
  // rows fit, the full panel takes 8 * 44 + 84 = 436, and it starts at (500 - 436) / 3, about 21,
  // even if one row is found.
  const size_t fits = jump_rows_that_fit(size.height);
  // At least 1, so that the status has a row's height to stand in when nothing is found.
  const size_t shown = std::clamp<size_t>(panel.model->rows().size(), 1, fits);
  // The place of the panel doesn't depend on what is found.
  const float top = std::max(
      (size.height - (static_cast<float>(fits) * jump_row_height + panel_extras)) / 3, 12.0f);
  static const vantor::BoxShadows shadow = {
      {.color = {0, 0, 0, 0.25f}, .offset = {0, 12}, .blur_radius = 32},
      {.color = {0, 0, 0, 0.15f}, .offset = {0, 2}, .blur_radius = 6}};
  vantor::Hsla dim = vantor::color_from_rgb_hex(0x080E1C);
  dim.alpha = 79 / 255.0f;

  // Ends a left press inside the box, which would otherwise go on to the layer around it and
  // dismiss the panel.
  auto stays = [](const auto&, Window& window, App& app) {
    window.prevent_default();
    app.stop_propagation();
  };
  Div& box = div()
                 .id("pane-jump-panel")
                 .w(width)
                 .flex_none()
                 .column()
                 .gap(5)
                 .p(8)
                 .rounded(10)
                 .border()
                 .border_color(material.divider())
                 .bg(material.surface())
                 .shadow(shadow)
                 .font_family(".SystemUIFont")
                 .text_size(13)
                 .line_height(18)
                 .nowrap()
                 .text_color(material.text())
                 .on_mouse_down(vantor::MouseButton::Left, stays)
                 .child(search_row(panel, is_narrow, material))
                 .child(rows_of(panel, shown, is_narrow, material))
                 .child(div()
                            .h(20)
                            .flex_none()
                            .text_align(vantor::TextAlign::Center)
                            .truncate()
                            .text_size(12)
                            .text_color(material.muted_text())
                            .child(jump_footer(*panel.model, panel.unavailable_servers)));
  return div()
      .absolute()
      .inset(0)
      .column()
      .align_items(vantor::AlignItems::Center)
      .pt(top)
      .bg(dim)
      .occlude()
      .on_mouse_down(
          vantor::MouseButton::Left,
          [dismiss = std::move(panel.on_dismiss)](const auto&, Window& window, App& app) {
            window.prevent_default();
            app.stop_propagation();
            dismiss(window, app);
          })
      .child(box);
}

}  // namespace corvel
