// Shows every control and colour of the client in a picture:
//
//   controls_picture controls.png [--light] [--contrast] [--scale 1.5]
//
// Needs no display.
#include <fmt/format.h>

#include <cstdlib>

#include "corvel/controls/controls.h"
#include "vantor/paper/paper_view.h"

namespace corvel {
namespace {

using vantor::div;
using vantor::TextEntry;

// The page in the picture: three fields, a button of each kind, a divider and a row of swatches.
struct Controls {
  // Wider than its field, and with an emoji joined from several code points that has to appear as
  // one.
  TextEntry name{
      "Имя сервера 👩‍👩‍👧 и ещё немного текста, длиннее чем "
      "поле"};
  TextEntry empty;
  TextEntry secret{"пароль"};

  Controls() { secret.is_secret = true; }

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Controls>& cx) {
    Material material = Material::of_window(window);
    // The member pointer says which entry of this view a field edits, so one lambda serves all
    // three.
    auto field = [&](vantor::ElementId id, TextEntry Controls::* entry) -> vantor::TextField& {
      return text_field(material, std::move(id), *this, entry, cx).placeholder("Поиск…");
    };
    // Filled by the swatches first and handed to the page at the end, as its last child.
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
    // Up to here a swatch shows an ink on the card colour. From here on it shows a fill, with an
    // ink that can be read on it.
    swatch("selected", material.selected_fill(), material.selected_text());
    // This fill and the next two are translucent outside high contrast, so what is seen is their
    // mixture with the page's surface.
    swatch("wash", material.wash_fill(), material.text());
    swatch("card", material.card_fill(), material.text());
    swatch("bar", material.bar_fill(), material.text());
    for (Accent accent : {Accent::Green, Accent::Violet}) {
      BadgeColors badge = material.badge_rgb(accent);
      // Badge colours are plain RGB numbers and have to be converted for an element.
      swatch("badge", vantor::color_from_rgb_hex(badge.background),
             vantor::color_from_rgb_hex(badge.text));
      ChipColors chip = material.accent_chip_colors(accent);
      // Built by hand because `swatch` draws no border. Padding of 3 and a border of 1 give the 4
      // that a swatch has above and below, so the row keeps one height.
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
    return page(material)
        .child(field("name", &Controls::name))
        .child(field("empty", &Controls::empty))
        .child(field("secret", &Controls::secret))
        .child(div()
                   .row()
                   .gap(8)
                   .child(button(material, "plain", "Отмена").tab_index(0))
                   .child(button(material, "primary", "Подключить", ButtonKind::Primary))
                   .child(button(material, "danger", "Удалить", ButtonKind::Danger)))
        .child(div().h(1).bg(material.divider()))
        .child(colors);
  }
};

// Reads the options, draws the page, plays some input into it and saves the picture. An argument
// that isn't an option names the file, and the last one wins.
base::Result<> draw(std::span<char*> arguments) {
  std::string file = "controls.png";
  vantor::PaperOptions paper{.size = {420, 330}};
  // The first argument is the program's own name.
  for (size_t i = 1; i < arguments.size(); ++i) {
    std::string_view argument = arguments[i];
    if (argument == "--light") {
      paper.appearance = vantor::WindowAppearance::Light;
    } else if (argument == "--contrast") {
      // Material::of_window reads this status, so the whole page turns to opaque high contrast
      // colours.
      paper.glass_status.high_contrast = true;
    } else if (argument == "--scale" && i + 1 < arguments.size()) {
      // Moves `i` past the number, which would otherwise be taken for the file name in the next
      // round.
      paper.scale = std::strtof(arguments[++i], nullptr);
    } else {
      file = argument;
    }
  }
  auto view = TRY(vantor::PaperView::create(paper, [](vantor::Window&, vantor::App& app) {
    return vantor::AnyView(app.create_entity<Controls>());
  }));
  // Hits the first field, which lies between 16 and 48 from the top: the page's padding, then a
  // height of 32. The click gives it the focus that the keys below need.
  view->click({80, 30});
  // Three steps from the start put the caret behind "Имя"; two more with shift select the space
  // and the "с" after it, so the picture shows a selection.
  for (const char* key : {"home", "right", "right", "right", "shift-right", "shift-right"})
    view->input(vantor::KeyPress{.keystroke = vantor::Keystroke::parse(key).value()});
  return view->save(file);
}

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  auto drawn = corvel::draw({arguments, static_cast<size_t>(count)});
  if (drawn) return 0;
  fmt::print(stderr, "controls_picture: {}\n", drawn.error().text);
  return 1;
}
