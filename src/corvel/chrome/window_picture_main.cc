// Shows every control and colour of the client, in a window's frame, in a picture:
//
//   window_picture window.png [--light] [--contrast] [--scale 1.5] [glass] [panel] [main]
//
// "main" is the frame of the main window; "panel" has the title panel in front.
#include <algorithm>
#include <span>
#include <string_view>

#include "corvel/chrome/window_frame.h"
#include "corvel/controls/controls.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

using vantor::div;
using vantor::TextEntry;

bool is_among(const auto& words, std::string_view wanted) {
  return std::ranges::any_of(words, [&](std::string_view word) { return word == wanted; });
}

struct Controls {
  TextEntry name{
      "Имя сервера 👩‍👩‍👧 и ещё немного текста, "
      "длиннее "
      "чем "
      "поле"};
  TextEntry empty;
  TextEntry secret{"пароль"};
  Shelf shelf;

  explicit Controls(const std::vector<std::string>& words) : shelf(is_among(words, "main")) {
    name.select({6, 10});
    secret.is_secret = true;
    if (is_among(words, "panel")) shelf.show();
  }

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Controls>& cx) {
    Material material = Material::of_window(window);
    auto field = [&](vantor::ElementId id, TextEntry Controls::* entry) -> vantor::TextField& {
      return text_field(material, std::move(id), *this, entry, cx).placeholder("Поиск…");
    };
    auto& colors = div().row().gap(6).flex_wrap();
    auto swatch = [&](vantor::SharedText name, const vantor::Hsla& fill, const vantor::Hsla& ink) {
      colors.child(div().px(8).py(4).rounded(6).bg(fill).text_color(ink).child(std::move(name)));
    };
    swatch("text", material.card(), material.text());
    swatch("muted", material.card(), material.muted_text());
    swatch("accent", material.card(), material.accent());
    swatch("error", material.card(), material.error());
    swatch("amber", material.card(), material.amber());
    swatch("violet", material.card(), material.violet());
    swatch("green", material.card(), material.green());
    swatch("selected", material.selected_fill(), material.selected_text());
    swatch("wash", material.wash_fill(), material.text());
    swatch("card", material.card_fill(), material.text());
    swatch("bar", material.bar_fill(), material.text());
    for (Accent accent : {Accent::Green, Accent::Violet}) {
      BadgeColors badge = material.badge_rgb(accent);
      swatch("badge", vantor::color_from_rgb_hex(badge.background),
             vantor::color_from_rgb_hex(badge.text));
      ChipColors chip = material.accent_chip_colors(accent);
      colors.child(div()
                       .px(8)
                       .py(3)
                       .rounded(6)
                       .border()
                       .border_color(chip.border)
                       .bg(chip.fill)
                       .text_color(vantor::color_from_rgb_hex(chip.text))
                       .child("chip"));
    }
    auto& content =
        page(material)
            .child(field("name", &Controls::name).shows_caret(true))
            .child(field("empty", &Controls::empty))
            .child(field("secret", &Controls::secret))
            .child(div()
                       .row()
                       .gap(8)
                       .child(button(material, "plain", "Отмена"))
                       .child(button(material, "primary", "Подключить", ButtonKind::Primary))
                       .child(button(material, "danger", "Удалить", ButtonKind::Danger)))
            .child(div().h(1).bg(material.divider()))
            .child(colors);
    SheetInsets insets = shelf.insets(window);
    auto& inset = div().size_full().px(insets.side).pt(insets.top).pb(insets.bottom);
    return window_frame(shelf, {.title = "Окно"}, inset.child(content), window);
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  vantor::PaperOptions paper{
      .size = {460, 370},
      .caption_state = std::make_shared<vantor::CaptionState>(vantor::HighContrast{})};
  if (corvel::is_among(std::span(arguments, static_cast<size_t>(count)), "glass"))
    paper.glass_status = {.glass_on = true, .transparency_reduced = false};
  return vantor::picture_program(count, arguments, paper, [](const auto& words, vantor::App& app) {
    return vantor::AnyView(app.create_entity<corvel::Controls>(words));
  });
}
